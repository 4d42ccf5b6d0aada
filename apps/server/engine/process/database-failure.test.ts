/*
 * Feeds an engine's output to the failure finder, with an environment that says where the database
 * is, and checks the code, path and words that come back. Also covers the check for disk room
 * before a message.
 */
import { expect, it } from "vitest";
import { databaseFailure, requireDiskRoom } from "./database-failure.ts";

const ERROR = "\u001b[91m\u001b[1mError: \u001b[0mUnexpected error\n\n";

it.each([
  ["file is not a database", "conversations_damaged", "/d/opencode/opencode.db, is damaged"],
  [
    "database disk image is malformed",
    "conversations_damaged",
    "is damaged. Move it away, with all files beside it",
  ],
  ["database or disk is full", "disk_full", "is full. Make room"],
  ["disk I/O error", "disk_full", "is full. Make room"],
  ["unable to open database file", "file_not_permitted", "may not write to /d/opencode/opencode.db"],
  ["Failed query: PRAGMA wal_checkpoint(PASSIVE)", "file_not_permitted", "may not write to /d"],
])("tells why an engine did not start that said %j", (said, code, words) => {
  const failure = databaseFailure(ERROR + said, { XDG_DATA_HOME: "/d" });
  expect(failure).toMatchObject({ code, path: "/d/opencode/opencode.db" });
  // The explanation is the first line. The output follows without its terminal codes, and its
  // empty line shows as the double bar.
  const [sentence, ...output] = failure?.message.split("\n") ?? [];
  expect([sentence, output.join("|")]).toEqual([
    expect.stringContaining(words),
    `Error: Unexpected error||${said}`,
  ]);
  // The heading alone matches no sign, so the engine counts as ended for another reason.
  expect(databaseFailure(ERROR, {})).toBeUndefined();
});

it("names the disk that is full, whatever SQLite says of it, and before a message goes there", () => {
  // "/proc" never has room for files, like a full disk.
  const full = { XDG_DATA_HOME: "/", OPENCODE_DB: "/proc/opencode.db" };
  // These words alone would give file_not_permitted, but the full disk wins.
  const failure = databaseFailure("Failed query: PRAGMA wal_checkpoint(PASSIVE)", full);
  expect(failure).toMatchObject({ code: "disk_full", path: "/proc/opencode.db" });
  expect(() => requireDiskRoom(full)).toThrow("that of /proc/opencode.db, is full");
  // Passes by not throwing, which takes at least 1,000,000 free bytes where the tests run.
  requireDiskRoom({ HOME: process.cwd(), OPENCODE_DB: `${process.cwd()}/opencode.db` });
});
