// Tests what is deleted from files of several forms. tests/real-conversation.test.ts does so with the real engine.
import { mkdirSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import { byHand, testHome } from "../../platform/store/store.fixture.ts";
import { forgetEvents } from "./event-history.ts";

const EVENTS = "CREATE TABLE event (id, aggregate_id, seq, type, data); CREATE TABLE workspace (id);";
const [PART, MESSAGE] = ["message.part.updated.1", "message.updated.1"];
const ALL = [
  ["ses_ours", PART],
  ["ses_ours", MESSAGE],
  ["ses_ours", "session.next.prompted.1"],
  ["ses_theirs", PART],
];

async function hearEvent(file: string, sessionID: string) {
  vi.stubEnv("OPENCODE_DB", file);
  const [reader] = forgetEvents(new AbortController().signal);
  await reader?.take({ directory: "", type: "message.updated", properties: { sessionID } });
}

it.each([
  ["a conversation of this server's engines", "", "ses_ours", ALL.slice(2)],
  ["an id that could be SQL", "", "ses_ours') OR ('' = '", ALL],
  ["synchronised workspaces", "INSERT INTO workspace VALUES ('wrk_1')", "ses_ours", ALL],
  ["a further column", "ALTER TABLE event ADD COLUMN origin", "ses_ours", ALL],
  ["another column", "ALTER TABLE event RENAME COLUMN aggregate_id TO session_id", "ses_ours", ALL],
])("deletes only what nobody needs: %s", async (_case, change, sessionID, left) => {
  const file = join(testHome().folder, "Ada's 100% #1?", "opencode.db");
  mkdirSync(dirname(file));
  const rows = ALL.map(([session, type], index) => `(${index}, '${session}', ${index}, '${type}', '{}')`);
  byHand(file, (database) => database.exec(`${EVENTS} INSERT INTO event VALUES ${rows.join()}; ${change}`));
  await hearEvent(file, sessionID);
  const found = byHand(file, (database) => database.prepare("SELECT * FROM event").raw().all());
  expect(found).toEqual(left.map((event) => expect.arrayContaining(event)));
});

it("deletes only a part of very many events at once, as deleting first takes room itself", async () => {
  const file = join(testHome().folder, "opencode.db");
  const many = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100000)";
  const fill = `${many} INSERT INTO event SELECT i, 'ses_ours', i, '${PART}', '{}' FROM n`;
  byHand(file, (database) => database.exec(`${EVENTS} ${fill}`));
  await hearEvent(file, "ses_ours");
  const [left] = byHand(file, (database) => database.prepare("SELECT count(*) FROM event").raw().all());
  expect(Number(left)).toBeGreaterThan(0);
  expect(Number(left)).toBeLessThan(100_000);
});

it("doesn't make the engine's file where it is missing", async () => {
  const { folder } = testHome();
  await hearEvent(join(folder, "opencode.db"), "ses_ours");
  expect(readdirSync(folder)).toEqual([]);
});
