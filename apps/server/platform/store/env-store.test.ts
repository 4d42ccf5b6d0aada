/*
 * Runs EnvService against real files in a temporary folder, and checks the key rules on their own.
 * The folder, the path and the service are shared variables that are set anew before a test, so no
 * stored value passes from one test to the next. A second EnvService on the same path plays
 * another program or a restarted server, and text written straight to the file plays a user's
 * edit. What a test expects is therefore read back in three ways: from the service's answers, from
 * a fresh instance, and from the file itself.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { EnvStoreReadError } from "./env-file.ts";
import { isReservedEnvKey, isValidEnvKey } from "./env-keys.ts";
import { EnvService } from "./env-store.ts";

let folder: string;
let path: string;
let env: EnvService;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "env-store-"));
  // The "config" folder does not exist yet, so the first write of the service has to create it.
  path = join(folder, "config", "env.json");
  env = new EnvService({ path });
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The default is evaluated at the call, so it follows a test that puts another service into `env`.
 */
const keys = async (service = env) => (await service.list()).map(({ key }) => key);

function writeByHand(text: string): void {
  mkdirSync(join(folder, "config"), { recursive: true });
  writeFileSync(path, text);
}

test("keys are shell names outside the product's own", () => {
  // "A\n" is refused because `$` without the m flag matches at the very end of the text, not
  // before a last line break.
  expect(["_x", "GCLOUD_PROJECT", "1BAD", "has space", "has-dash", "", "A\n"].filter(isValidEnvKey)).toEqual([
    "_x",
    "GCLOUD_PROJECT",
  ]);
  // TIDEWELL_API_KEY has a reserved prefix but is on the list of exceptions; tidewell_x passes
  // because the prefixes are compared with case.
  const reserved = ["TIDEWELL_TOKEN", "OPENCODE_SERVER_PASSWORD", "TIDEWELL_API_KEY", "tidewell_x"];
  expect(reserved.filter(isReservedEnvKey)).toEqual(["TIDEWELL_TOKEN", "OPENCODE_SERVER_PASSWORD"]);
});

test("changes asked for together all arrive, sorted, in a private file that a new instance reads", async () => {
  const names = ["Z", "b", "A_1", "A1", "AB", "a", "B", "__proto__"];
  // None of the calls waits for the one before. If two of them started from the same old content,
  // the later write would drop the other's key.
  await Promise.all(names.map((key) => env.upsertMany([{ key, value: ` ${key} ` }])));
  // This is the collator's order. By character codes, A1 and AB would come before A_1, and Z
  // before `__proto__` and a.
  const sorted = ["__proto__", "a", "A_1", "A1", "AB", "b", "B", "Z"];
  expect(await keys()).toEqual(sorted);
  expect(await keys(new EnvService({ path }))).toEqual(sorted);
  // Assigning a string to `__proto__` on an ordinary object has no effect, so this entry shows
  // that the name survives as an own property.
  expect(Object.entries(await EnvService.readForInjection(path))).toContainEqual([
    "__proto__",
    " __proto__ ",
  ]);
  // The lock file stays, but no temporary file may be left beside it.
  expect(readdirSync(join(folder, "config"))).toEqual(["env.json", "env.json.lock"]);
  if (process.platform !== "win32") expect(statSync(path).mode & 0o777).toBe(0o600);
});

test("one refused key refuses the whole call", async () => {
  await env.upsertMany([{ key: "KEPT", value: "1" }]);
  for (const [key, code] of [
    ["1BAD", "invalid_env_key"],
    ["TIDEWELL_TOKEN", "reserved_env_key"],
  ] as const) {
    // The good entry comes first, so a change applied halfway would show up below as the value
    // "2".
    const entries = [
      { key: "KEPT", value: "2" },
      { key, value: "x" },
    ];
    await expect(env.upsertMany(entries)).rejects.toMatchObject({ code });
  }
  expect(await env.list()).toMatchObject([{ key: "KEPT", value: "1" }]);
});

test("a removal may depend on the value that is there when its turn comes", async () => {
  const takeBack = (known: string) => env.takeBack("org", "TOKEN", (value) => value === known);
  await env.upsertMany([{ key: "TOKEN", value: "old" }]);
  const renewed = env.upsertMany([{ key: "TOKEN", value: "new" }]);
  // The renewal was asked for first and is not awaited. The check must therefore meet "new", not
  // the "old" that was stored at the time of the call.
  expect(await takeBack("old")).toBe(false);
  await renewed;
  expect(await takeBack("new")).toBe(true);
  expect(await takeBack("new")).toBe(false);
  // An empty value still counts as a stored variable, so the first deletion reports true.
  await env.upsertMany([{ key: "TOKEN", value: "" }]);
  expect([await env.delete("TOKEN"), await env.delete("TOKEN")]).toEqual([true, false]);
});

test("listeners hear of changes, and their failures harm neither the change nor each other", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const heard = vi.fn();
  env.onChange(() => {
    throw new Error("at once");
  });
  env.onChange(() => Promise.reject(new Error("later")));
  const stop = env.onChange(heard);
  await env.upsertMany([{ key: "A", value: "1" }]);
  await env.delete("MISSING");
  expect(heard).toHaveBeenCalledTimes(1);
  stop();
  await env.delete("A");
  expect(heard).toHaveBeenCalledTimes(1);
  // Two failing listeners times two real changes, the upsert and the deletion of A. Deleting
  // MISSING changes nothing and so adds no warning.
  expect(warn).toHaveBeenCalledTimes(4);
});

test("what another program changes is seen at once, kept by the next change, and told soon", async () => {
  const other = new EnvService({ path });
  await env.upsertMany([{ key: "A", value: "1" }]);
  expect(await keys(other)).toEqual(["A"]);
  const heard = vi.fn();
  onTestFinished(env.onChange(heard));
  // Index 0 is the other service and 1 is this one, so four writes from two instances compete for
  // one file, and all four keys must survive.
  await Promise.all(
    [other, env].flatMap((service, index) => [
      service.upsertMany([{ key: `B${index}`, value: "" }]),
      service.upsertMany([{ key: `C${index}`, value: "" }]),
    ]),
  );
  expect([await keys(), await keys(other)]).toEqual(Array(2).fill(["A", "B0", "B1", "C0", "C1"]));
  heard.mockClear();
  await other.delete("A");
  expect(await keys()).not.toContain("A");
  // The listener is told some time after the other instance's write, hence the polling. The
  // argument false marks a change that this instance did not make.
  await expect.poll(() => heard).toHaveBeenCalledWith(false);
  // A foreign change is reported even if an own one follows before the file was read.
  heard.mockClear();
  await other.upsertMany([{ key: "D", value: "" }]);
  await env.upsertMany([{ key: "E", value: "" }]);
  expect(heard).toHaveBeenCalledWith(false);
});

describe("a variable that organisations want as well", () => {
  const lend = (owner: string, value: string) => env.lendMany(owner, [{ key: "A", value }], () => false);
  const takeBack = (owner: string, ...known: string[]) =>
    env.takeBack(owner, "A", (value) => known.includes(value));
  // A new instance has nothing in memory, so this is the value that the file holds.
  const value = async () => (await new EnvService({ path }).values()).get("A");

  test("is the user's again once the last of them is gone", async () => {
    await env.upsertMany([{ key: "A", value: "mine" }]);
    await lend("a", "org-1");
    await lend("a", "org-2");
    expect(await value()).toBe("org-2");
    await takeBack("a", "org-1", "org-2");
    expect(await value()).toBe("mine");

    // The user's newer value replaces the older one, and a deletion removes all values.
    await lend("a", "org-3");
    // The user writes while org-3 is in force. After org-4 is taken back, "newer" must appear,
    // neither "mine" nor "org-3".
    await env.upsertMany([{ key: "A", value: "newer" }]);
    await lend("a", "org-4");
    await takeBack("a", "org-4");
    expect(await value()).toBe("newer");
    await lend("a", "org-5");
    // The deletion must also drop the covered "newer"; otherwise it would come back once org-6 is
    // taken back.
    await env.delete("A");
    await lend("a", "org-6");
    await takeBack("a", "org-6");
    expect(await value()).toBeUndefined();
  });

  test.each([
    ["the same key", "key", "key"],
    ["a key that changed between the two sign-ins", "old", "new"],
  ])("stays with the one that is still signed in: %s", async (_name, first, second) => {
    // Both orders of leaving run on the same file. The second pass can start afresh because the
    // first ends with no value at all.
    for (const [leaving, staying] of [
      ["a", "b"],
      ["b", "a"],
    ] as const) {
      const keys = { a: first, b: second };
      // The result counts the values that changed: with the same key, the second owner finds it
      // already in force and gets 0.
      expect([await lend("a", first), await lend("b", second)]).toEqual([1, first === second ? 0 : 1]);
      // When the first owner lends its value again, it finds the later owner's value and leaves it.
      expect(await lend("a", first)).toBe(0);
      expect(await value()).toBe(second);
      await takeBack(leaving, keys[leaving]);
      // With "old" and "new", b's "new" is in force. If b leaves, a's "old" returns; if a leaves,
      // "new" stays.
      expect(await value()).toBe(keys[staying]);
      await takeBack(staying, keys[staying]);
      expect(await value()).toBeUndefined();
    }
  });
});

test("a file that is damaged later is told of once, never replaced, and what it said stays in force", async () => {
  const warn = vi.fn();
  env = new EnvService({ path, warn });
  await env.upsertMany([{ key: "A", value: "secret" }]);
  // The comma before the closing brace makes this invalid JSON.
  writeByHand('{"variables": [],}');
  expect([await keys(), await keys()]).toEqual([["A"], ["A"]]);
  // Reads fall back on the last good content, but a change must fail, as writing would replace the
  // damaged file.
  await expect(env.delete("A")).rejects.toThrow(EnvStoreReadError);
  expect(warn.mock.calls).toEqual([[expect.stringContaining(path)]]);
  expect(warn.mock.calls.join()).not.toContain("secret");
  expect(readFileSync(path, "utf8")).toBe('{"variables": [],}');
  writeByHand('{"variables": []}');
  expect(await keys()).toEqual([]);
});

test("a failed write leaves the old values", async () => {
  await env.upsertMany([{ key: "A", value: "1" }]);
  rmSync(path);
  // A directory that is not empty now stands where the file was, so the file can be neither read
  // nor replaced.
  mkdirSync(join(path, "in-the-way"), { recursive: true });
  await expect(env.upsertMany([{ key: "A", value: "2" }])).rejects.toThrow();
  expect(await env.list()).toMatchObject([{ key: "A", value: "1" }]);
  expect(readdirSync(join(folder, "config"))).toEqual(["env.json", "env.json.lock"]);
});

test.each(["{ not json", "[]", '{"variables": {}}'])(
  "an unusable file is kept until it is mended: %s",
  async (text) => {
    writeByHand(text);
    // This instance has read nothing good before, so it has no earlier values to fall back on and
    // must reject.
    await expect(env.list()).rejects.toThrow(EnvStoreReadError);
    await expect(env.upsertMany([{ key: "A", value: "1" }])).rejects.toThrow(EnvStoreReadError);
    expect(readFileSync(path, "utf8")).toBe(text);
    expect(await EnvService.readForInjection(path)).toEqual({});
    // One record survives: the number 5 becomes an empty value, while the name with a space and
    // the null are dropped.
    writeByHand('{"variables": [{"key": "B", "value": 5}, {"key": "not valid"}, null]}');
    expect(await env.list()).toMatchObject([{ key: "B", value: "" }]);
  },
);

test("internal keys are listed but never given to child processes", async () => {
  // Written by hand because upsertMany refuses this reserved name.
  writeByHand('{"variables": [{"key": "TIDEWELL_TOKEN", "value": "x"}]}');
  await env.upsertMany([
    { key: "TIDEWELL_API_KEY", value: "k" },
    { key: "MINE", value: "m" },
  ]);
  expect(await keys()).toEqual(["MINE", "TIDEWELL_API_KEY", "TIDEWELL_TOKEN"]);
  // TIDEWELL_API_KEY may be stored, yet its prefix still keeps it from child processes. The spaces
  // around the path must be ignored.
  expect(await EnvService.readForInjection(` ${path} `)).toEqual({ MINE: "m" });
  expect(await EnvService.readForInjection(join(folder, "missing.json"))).toEqual({});
});

test("a variable that no process can be started with is left out, and named without its value", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // Linux limits one environment string to 128 KiB, including the name, the equals sign and the
  // closing zero byte: 131072 - 5 - 1 = 131066 characters. LONG has a name of equal length and one
  // character more, so it is just too long.
  const longest = "x".repeat(128 * 1024 - "FITS=".length - 1);
  await env.upsertMany([
    { key: "FITS", value: longest },
    { key: "LONG", value: `${longest}x` },
    { key: "CUT", value: "secret\0" },
  ]);
  const variables = await EnvService.readForInjection(path);
  expect(Object.keys(variables)).toEqual(["FITS"]);
  // Starting a real process proves that the longest permitted value is accepted by the system, not
  // just by the filter.
  expect(spawnSync(process.execPath, ["-e", ""], { env: variables }).error).toBeUndefined();
  expect(warn.mock.calls.map(([text]) => /gets (\w+):/.exec(text)?.[1])).toEqual(["CUT", "LONG"]);
  expect(warn.mock.calls.join()).not.toContain("secret");
});
