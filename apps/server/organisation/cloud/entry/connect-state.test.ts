/*
 * Exercises the stored Connect state against a real file in a temporary home: how unusable content
 * is classified, how concurrent writers share the file, and which entries are refused. The file's
 * path is worked out anew before a test runs, so tests can plant raw text there behind the store's
 * back. Reads then show what the store makes of that text, and writes show what it keeps.
 */
import { chmod, mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { beforeEach, expect, it } from "vitest";
import type { ServerConfig } from "../../../platform/model/types.ts";
import { openDatabase } from "../../../platform/store/runtime-db.ts";
import { testHome } from "../../../platform/store/store.fixture.ts";
import { cloudEntry } from "../cloud.fixture.ts";
import {
  inspectConnectState,
  readConnectCloudMcp,
  writeConnectCloudMcp,
  writeConnectState,
} from "./connect-state.ts";

const entry = cloudEntry("https://cloud.example");
let config: ServerConfig;
let path: string;

beforeEach(async () => {
  const home = testHome();
  ({ config } = home);
  path = join(dirname(home.database), "connect-state.json");
});

/**
 * Writes straight to the file, without the store's lock or its checks. The separate `chmod` is
 * needed because `writeFile` does not change the mode of a file that exists.
 */
async function put(text: string, mode = 0o600): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
  await chmod(path, mode);
}

it("tells a file that can't be used from one that was never written", async () => {
  const nothing = { connectEnabled: false, updatedAt: 0, cloudMcp: null };
  await expect(inspectConnectState(config)).resolves.toEqual({ status: "missing", state: nothing });
  // Only `connectEnabled` must have the right type for the file to count as available. An array is
  // no record, so `cloudMcp` becomes null, and the unknown member is dropped.
  await put('{"connectEnabled":true,"updatedAt":123,"cloudMcp":[1],"other":1}');
  await expect(inspectConnectState(config)).resolves.toEqual({
    status: "available",
    state: { connectEnabled: true, updatedAt: 123, cloudMcp: null },
  });
  // The text has 64 bytes, so a limit of 20 makes the read fail with something other than ENOENT.
  await expect(inspectConnectState(config, { maxBytes: 20 })).resolves.toEqual({
    status: "unreadable",
    state: nothing,
  });
  for (const text of ["{not valid", "[]", '{"connectEnabled":"yes"}']) {
    await put(text);
    await expect(inspectConnectState(config)).resolves.toEqual({ status: "invalid", state: nothing });
  }
  const reason = new Error("too late");
  await expect(inspectConnectState(config, { signal: AbortSignal.abort(reason) })).rejects.toBe(reason);
});

it("loses neither of two writes at once, and keeps the credential private", async () => {
  // The file starts out readable by others, so the mode 0o600 at the end must come from the
  // store's own write.
  await put('{"connectEnabled":false}', 0o644);
  // Each write changes one member and copies the other from the file. Both changes survive only if
  // the second write reads after the first has finished.
  await Promise.all([
    writeConnectState(config, { connectEnabled: true }),
    writeConnectCloudMcp(config, entry),
  ]);
  const { updatedAt, ...state } = JSON.parse(await readFile(path, "utf8"));
  expect(state).toEqual({ connectEnabled: true, cloudMcp: entry });
  expect(Date.now() - updatedAt).toBeLessThan(60_000);
  expect((await stat(path)).mode & 0o777).toBe(0o600);
});

it("does not bring back what another server signs out of at the same time", async () => {
  await writeConnectCloudMcp(config, entry);
  // This connection plays the other server: BEGIN IMMEDIATE takes SQLite's write lock at once, and
  // the store's write has to wait until `close` gives it up.
  const other = openDatabase(`${path}.lock`, 0);
  other.exec("BEGIN IMMEDIATE");
  const switching = writeConnectState(config, { connectEnabled: true });
  // Wait long enough that a write without the lock would have read the file.
  await sleep(50);
  // The sign-out lands while the write is still waiting. Its read comes later, so it finds null
  // and keeps it.
  await put('{"connectEnabled":false,"updatedAt":1,"cloudMcp":null}');
  other.close();
  await expect(switching).resolves.toMatchObject({ connectEnabled: true, cloudMcp: null });
});

it("refuses an entry that nobody could read back, and always lets go of one", async () => {
  await writeConnectCloudMcp(config, entry);
  // The header alone is longer than the limit of 16,384 bytes. The check runs before the file is
  // touched, so the earlier entry can still be read.
  const huge = { ...entry, headers: { Authorization: `Bearer ${"x".repeat(17_000)}` } };
  await expect(writeConnectCloudMcp(config, huge)).rejects.toMatchObject({
    status: 400,
    code: "invalid_payload",
  });
  await expect(readConnectCloudMcp(config)).resolves.toEqual(entry);
  // A file of 20,000 bytes is unreadable and counts as the default state. Null skips the length
  // check, so the write replaces the file with a short one.
  await put("x".repeat(20_000));
  await expect(writeConnectCloudMcp(config, null)).resolves.toMatchObject({ cloudMcp: null });
  await expect(inspectConnectState(config)).resolves.toMatchObject({ status: "available" });
});
