/*
 * Checks what survives of an organisation's set-up, first on plain values and then on files in a
 * test home. The second test resolves a plan from a changed environment for each case, and judges
 * both the returned answer and the files left behind.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { sanitizeDesktopBootstrapConfig, sanitizeDesktopBootstrapOnDisk } from "./bootstrap.ts";
import { resolveNukePlan } from "./plan.ts";
import { testWorld } from "./world.fixture.ts";

it("keeps the fields of a deployment and nothing else", () => {
  const writtenAt = "2026-07-20T00:00:00.000Z";
  const record = {
    baseUrl: " https://cloud.example ",
    apiBaseUrl: " ",
    requireSignin: "true",
    brandAppName: ` ${"n".repeat(70)} `,
    handoff: "secret",
    claimLinks: ["secret"],
    organizationLink: {},
  };
  const kept = sanitizeDesktopBootstrapConfig(record, writtenAt);
  // The round trip through JSON drops keys that are undefined, such as the blank `apiBaseUrl`. The
  // text "true" isn't the boolean, so sign-in isn't required, and the 70 letters are cut to 64.
  expect(JSON.parse(JSON.stringify(kept))).toEqual({
    baseUrl: "https://cloud.example",
    requireSignin: false,
    brandAppName: "n".repeat(64),
    writtenAt,
  });
  for (const other of [null, [], "text", {}, { baseUrl: " " }])
    expect(sanitizeDesktopBootstrapConfig(other)).toBeNull();
});

it("takes an older file when the usual one is damaged, and leaves foreign files alone", async () => {
  const { write, input, home } = testWorld();
  const canonical = join(home, ".xdg/tidewell/desktop-bootstrap.json");
  const legacy = join(home, ".config/tidewell/desktop-bootstrap.json");
  write(canonical, "{ broken");
  write(legacy, '{ "baseUrl": "https://older.example", "requireSignin": true, "prepared": "secret" }');
  const env = { XDG_CONFIG_HOME: join(home, ".xdg") };
  // The damaged file yields no record, so the older one is used: its cleaned content is written to
  // the usual path, and the older file is deleted.
  expect(await sanitizeDesktopBootstrapOnDisk(resolveNukePlan({ ...input, env }))).toBe(true);
  expect(existsSync(legacy)).toBe(false);
  expect(JSON.parse(readFileSync(canonical, "utf8"))).toMatchObject({ baseUrl: "https://older.example" });
  expect(readFileSync(canonical, "utf8")).not.toContain("secret");

  // A usable older file is back, yet the answer below must be false: a foreign file at the named
  // path ends the work before any other file is considered.
  write(legacy, '{ "baseUrl": "https://older.example" }');
  for (const [name, text] of [
    ["tsconfig.json", '{ "compilerOptions": { "baseUrl": "." } }'],
    ["tests.json", '{ "baseUrl": "http://localhost:3000", "video": false }'],
  ] as const) {
    const settings = join(home, "project", name);
    write(settings, text);
    const named = { ...input, env: { TIDEWELL_DESKTOP_BOOTSTRAP_PATH: settings } };
    expect(await sanitizeDesktopBootstrapOnDisk(resolveNukePlan(named))).toBe(false);
    expect(readFileSync(settings, "utf8")).toBe(text);
  }
});
