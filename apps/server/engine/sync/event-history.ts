// Keeps the engine's file of conversations from filling the disk. With each line that a command writes, the engine
// stores all of its output so far as an event, and with each step all changes so far. Conversations don't need these
// events, only a synchronisation between computers. The engine deletes them only with the conversation.
import { pathToFileURL } from "node:url";
import { sleep } from "@tidewell/base/deadline.ts";
import { opencodeDatabasePath } from "@tidewell/paths";
import { openDatabase } from "../../platform/store/runtime-db.ts";
import type { EventReader } from "./engine-follower.ts";

/** The time for deleting, in which the server does nothing else, and the pause after it. */
const [WORK_MS, PAUSE_MS] = [10, 100];
/** Rounds after an event. Each lengthens the engine's journal, which begins anew only while the engine writes. */
const MOST_ROUNDS = 20;
/** Ids become part of the SQL text. */
const SESSION_ID = /^ses_\w+$/;

/** Deletes the stored events of all conversations in which the followed engine works, and of no others. */
export function forgetEvents(signal: AbortSignal): EventReader[] {
  const sessions = new Set<string>();
  const deleteSome = eventDeletion();
  let isAtWork = false;
  const take: EventReader["take"] = async ({ properties: { sessionID } }) => {
    if (typeof sessionID !== "string" || !SESSION_ID.test(sessionID)) return;
    sessions.add(sessionID);
    if (isAtWork) return;
    isAtWork = true;
    try {
      for (let round = 0; round < MOST_ROUNDS; round++) {
        await sleep(PAUSE_MS, signal);
        if (signal.aborted) return;
        if (!deleteSome(sessions)) return sessions.clear();
      }
    } catch {
      // Ignore a failure: the file is locked, or another version's. The next event leads to another try.
    } finally {
      isAtWork = false;
    }
  };
  return [
    { types: ["message.updated"], take },
    // Sent with each line that a command writes. Those that come during a deletion can be skipped, as the message's own
    // event follows in any case.
    { types: ["message.part.updated"], matters: () => !isAtWork, take },
  ];
}

/** Returns a function that deletes for a moment, and tells whether there may be more. */
function eventDeletion(): (sessions: Iterable<string>) => boolean {
  // Prepared statements must not touch the engine's file. Until they are collected as garbage they keep it open, and
  // after a conflict even locked, which stops the engine. So only `exec` touches it. As `exec` doesn't tell whether it
  // has deleted anything, a prepared statement asks the connection, whose own database is in memory.
  const database = openDatabase(":memory:", 20);
  const hasDeleted = database.prepare("SELECT 1 WHERE changes() > 0");
  // Leaves it to the engine to carry its journal over into the file, as this waits for the disk.
  database.exec("PRAGMA wal_autocheckpoint = 0");
  return (sessions) => {
    const end = performance.now() + WORK_MS;
    const file = pathToFileURL(opencodeDatabasePath()).href.replaceAll("'", "%27");
    // This mode doesn't make a missing file.
    database.exec(`ATTACH '${file}?mode=rw' AS engine`);
    try {
      // Doesn't wait for the disk, either. After a power failure some events are back.
      database.exec("PRAGMA engine.synchronous = NORMAL");
      const deletion = deleteOne([...sessions]);
      do {
        database.exec(deletion);
        if (hasDeleted.all().length === 0) return false;
      } while (performance.now() < end);
      return true;
    } finally {
      database.exec("DETACH engine");
    }
  };
}

/**
 * Deletes only one event, as it may have megabytes. Deletes none from a table of another form, nor where the engine has
 * workspaces to synchronise.
 */
const deleteOne = (sessions: string[]) => `
  DELETE FROM engine.event WHERE rowid = (
    SELECT rowid FROM engine.event
    WHERE aggregate_id IN ('${sessions.join("', '")}')
    AND type IN ('message.updated.1', 'message.part.updated.1')
    LIMIT 1
  )
  AND (SELECT group_concat(name) FROM pragma_table_info('event', 'engine')) = 'id,aggregate_id,seq,type,data'
  AND NOT EXISTS (SELECT 1 FROM engine.workspace)`;
