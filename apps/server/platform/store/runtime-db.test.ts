/*
 * Checks where the database lies, who may read it, and what its errors tell. The tests work on
 * real files and permission bits. Some open a connection directly; others go through `runtimeDb`,
 * whose cache shares a connection between callers and must forget one that failed.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { tidewellConfigDir } from "@tidewell/paths";
import { afterEach, describe, expect, test, vi } from "vitest";
import { openRuntimeSqliteDatabase, runtimeDb, runtimeDbPath, runtimeStorageDir } from "./runtime-db.ts";
import { testHome } from "./store.fixture.ts";

const mode = (path: string) => statSync(path).mode & 0o777;

describe("where the database lies", () => {
  // Without this, the override of one row would still be set in whatever runs next.
  afterEach(() => void vi.unstubAllEnvs());

  // In the first row `state/..` cancels out, which leaves `own.sqlite` in the working directory.
  // In the last, a config path of one space counts as none.
  test.each([
    [
      "the override, trimmed and absolute",
      "  state/../own.sqlite ",
      "/etc/tw/server.json",
      join(process.cwd(), "own.sqlite"),
    ],
    ["beside server.json when the override is blank", "  ", "/etc/tw/server.json", "/etc/tw/runtime.sqlite"],
    ["in the product's folder without either", "", " ", join(tidewellConfigDir(), "runtime.sqlite")],
  ])("%s", (_, override, configPath, expected) => {
    vi.stubEnv("TIDEWELL_RUNTIME_DB", override);
    expect(runtimeDbPath({ configPath })).toBe(expected);
    expect(runtimeStorageDir({ configPath })).toBe(dirname(expected));
  });
});

test("nobody else can read a new database, its folders or the files beside it", async () => {
  const { folder, database } = testHome();
  // With no umask, the modes checked below come from the code alone. The umask holds for the whole
  // process, so it is put back even if the test fails.
  const umask = process.umask(0);
  try {
    const connection = await openRuntimeSqliteDatabase(database);
    // The transaction stays open because SQLite keeps the rollback journal on disk only until the
    // commit.
    connection.exec("BEGIN; CREATE TABLE t (a)");
    expect([mode(join(folder, "state")), mode(database), mode(`${database}-journal`)]).toEqual([
      0o700, 0o600, 0o600,
    ]);
    connection.exec("COMMIT");
    connection.close();
    expect(() => connection.exec("SELECT 1")).toThrow();
    expect(existsSync(database)).toBe(true);
  } finally {
    process.umask(umask);
  }
});

test("an existing database and its companions are closed to others on open", async () => {
  const { database } = testHome();
  mkdirSync(dirname(database));
  const files = ["", "-wal", "-shm", "-journal"].map((suffix) => database + suffix);
  for (const file of files) {
    writeFileSync(file, "");
    // The umask would narrow a mode given on creation, so it is set afterwards. Opening then keeps
    // only the owner's bits: 0o664 & 0o700 is 0o600.
    chmodSync(file, 0o664);
  }
  const connection = await openRuntimeSqliteDatabase(database);
  expect(files.map(mode)).toEqual([0o600, 0o600, 0o600, 0o600]);
  connection.close();
});

test("a damaged database is named, with what a person can do", async () => {
  const { database } = testHome();
  mkdirSync(dirname(database));
  // The text fills more than SQLite's 100-byte header. The damage shows on the first query, which
  // `runtimeDb` makes while opening.
  writeFileSync(database, "not a database at all ".repeat(100));
  await expect(runtimeDb(database)).rejects.toThrow(`${database} is damaged; put back a copy`);

  // Only a table is damaged, so the file can be opened.
  rmSync(database);
  const whole = await openRuntimeSqliteDatabase(database);
  whole.exec("CREATE TABLE t (a); INSERT INTO t VALUES (1)");
  whole.close();
  const bytes = readFileSync(database);
  // With pages of 4096 bytes, offset 4096 begins the second page, the root of table `t`. The first
  // page, with the schema, stays whole, so only the SELECT meets the damage.
  writeFileSync(database, bytes.fill(7, 4096, 4200));
  const opened = await openRuntimeSqliteDatabase(database);
  expect(() => opened.prepare("SELECT a FROM t").all()).toThrow(`${database} is damaged`);
  opened.close();
});

test("an open that failed names the file and is tried again", async () => {
  const { database } = testHome();
  // A folder in the file's place makes the open fail. It must also keep its mode, as only regular
  // files are made private.
  mkdirSync(database, { recursive: true });
  const failure = { code: "SQLITE_CANTOPEN", path: database };
  await expect(runtimeDb(database)).rejects.toMatchObject(failure);
  expect(mode(database)).not.toBe(0o600);
  rmdirSync(database);
  // The failed promise has left the cache, so the first call opens anew and the second gets the
  // same connection.
  const [first, second] = await Promise.all([runtimeDb(database), runtimeDb(database)]);
  expect(first).toBe(second);
});
