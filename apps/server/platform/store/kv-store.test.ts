/*
 * Checks a store that keeps one JSON document per workspace in a SQLite table, working on real
 * database files. Many tests write through the shared `notes` store and then inspect, lock, damage
 * or replace the file through a second connection, so that what is on disk counts as much as what
 * the store answers. `notes` outlives the single test, so tests that touch a database take their
 * own home from `testHome` and read the cache counts for that home's path. Variants of the store
 * are made by spreading `options` and overriding a field.
 */
import { copyFileSync, existsSync, mkdirSync, readFileSync, renameSync } from "node:fs";
import { dirname } from "node:path";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import Database from "libsql";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { createWorkspaceKvStore, runtimeDbCacheStats, type WorkspaceKvStoreOptions } from "./kv-store.ts";
import { runtimeDb } from "./runtime-db.ts";
import { byHand, testHome } from "./store.fixture.ts";

const options: WorkspaceKvStoreOptions<JsonRecord> = {
  tableName: "notes",
  valueColumn: "note_json",
  extraColumns: { schemaVersion: { name: "schema_version", definition: "INTEGER NOT NULL", value: 1 } },
  // Never throws: text that can't be parsed becomes `{}`. This lets the tests tell a malformed
  // row, read as `{}`, from an absent one, read as `undefined`.
  parse: (text) => {
    try {
      const value: unknown = JSON.parse(text);
      return isRecord(value) ? value : {};
    } catch {
      return {};
    }
  },
  serialize: (value) => JSON.stringify(value),
};
const notes = createWorkspaceKvStore(options);

test("a document is stored, replaced, and read as the owner decides when malformed", async () => {
  const { config, database } = testHome();
  await notes.set(config, "ws", { enabled: true }, 7);
  expect(await notes.getRow(config, "ws")).toEqual({
    valueJson: '{"enabled":true}',
    updatedAt: 7,
    value: { enabled: true },
  });
  expect(await notes.get(config, "other")).toBeUndefined();

  // The lone brace is no valid JSON, so `get` falls back to `{}` while `has` still finds the row.
  // The 9 is there to be overwritten by the next write.
  byHand(database, (db) => db.exec("UPDATE notes SET schema_version = 9, note_json = '{'"));
  expect(await notes.get(config, "ws")).toEqual({});
  expect(await notes.has(config, "ws")).toBe(true);

  // Takes text that is already serialized. The row must show `schema_version` 1 again, which
  // proves that replacing a document renews the extra columns too, not just the value and the
  // time.
  await notes.setSerialized(config, "ws", notes.serialize({ later: 1 }), 8);
  expect(byHand(database, (db) => db.prepare("SELECT * FROM notes").all())).toEqual([
    { workspace_id: "ws", note_json: '{"later":1}', schema_version: 1, updated_at: 8 },
  ]);
});

test("reads on an empty home create nothing", async () => {
  const { folder, config, database } = testHome();
  expect(await notes.get(config, "ws")).toBeUndefined();
  expect(await notes.has(config, "ws")).toBe(false);
  expect(await notes.getExisting(config, "ws")).toBeUndefined();
  // A read must not even leave the folder behind, nor an entry in the caches.
  expect(existsSync(`${folder}/state`)).toBe(false);
  expect(runtimeDbCacheStats(database)).toEqual({ connectionEntries: 0, tableEntries: 0 });
});

test("first writers of two tables share one connection", async () => {
  const { config, database } = testHome();
  const others = createWorkspaceKvStore({ ...options, tableName: "others" });
  // Both writes start before either has finished, so each could open a connection of its own. One
  // connection entry with two table entries shows that they shared it.
  await Promise.all([notes.set(config, "a", {}), others.set(config, "b", {})]);
  expect(runtimeDbCacheStats(database)).toEqual({ connectionEntries: 1, tableEntries: 2 });
});

test("after a backup was put in the file's place, that is what is read and changed", async () => {
  const { config, database } = testHome();
  await notes.set(config, "ws", { round: 1 });
  copyFileSync(database, `${database}.backup`);
  await notes.set(config, "ws", { round: 2 });
  // The rename puts a different file under the same path, while a connection opened earlier would
  // still refer to the replaced one. A store that kept using it would answer round 2 and write
  // round 3 where nobody finds it.
  renameSync(`${database}.backup`, database);
  expect(await notes.get(config, "ws")).toEqual({ round: 1 });
  await notes.set(config, "other", { round: 3 });
  expect(byHand(database, (db) => db.prepare("SELECT note_json FROM notes").all())).toEqual([
    { note_json: '{"round":1}' },
    { note_json: '{"round":3}' },
  ]);
});

test("while another program has the file locked, reads and writes wait for it and the server goes on", async () => {
  const { config, database } = testHome();
  await notes.set(config, "ws", { round: 1 });
  const other = new Database(database);
  // An exclusive transaction keeps out readers as well as writers, so all three calls below meet
  // the lock.
  other.exec("BEGIN EXCLUSIVE");
  const waiting = [
    notes.set(config, "ws", { round: 2 }),
    notes.get(config, "ws"),
    notes.getExisting(config, "ws"),
  ];
  // This thread holds the lock. If waiting blocked the thread, the lock would never be released.
  setTimeout(() => {
    other.exec("COMMIT");
    other.close();
  }, 50);
  await Promise.all(waiting);
  expect(await notes.get(config, "ws")).toEqual({ round: 2 });
});

test("reads that a lock has refused answer for their own workspace, and so do the later ones", async () => {
  const { config, database } = testHome();
  const ids = ["a", "b", "c"];
  for (const id of ids) await notes.set(config, id, { id });
  const other = new Database(database);
  // Repeated, because a refused read must not spoil what the store reuses for the next one. Each
  // read has its own id, so an answer meant for another workspace would show up.
  for (let round = 0; round < 3; round += 1) {
    other.exec("BEGIN EXCLUSIVE");
    const refused = ids.map((id) => notes.get(config, id));
    // By then, each first try has met the lock.
    setTimeout(() => other.exec("COMMIT"), 100);
    expect(await Promise.all(refused)).toEqual(ids.map((id) => ({ id })));
    expect(await notes.get(config, "a")).toEqual({ id: "a" });
    expect(await notes.has(config, "none")).toBe(false);
  }
  other.close();
});

test("a table of an earlier version gets the column that it lacks, and keeps its rows", async () => {
  const { config, database } = testHome();
  // The explicit `undefined` overrides the spread value, so this table is created without
  // `schema_version`.
  const earlier = createWorkspaceKvStore({ ...options, extraColumns: undefined });
  await earlier.set(config, "ws", { kept: true });
  // Like an update, after which another process opens the file.
  const updated = `${database}.updated`;
  // The copy has a path that the store has not opened yet, so its table is prepared from scratch.
  // Under the old path, `notes` would already count as prepared.
  copyFileSync(database, updated);
  vi.stubEnv("TIDEWELL_RUNTIME_DB", updated);
  onTestFinished(() => void vi.unstubAllEnvs());
  // SQLite adds a NOT NULL column to an existing table only with a default that isn't null. The
  // old row therefore gets 0, while the new one gets the configured 2.
  const definition = "INTEGER NOT NULL DEFAULT 0";
  const later = createWorkspaceKvStore({
    ...options,
    extraColumns: { schemaVersion: { name: "schema_version", definition, value: 2 } },
  });
  expect(await later.get(config, "ws")).toEqual({ kept: true });
  await later.set(config, "new", {});
  const versions = byHand(updated, (db) => db.prepare("SELECT schema_version FROM notes").pluck().all());
  expect(versions).toEqual([0, 2]);
});

test("nobody writes between the read and the write of a transaction", async () => {
  const { config, database } = testHome();
  await notes.set(config, "ws", { count: 1 });
  // Without a timeout the attempt fails at once. Waiting would block the thread that has to finish
  // the transaction.
  const other = new Database(database, { timeout: 0 });
  await notes.transact(config, (table) => {
    const { count } = table.getRow("ws")?.value ?? {};
    // Tried after the read but before the write: the transaction must hold the write lock from its
    // start, not from its first change. Otherwise another program could change the count in
    // between, and its change would be lost.
    expect(() => other.exec("BEGIN IMMEDIATE")).toThrow("locked");
    table.set("ws", { count: Number(count) + 1 });
  });
  other.close();
  expect(await notes.get(config, "ws")).toEqual({ count: 2 });
});

test("a write that finds no room says so, and whatever was stored can still be read", async () => {
  const { config, database } = testHome();
  await notes.set(config, "ws", { round: 1 });
  const connection = await runtimeDb(database);
  // This limit belongs to the connection, not to the file, so it has to be set on the one that the
  // store uses. With pages of 4096 bytes, the text of 100,000 characters needs about 25 of them
  // and can't fit into 4.
  connection.exec("PRAGMA max_page_count = 4");
  const large = notes.set(config, "ws", { round: "2".repeat(100_000) });
  await expect(large).rejects.toMatchObject({ code: "SQLITE_FULL" });
  expect(await notes.get(config, "ws")).toEqual({ round: 1 });
  // A small document still fits, so the failed write must have left the connection usable and no
  // transaction open.
  await notes.set(config, "ws", { round: 3 });
  expect(await notes.get(config, "ws")).toEqual({ round: 3 });

  const others = createWorkspaceKvStore({ ...options, tableName: "others" });
  // There is no room to create this second table. A read can still answer that nothing is stored,
  // but a write has to report the failure.
  expect(await others.get(config, "ws")).toBeUndefined();
  await expect(others.set(config, "ws", {})).rejects.toMatchObject({ code: "SQLITE_FULL" });
});

describe("getExisting", () => {
  test("leaves the schema, the bytes and the caches as they are", async () => {
    const { config, database } = testHome({ readOnly: true });
    mkdirSync(dirname(database));
    byHand(database, (db) => db.exec("CREATE TABLE unrelated (a)"));
    const before = readFileSync(database);
    expect(await notes.getExisting(config, "ws")).toBeUndefined();
    expect(readFileSync(database)).toEqual(before);

    // The table differs from the configured one in the case of its name and lacks
    // `schema_version`. SQLite ignores case in table names, and `getExisting` must cope with both
    // without altering the table.
    byHand(database, (db) =>
      db.exec(`CREATE TABLE Notes (workspace_id, note_json, updated_at);
        INSERT INTO notes VALUES ('ws', '{"a":1}', 1), ('bad', '{', 1)`),
    );
    expect(await notes.getExisting(config, "ws")).toEqual({ a: 1 });
    expect(await notes.getExisting(config, "bad")).toEqual({});
    expect(await notes.getExisting(config, "none")).toBeUndefined();
    expect(runtimeDbCacheStats(database)).toEqual({ connectionEntries: 0, tableEntries: 0 });
  });

  test("reads what was stored before a write that a crash cut short", async () => {
    const { config, database } = testHome();
    const { config: crashed, database: remains } = testHome();
    await notes.set(config, "ws", { stored: true });
    mkdirSync(dirname(remains));
    byHand(database, (db) => {
      // A tiny cache forces the unfinished transaction into the file.
      db.pragma("cache_size = 1");
      db.exec("BEGIN; UPDATE notes SET note_json = '{}'");
      const insert = db.prepare("INSERT INTO notes VALUES (?, ?, 1, 1)");
      for (let row = 0; row < 50; row++) insert.run(`row-${row}`, "x".repeat(5000));
      // Copied while the transaction is open, the pair looks like the remains of a crash: a
      // half-changed database and the journal with its former pages. Without the journal, the
      // unfinished changes would pass for stored ones.
      for (const suffix of ["", "-journal"]) copyFileSync(database + suffix, remains + suffix);
      db.exec("ROLLBACK");
    });
    // The update to `{}` and the inserted rows were never committed, so neither may be visible.
    expect(await notes.getExisting(crashed, "ws")).toEqual({ stored: true });
    expect(await notes.getExisting(crashed, "row-1")).toBeUndefined();
  });
});

test("a table that could not be prepared is tried again", async () => {
  const { config, database } = testHome();
  mkdirSync(dirname(database));
  // A table of this name exists, but without the columns that the store needs, so its first use
  // fails.
  byHand(database, (db) => db.exec("CREATE TABLE notes (another TEXT)"));
  await expect(notes.get(config, "ws")).rejects.toThrow(/no such column/);
  byHand(database, (db) => db.exec("DROP TABLE notes"));
  // Works only if the earlier failure was not remembered for this database.
  await notes.set(config, "ws", { a: 1 });
  expect(await notes.get(config, "ws")).toEqual({ a: 1 });
});

test.each([
  [{ tableName: "no-tes" }, "Invalid table name: no-tes"],
  [{ valueColumn: "1st" }, "Invalid value column: 1st"],
  [
    { extraColumns: { schemaVersion: { name: "a b", definition: "", value: 1 } } },
    "Invalid extra column: a b",
  ],
])("names that would change the SQL are refused: %j", (wrong, message) => {
  // Names can't be passed as SQL parameters, so they are checked when the store is created, before
  // any database is involved. The cases cover a hyphen, a leading digit and a space.
  expect(() => createWorkspaceKvStore({ ...options, ...wrong })).toThrow(message);
});
