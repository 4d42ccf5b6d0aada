/*
 * Checks that inspecting an engine-configuration row gives the right status and leaves the disk
 * untouched. The tests prepare a database by hand in a fresh home, call the inspection, and
 * compare its answer, in one test also the state directory before and after. The cases sit close
 * to the limits for bytes, depth and nodes, so a changed limit or comparison shows up here. The
 * last test aborts the signal before and during an inspection.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { readRuntimeOpencodeConfig } from "./engine-config.ts";
import {
  inspectRuntimeOpencodeConfig,
  inspectRuntimeOpencodeConfigState,
} from "./engine-config-inspection.ts";
import { byHand, type TestHome, testHome } from "./store.fixture.ts";

/**
 * Makes the table in any case, so that leaving out the text leads to "row-missing" and not to
 * "table-missing".
 */
function homeWith(text?: string): TestHome {
  const home = testHome();
  mkdirSync(dirname(home.database));
  byHand(home.database, (db) => {
    db.exec("CREATE TABLE runtime_opencode_configs (workspace_id TEXT PRIMARY KEY, config_json, updated_at)");
    if (text !== undefined) {
      db.prepare("INSERT INTO runtime_opencode_configs VALUES ('ws', ?, 1)").run(text);
    }
  });
  return home;
}

/**
 * The number lies as many levels deep as there are objects around it. Under `provider`, 31 objects
 * put it at level 32, which is still allowed, and 32 put it at level 33.
 */
const nested = (depth: number) => `${'{"a":'.repeat(depth)}1${"}".repeat(depth)}`;

/** Returns names, times and contents of all files in the state directory, and the directory's own time. */
function snapshot(directory: string): unknown {
  const files = readdirSync(directory).map((name) => {
    const path = join(directory, name);
    return [name, statSync(path).mtimeMs, readFileSync(path, "base64")];
  });
  // The directory's time also gives away a file that was created and removed again between two
  // snapshots.
  return [statSync(directory).mtimeMs, files];
}

// The long plugin list has 20,001 items and so exceeds the node limit. The filler has only 524,288
// characters but two bytes for each, which shows that bytes are counted. The invalid policy spoils
// the whole row here, though an ordinary read would keep the provider.
test.each<[status: string, text?: string, config?: object]>([
  ["available", '{"default_agent":"a","plugin":["p"]}', { default_agent: "a", plugin: ["p"] }],
  ["available", '{"default_agent":"a","plugin":"malformed"}', { default_agent: "a" }],
  ["available", `{"provider":${nested(31)}}`, { provider: JSON.parse(nested(31)) }],
  ["invalid-row", `{"provider":${nested(32)}}`],
  ["invalid-row", `{"plugin":[${"1,".repeat(20_000)}1]}`],
  ["invalid-row", `{"default_agent":"a","filler":"${"é".repeat(524_288)}"}`],
  ["invalid-row", '{"mcp":{"good":{},"bad":null}}'],
  ["invalid-row", '{"mcp":null}'],
  ["invalid-row", '{"managedPolicy":{"allowZenModel":"no"},"provider":{"p":{}}}'],
  ["invalid-row", "[]"],
  ["invalid-row", "{"],
  ["row-missing"],
])("%s (case %#) leaves every byte and time as it was", async (status, text, config = {}) => {
  const home = homeWith(text);
  const before = snapshot(dirname(home.database));
  expect(await inspectRuntimeOpencodeConfigState(home.config, "ws")).toEqual({ status, config });
  expect(snapshot(dirname(home.database))).toEqual(before);
});

test("a missing file, a missing table and a file of other bytes are told apart", async () => {
  const { config, database } = testHome();
  const status = async () => (await inspectRuntimeOpencodeConfigState(config, "ws")).status;
  expect(await status()).toBe("database-missing");
  // Asking about a missing database must not create its directory.
  expect(existsSync(dirname(database))).toBe(false);
  mkdirSync(dirname(database));
  byHand(database, (db) => db.pragma("user_version = 1"));
  expect(await status()).toBe("table-missing");
  writeFileSync(database, "no database at all".repeat(100));
  expect(await status()).toBe("unreadable");
});

test("the byte bound can be set, and binds no ordinary read", async () => {
  const { config } = homeWith('{"default_agent":"a"}');
  const inspect = (maxBytes: number) => inspectRuntimeOpencodeConfig(config, "ws", { maxBytes });
  // The stored text is 21 bytes long: a bound of 20 refuses it and 21 just admits it. Zero,
  // negative and fractional bounds fall back to the default.
  expect(await inspect(20)).toEqual({});
  for (const maxBytes of [21, 0, -1, 1.5]) expect(await inspect(maxBytes)).toEqual({ default_agent: "a" });
  expect(await readRuntimeOpencodeConfig(config, "ws")).toEqual({ default_agent: "a" });
});

test("a cancellation wins over every answer", async () => {
  const { config } = testHome();
  const reason = new Error("enough");
  await expect(
    inspectRuntimeOpencodeConfigState(config, "ws", { signal: AbortSignal.abort(reason) }),
  ).rejects.toBe(reason);

  // The call has run up to its first wait when the abort comes, so a later check of the signal has
  // to notice it.
  const home = homeWith("{}");
  const controller = new AbortController();
  const inspection = inspectRuntimeOpencodeConfigState(home.config, "ws", { signal: controller.signal });
  controller.abort(reason);
  await expect(inspection).rejects.toBe(reason);
});
