/*
 * Checks how the cloud's entry is stored, moved, renewed and removed, with a database in a test
 * home. `serverWith` seeds a row for each given workspace, and the tests then call functions of
 * `stored-entry.ts` and compare two places: the `mcp` maps of the rows and the copy in the Connect
 * state. Both must agree after a sign-in or sign-out, also when a sign-out fails halfway or runs
 * beside a renewal.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile, rename, rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { cloudSkillsFolder } from "../../engine/v2/cloud-skills.ts";
import {
  ENGINE_GLOBAL_RUNTIME_CONFIG_ID,
  listRuntimeOpencodeConfigRows,
  writeRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { byHand, testHome } from "../../platform/store/store.fixture.ts";
import { APP_HOST_AUTHORIZATION, cloudEntry, storeCloudEntry } from "./cloud.fixture.ts";
import {
  readTideWellConnectMcpAppHostAuthorization,
  writeTideWellConnectMcpAppHostAuthorization,
} from "./connections/app-host-credential.ts";
import { readConnectCloudMcp } from "./entry/connect-state.ts";
import {
  migrateTidewellCloudMcpRuntimeConfig,
  persistDesiredConfig,
  removeTidewellCloudMcpDesiredConfig,
  renewDesiredConfig,
} from "./stored-entry.ts";

/**
 * Stands for a server that a person has added. It has no cloud name, so it must survive each
 * migration and sign-out below.
 */
const own = { type: "remote", url: "https://mine.example/mcp" };
const trusted = cloudEntry("https://api.tidewell.example");
const untrusted = cloudEntry("https://other.example");

/** Makes a server with the entries that older versions wrote, oldest first. */
async function serverWith(entries: Record<string, unknown>, readOnly = false) {
  const home = testHome();
  const { config } = home;
  for (const [id, entry] of Object.entries(entries)) {
    await writeRuntimeOpencodeConfig(config, id, () => ({ default_agent: "kept", mcp: { own } }));
    await storeCloudEntry(config, entry, id);
  }
  // The index in `entries` becomes the age: the first gets 0, the fourth gets 3. Without this, the
  // order would depend on the clock during the writes above, and equal times would be ordered by
  // workspace id.
  byHand(home.database, (database) => {
    const setTime = database.prepare(
      "UPDATE runtime_opencode_configs SET updated_at = ? WHERE workspace_id = ?",
    );
    Object.keys(entries).forEach((id, age) => void setTime.run(age, id));
  });
  // Set last, so that the rows above are written while the config still allows it.
  config.readOnly = readOnly;
  // Reads the rows again at each call, so a test can compare the state after each of its steps.
  const stored = async () => {
    const rows = await listRuntimeOpencodeConfigRows(config);
    return Object.fromEntries(rows.map(({ workspaceId, value }) => [workspaceId, value.mcp]));
  };
  return { ...home, stored };
}

// The search goes from `d` back to `a`. `d` has an unknown host and `c` lacks its headers, so both
// are passed over. `b` matches once its trailing slash is gone, and `a` is not looked at.
it("makes the newest sound entry of a workspace the one of all, once", async () => {
  const { config, stored } = await serverWith({
    a: cloudEntry("http://127.0.0.1:1"),
    b: { ...trusted, url: `${trusted.url}/` },
    c: { ...trusted, headers: {} },
    d: untrusted,
  });
  expect(await migrateTidewellCloudMcpRuntimeConfig(config)).toEqual({
    config: trusted,
    changed: true,
  });
  // Once an entry is selected, each workspace loses its own, even `d`, whose entry was refused for
  // sharing.
  expect(await stored()).toEqual({
    a: { own },
    b: { own },
    c: { own },
    d: { own },
    [ENGINE_GLOBAL_RUNTIME_CONFIG_ID]: { "tidewell-cloud": trusted },
  });
  // The second run finds the shared entry and no older ones, so it writes no row.
  expect((await migrateTidewellCloudMcpRuntimeConfig(config)).changed).toBe(false);
});

it("leaves an entry towards an unknown host to its workspace, and a read-only server as it is", async () => {
  for (const [entry, readOnly, selected] of [
    [untrusted, false, null],
    [trusted, true, trusted],
  ] as const) {
    // Both cases return before the first write, but for different reasons. The unknown host leaves
    // nothing selected, while the read-only server still gets the trusted entry to use from its
    // workspace's row.
    const { config, stored } = await serverWith({ a: entry }, readOnly);
    expect(await migrateTidewellCloudMcpRuntimeConfig(config)).toEqual({ config: selected, changed: false });
    expect(await stored()).toEqual({ a: { own, "tidewell-cloud": entry } });
  }
});

it("keeps nothing after a sign-out, not even in unused parts of the database", async () => {
  const { config, database, stored } = await serverWith({ gone: untrusted });
  // A migration would leave this second name alone, as it looks for `tidewell-cloud` only. The
  // sign-out goes by `isCloudName`, which covers both.
  await writeRuntimeOpencodeConfig(config, "w", () => ({ mcp: { own, "tidewell-direct-x": trusted } }));
  // The migration in this call can't share the untrusted entry, so `gone` keeps it. The sign-out
  // then meets `tidewell-cloud` in two rows but reports the name once.
  await persistDesiredConfig(config, trusted);
  await writeTideWellConnectMcpAppHostAuthorization(config, "gone", APP_HOST_AUTHORIZATION, trusted.url);
  await mkdir(cloudSkillsFolder(config), { recursive: true });

  expect(await removeTidewellCloudMcpDesiredConfig(config)).toEqual({
    changed: true,
    removedNames: ["tidewell-cloud", "tidewell-direct-x"],
  });
  expect(await stored()).toEqual({ gone: { own }, w: { own }, [ENGINE_GLOBAL_RUNTIME_CONFIG_ID]: {} });
  expect(await readConnectCloudMcp(config)).toBeNull();
  expect(await readTideWellConnectMcpAppHostAuthorization(config, "gone", trusted.url)).toBeNull();
  expect(existsSync(cloudSkillsFolder(config))).toBe(false);
  // SQLite can leave deleted content in free pages, where no query shows it. So the raw bytes of
  // the file are searched for the start of a token.
  expect((await readFile(database)).includes("tw_mcp_at")).toBe(false);
  expect(await removeTidewellCloudMcpDesiredConfig(config)).toEqual({ changed: false, removedNames: [] });
});

it("finishes a sign-out that was cut short before anything can use what it has left", async () => {
  const { config, database, stored } = await serverWith({ w: null });
  await persistDesiredConfig(config, trusted);
  // A folder in the place of the copy makes the sign-out fail after it has noted itself as
  // unfinished, but before it has cleared the copy. The real file is then put back, still with the
  // entry.
  const copy = join(dirname(database), "connect-state.json");
  await rename(copy, `${copy}.kept`);
  await mkdir(copy);
  await expect(removeTidewellCloudMcpDesiredConfig(config)).rejects.toThrow();
  await rmdir(copy);
  await rename(`${copy}.kept`, copy);
  expect(await readConnectCloudMcp(config)).toEqual(trusted);

  // The migration sees the unfinished sign-out and runs the removal again before it reads any row.
  // `changed` stays false, as it reports the migration's own writes and not those of the removal.
  expect(await migrateTidewellCloudMcpRuntimeConfig(config)).toEqual({ config: null, changed: false });
  expect(await readConnectCloudMcp(config)).toBeNull();
  expect(await stored()).toEqual({ w: { own }, [ENGINE_GLOBAL_RUNTIME_CONFIG_ID]: {} });
  // The sign-out is finished, so the next sign-in stays.
  await persistDesiredConfig(config, trusted);
  expect((await migrateTidewellCloudMcpRuntimeConfig(config)).config).toEqual(trusted);
});

it("never brings back what was signed out, or replaced, since it was read", async () => {
  const { config } = testHome();
  await persistDesiredConfig(config, trusted);
  const newer = cloudEntry("https://api.tidewell.example", "tw_mcp_at_newer");
  await persistDesiredConfig(config, newer);
  // The renewal was prepared from `trusted`, but the store holds `newer` by now. The two differ in
  // their token, so nothing is written.
  expect(await renewDesiredConfig(config, trusted, trusted)).toBe(false);
  expect(await readConnectCloudMcp(config)).toEqual(newer);

  // The removal is called first. The renewal then finds null instead of `newer` and gives up,
  // where a plain write would have undone the sign-out.
  const [, renewed] = await Promise.all([
    removeTidewellCloudMcpDesiredConfig(config),
    renewDesiredConfig(config, newer, newer),
  ]);
  expect(renewed).toBe(false);
  expect(await readConnectCloudMcp(config)).toBeNull();
});

it("gives way to the sign-out of another server on the same files", async () => {
  const { config, stored } = await serverWith({ w: null });
  for (let round = 0; round < 5; round++) {
    await persistDesiredConfig(config, trusted);
    // The copied config stands for a second server on the same files. Either order must end signed
    // out: a renewal that comes first is removed again, and one that comes later finds no entry.
    // Several rounds give different timings a chance.
    await Promise.all([
      renewDesiredConfig({ ...config }, trusted, trusted),
      removeTidewellCloudMcpDesiredConfig(config),
    ]);
    expect(await stored()).toEqual({ w: { own }, [ENGINE_GLOBAL_RUNTIME_CONFIG_ID]: {} });
    expect(await readConnectCloudMcp(config)).toBeNull();
  }
});

it("refuses an entry that nobody could read again before it stores anything", async () => {
  const { config } = testHome();
  // The long header makes the entry too large for the Connect state. `persistDesiredConfig` checks
  // this before it migrates or writes, so not even the shared row appears.
  const headers = { ...trusted.headers, "X-Long": "x".repeat(20_000) };
  await expect(persistDesiredConfig(config, { ...trusted, headers })).rejects.toMatchObject({ status: 400 });
  expect(await listRuntimeOpencodeConfigRows(config)).toEqual([]);
});
