/*
 * Runs the store for engine configurations against real database files. The tests cover concurrent
 * and failing writes, listeners, MCP revisions, the fold of engine-wide settings into the global
 * row, and the notice of changes by other servers. A second config object with the same path plays
 * another server on the same database, and rows written by hand stand for what an earlier version
 * or another program has left. Each test takes a home of its own, while the listeners are shared
 * by the whole process and must be removed after each test.
 */
import { existsSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import Database from "libsql";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { testConfig } from "../model/config.fixture.ts";
import type { ServerConfig } from "../model/types.ts";
import {
  ENGINE_GLOBAL_RUNTIME_CONFIG_ID,
  listRuntimeOpencodeConfigRows,
  migrateWorkspaceRuntimeConfigToEngineGlobal,
  onRuntimeOpencodeConfigWrite,
  readEffectiveRuntimeOpencodeConfig,
  readGlobalRuntimeOpencodeConfig,
  readRuntimeMcpConfig,
  readRuntimeMcpConfigRevisions,
  readRuntimeOpencodeConfig,
  takeForeignRuntimeConfigChanges,
  writeGlobalRuntimeOpencodeConfig,
  writeManagedDesktopPolicy,
  writeRuntimeOpencodeConfig,
} from "./engine-config.ts";
import type { RuntimeConfigWriteListener } from "./engine-config-changes.ts";
import { runtimeDbCacheStats } from "./kv-store.ts";
import { byHand, type TestHome, testHome } from "./store.fixture.ts";

function listen(listener: RuntimeConfigWriteListener): void {
  // Registration returns the function that removes the listener. Handing it to the test's end
  // keeps the listener from hearing the writes of later tests.
  onTestFinished(onRuntimeOpencodeConfigWrite(listener));
}

/**
 * Reads the table past the store, with the times, so that comparing two results also shows a
 * rewrite with equal content.
 */
function storedRows({ database }: TestHome): unknown[] {
  return byHand(database, (db) => db.prepare("SELECT * FROM runtime_opencode_configs").all());
}

/** Makes a database as an earlier version left it. */
function storeByHand({ database }: TestHome, rows: [id: string, value: unknown, updatedAt: number][]): void {
  mkdirSync(dirname(database), { recursive: true });
  byHand(database, (db) => {
    db.exec(
      "CREATE TABLE runtime_opencode_configs (workspace_id TEXT PRIMARY KEY NOT NULL, config_json TEXT NOT NULL, updated_at INTEGER NOT NULL)",
    );
    const insert = db.prepare("INSERT INTO runtime_opencode_configs VALUES (?, ?, ?)");
    for (const [id, value, updatedAt] of rows) {
      // A string is stored as it is, which allows text that isn't valid JSON. Everything else is
      // serialized.
      insert.run(id, typeof value === "string" ? value : JSON.stringify(value), updatedAt);
    }
  });
}

describe("writes", () => {
  test("lose no update, and no ordinary one touches the policy", async () => {
    const { config } = testHome();
    const second = testConfig({ configPath: config.configPath });
    await writeManagedDesktopPolicy(config, { allowZenModel: false });
    const ids = Array.from({ length: 12 }, (_, index) => `provider-${index}`);
    // The twelve writes alternate between both servers. Each updater adds one provider to what it
    // was given, so a write based on an outdated row would drop another's provider.
    await Promise.all(
      ids.map((id, index) =>
        writeGlobalRuntimeOpencodeConfig(index % 2 ? config : second, (current) => {
          // The updater doesn't get to see the policy, and the one it returns must be ignored.
          expect(current).not.toHaveProperty("managedPolicy");
          return {
            ...current,
            provider: { ...current.provider, [id]: {} },
            managedPolicy: { allowZenModel: true },
          };
        }),
      ),
    );
    await writeRuntimeOpencodeConfig(config, "ws", () => ({ managedPolicy: { allowZenModel: true } }));

    const stored = await readGlobalRuntimeOpencodeConfig(config);
    // Both sides are sorted, because the order in which the two servers get to write isn't fixed.
    expect(Object.keys(stored.provider ?? {}).sort()).toEqual(ids.sort());
    expect(stored.managedPolicy).toEqual({ allowZenModel: false });
    expect(await readRuntimeOpencodeConfig(config, "ws")).toEqual({});
    // The workspace's row is empty, so the effective configuration is the global one, policy
    // included.
    expect(await readEffectiveRuntimeOpencodeConfig(config, "ws")).toEqual(stored);
  });

  test("tell listeners only of rows that changed, at a strictly later time", async () => {
    const { config } = testHome();
    const listener = vi.fn();
    listen(listener);
    const write = (enabled: boolean) =>
      writeRuntimeOpencodeConfig(config, "ws", () => ({ mcp: { docs: { enabled } } }));
    const time = async () => (await listRuntimeOpencodeConfigRows(config))[0]?.updatedAt ?? 0;

    const first = await write(true);
    const firstTime = await time();
    // Writing equal content again must neither move the time nor call the listener.
    expect(await write(true)).toEqual({ config: first.config, changed: false });
    expect(await time()).toBe(firstTime);
    expect((await write(false)).changed).toBe(true);
    // Must hold even if both writes fall into the same millisecond.
    expect(await time()).toBeGreaterThan(firstTime);
    // Three writes lead to two calls, as the second one changed nothing.
    expect(listener.mock.calls).toEqual([
      [config, "ws"],
      [config, "ws"],
    ]);
  });

  test("survive listeners that fail; each of those is reported once", async () => {
    const { config } = testHome();
    const stderr = vi.spyOn(process.stderr, "write").mockReturnValue(true);
    onTestFinished(() => stderr.mockRestore());
    const last = vi.fn();
    // Fails by throwing directly, the next one by a rejected promise. Both must end up in the same
    // report.
    listen(() => {
      throw new Error("sync trouble");
    });
    listen(async () => {
      throw new Error("async trouble");
    });
    // Registered behind the failing listeners, so its calls prove that these don't stop the round.
    listen(last);
    // Two different values, so that both writes change the row and call every listener twice. The
    // standard error output must still show one report for each failing listener.
    for (const agent of ["a", "b"]) {
      const written = await writeRuntimeOpencodeConfig(config, "ws", () => ({ default_agent: agent }));
      expect(written.changed).toBe(true);
    }
    expect(last).toHaveBeenCalledTimes(2);
    expect(stderr.mock.calls.map(([text]) => String(text).match(/\w+ trouble/)?.[0])).toEqual([
      "sync trouble",
      "async trouble",
    ]);
  });

  test("that fail store nothing and hold up none behind them", async () => {
    const { config } = testHome();
    // Not awaited, so that the next write is requested while this one is still pending.
    const failing = writeRuntimeOpencodeConfig(config, "ws", () => {
      throw new Error("no");
    });
    const next = writeRuntimeOpencodeConfig(config, "other", () => ({}));
    await expect(failing).rejects.toThrow("no");
    // An empty configuration counts as a change here, because the row didn't exist before.
    expect(await next).toEqual({ config: {}, changed: true });
    await expect(writeManagedDesktopPolicy(config, { allowZenModel: 1 })).rejects.toThrow();
    // Neither the throwing updater nor the refused policy has left a row behind.
    expect((await listRuntimeOpencodeConfigRows(config)).map((row) => row.workspaceId)).toEqual(["other"]);
  });

  test("over a row with an invalid policy keep its providers and MCP entries", async () => {
    const home = testHome();
    const kept = { mcp: { docs: {} }, provider: { p: { key: 1 } } };
    storeByHand(home, [[ENGINE_GLOBAL_RUNTIME_CONFIG_ID, { ...kept, managedPolicy: "broken" }, 5]]);
    expect(await readGlobalRuntimeOpencodeConfig(home.config)).toEqual(kept);
    // The updater spreads what it is given, so this fails if an invalid policy made the whole row
    // read as empty. The new write would then wipe the providers and MCP entries.
    await writeGlobalRuntimeOpencodeConfig(home.config, (current) => ({ ...current, default_agent: "a" }));
    expect(await readGlobalRuntimeOpencodeConfig(home.config)).toEqual({ default_agent: "a", ...kept });
  });
});

test("the revision of an MCP entry moves with that entry alone", async () => {
  const { config } = testHome();
  const write = (mcp: Record<string, unknown>) => writeRuntimeOpencodeConfig(config, "ws", () => ({ mcp }));
  // The name is also an inherited property of plain objects. A lookup that doesn't ask for own
  // keys would find an entry where none is stored.
  const revision = () => readRuntimeMcpConfigRevisions(config, "ws", "constructor");
  expect(await readRuntimeMcpConfig(config, "ws", "constructor")).toBeNull();
  expect(revision()).toEqual([null, null]);

  const seen = new Set<number | null>();
  // Adds the entry, removes it and adds it again. Each step has to give it a new time, also the
  // removal.
  for (const mcp of [{ constructor: {} }, {}, { constructor: {} }]) {
    await write(mcp);
    const [global, own] = revision();
    expect(global).toBeNull();
    seen.add(own);
    // Changes the same row but another entry, so the time read just before must stay.
    await write({ ...mcp, other: {} });
    expect(revision()).toEqual([null, own]);
  }
  // Three different times: a removed entry keeps the time of its removal and doesn't fall back to
  // null.
  expect(seen.size).toBe(3);
});

describe("the fold of engine-wide settings", () => {
  // Overlaps on purpose: `s`, `x` and `P` also occur in the other workspace, and `L` is in the
  // global row with another value.
  const rowA = {
    default_agent: "writer",
    plugin: ["a", "s"],
    disabled_providers: ["x"],
    mcp: { docs: { type: "local" } },
    permission: { external_directory: { "/a": "allow" } },
    provider: { P: { options: "A" }, L: { options: "stale" } },
  };
  const rowB = {
    plugin: ["b", "s"],
    disabled_providers: ["x", "y"],
    permission: { external_directory: { "/b": "allow" } },
    provider: { P: { options: "B" } },
  };
  const global = { plugin: ["g"], provider: { L: { options: "live" } } };

  // In the second case, the newer row stands first in the table. The time decides about providers, the place about
  // lists.
  test.each([
    ["older first", ["A", rowA, 10], ["B", rowB, 20], ["g", "a", "s", "b"]],
    ["newer first", ["B", rowB, 20], ["A", rowA, 10], ["g", "b", "s", "a"]],
  ] as const)(
    "moves them to the engine-global row and loses none (%s)",
    async (_, first, second, plugins) => {
      const home = testHome();
      storeByHand(home, [[...first], [...second], [ENGINE_GLOBAL_RUNTIME_CONFIG_ID, global, 30]]);

      expect(await migrateWorkspaceRuntimeConfigToEngineGlobal(home.config)).toEqual({ changed: true });
      // The plugins start with the global `g`, followed by those of the rows in table order, each
      // once. `P` comes from B in both cases, as 20 is later than 10. `L` stays "live", since the
      // global row wins over any workspace.
      expect(await readGlobalRuntimeOpencodeConfig(home.config)).toEqual({
        plugin: plugins,
        disabled_providers: ["x", "y"],
        permission: { external_directory: { "/a": "allow", "/b": "allow" } },
        provider: { P: { options: "B" }, L: { options: "live" } },
      });
      // What belongs to a single workspace stays in its row.
      expect(await readRuntimeOpencodeConfig(home.config, "A")).toEqual({
        default_agent: "writer",
        mcp: { docs: { type: "local" } },
      });
      expect(await readRuntimeOpencodeConfig(home.config, "B")).toEqual({});

      // A second run finds nothing to move and must leave even the times alone.
      const folded = storedRows(home);
      expect(await migrateWorkspaceRuntimeConfigToEngineGlobal(home.config)).toEqual({ changed: false });
      expect(storedRows(home)).toEqual(folded);
    },
  );

  test("includes writes that were requested just before it, and loses none that come meanwhile", async () => {
    const { config } = testHome();
    const second = testConfig({ configPath: config.configPath });
    // Appends to the list found at the time of the write. Once the fold has emptied the row, the
    // list starts anew, hence the fallback.
    const addPlugin = (from: typeof config, name: string) =>
      writeRuntimeOpencodeConfig(from, "ws", (current) => ({
        ...current,
        plugin: [...(current.plugin ?? []), name],
      }));
    await addPlugin(config, "before");
    await Promise.all([
      addPlugin(config, "queued"),
      migrateWorkspaceRuntimeConfigToEngineGlobal(config),
      ...Array.from({ length: 10 }, (_, index) => addPlugin(second, `other-server-${index}`)),
      addPlugin(config, "behind"),
    ]);
    // Reads both layers together, because a plugin written after the fold stands in the
    // workspace's row. The 13 are "before", "queued", "behind" and ten from the other server.
    const { plugin } = await readEffectiveRuntimeOpencodeConfig(config, "ws");
    expect(plugin).toHaveLength(13);
    // Requested before the migration on the same server, so the fold must already have included
    // it.
    expect((await readGlobalRuntimeOpencodeConfig(config)).plugin).toContain("queued");
  });

  test("takes what another program writes meanwhile, not what it has replaced", async () => {
    const home = testHome();
    storeByHand(home, [["A", rowA, 10]]);
    const newer = { provider: { P: { options: "newer" } } };
    const other = new Database(home.database);
    onTestFinished(() => void other.close());
    // Takes the write lock at once, so that the migration can't write until the commit below.
    other.exec("BEGIN IMMEDIATE");
    other
      .prepare("UPDATE runtime_opencode_configs SET config_json = ?, updated_at = 11")
      .run(JSON.stringify(newer));
    const fold = migrateWorkspaceRuntimeConfigToEngineGlobal(home.config);
    // The migration has read the old row by now, and waits to write.
    await expect.poll(() => runtimeDbCacheStats(home.database).connectionEntries).toBeGreaterThan(0);
    other.exec("COMMIT");
    await fold;
    // Nothing of the replaced row may come back. Its plugins and folders would show up here if the
    // fold used what it had read before the lock was free.
    expect(await readGlobalRuntimeOpencodeConfig(home.config)).toEqual(newer);
    expect(await readRuntimeOpencodeConfig(home.config, "A")).toEqual({});
  });

  test("does nothing on a read-only server or an empty home", async () => {
    const home = testHome({ readOnly: true });
    expect(await migrateWorkspaceRuntimeConfigToEngineGlobal(home.config)).toEqual({ changed: false });
    expect(await readEffectiveRuntimeOpencodeConfig(home.config, "A")).toEqual({});
    // Neither the migration nor the read may create the state directory.
    expect(existsSync(dirname(home.database))).toBe(false);

    // Now there is something to fold, so the unchanged rows below result from the read-only
    // setting and not from an empty table.
    storeByHand(home, [["A", rowA, 10]]);
    const before = storedRows(home);
    expect(await migrateWorkspaceRuntimeConfigToEngineGlobal(home.config)).toEqual({ changed: false });
    expect(storedRows(home)).toEqual(before);
  });
});

test("listing passes damage on, and takes a missing table for an empty one", async () => {
  const home = testHome();
  mkdirSync(dirname(home.database));
  byHand(home.database, (db) => db.pragma("user_version = 1"));
  expect(await listRuntimeOpencodeConfigRows(home.config)).toEqual([]);
  // The table now exists without the expected columns. This failure must reach the caller, as an
  // empty list would pass for a store without rows.
  byHand(home.database, (db) => db.exec("CREATE TABLE runtime_opencode_configs (another)"));
  await expect(listRuntimeOpencodeConfigRows(home.config)).rejects.toThrow();
});

test("tells of what other servers have changed, also below a change of its own, and of nothing else", async () => {
  const { config } = testHome();
  // A copy with equal content but another identity is enough to count as a different server.
  const other = { ...config };
  const id = "ws";
  const put = (by: ServerConfig, name: string) =>
    writeRuntimeOpencodeConfig(by, id, (row) => ({ ...row, mcp: { ...row.mcp, [name]: {} } }));
  // Shortens each change to the entry names before and after it, such as "a,b" and "a,b,c".
  const take = async () =>
    (await takeForeignRuntimeConfigChanges(config, [id])).map(({ before, after }) =>
      [before, after].map(({ mcp }) => Object.keys(mcp ?? {}).join()),
    );
  await put(other, "a");
  // The first look at a row only sets the text that later ones are compared with.
  expect(await take()).toEqual([]);
  await put(config, "b");
  // The server's own write moves the known text along and isn't reported as foreign.
  expect(await take()).toEqual([]);
  await put(other, "c");
  await put(config, "d");
  // The write of `d` found `c` in the row and noted it first. The reported change therefore ends
  // at `c` and leaves out the server's own `d`.
  expect(await take()).toEqual([["a,b", "a,b,c"]]);
  await put(other, "e");
  // Starts from the row as it was after `d`, so no change is told twice.
  expect(await take()).toEqual([["a,b,c,d", "a,b,c,d,e"]]);
  expect(await take()).toEqual([]);
});
