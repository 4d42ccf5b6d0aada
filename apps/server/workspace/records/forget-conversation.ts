// What the server and the workspace's folder keep for one conversation, and what goes with it.
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { createWorkspaceOpencodeClient } from "../../engine/proxy/client.ts";
import type { OnSessionRemoval } from "../../engine/proxy/session-removal.ts";
import { forgetThreadApprovals } from "../../engine/sync/thread-approval-store.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import {
  databaseFileExists,
  runtimeDb,
  runtimeDbPath,
  whenUnlocked,
} from "../../platform/store/runtime-db.ts";
import { listInbox, removeFromInbox } from "../files/boxes.ts";
import { filesOf } from "./message-files.ts";
import { unassignSession } from "./session-groups.ts";

/** Most conversations are one page. */
const PAGE = 2000;
/** Nobody waits longer for a deletion; what is found by then goes. */
const SEARCH_MS = 10_000;

export function forgetConversations(config: ServerConfig, logger: ServerLogger): OnSessionRemoval {
  return async (workspace, engine, sessionId) => {
    const isHere = engine === "v1" && workspace.workspaceType !== "remote";
    // The messages name the files, and are gone afterwards.
    const files = isHere ? await attachedFiles(config, workspace, sessionId) : [];
    return async () => {
      const steps = [
        forgetThreadApprovals(config, workspace.id, sessionId),
        unassignSession(config, workspace.id, sessionId),
        ...files.map((path) => removeFromInbox(workspace.path, path)),
      ];
      const done = await Promise.allSettled(steps);
      done.push(...(await Promise.allSettled([emptyJournal(config)])));
      for (const step of done) {
        if (step.status === "fulfilled") continue;
        logger.log("warn", "Something of a deleted conversation is still there.", {
          "workspace.id": workspace.id,
          "removal.failure": errorMessage(step.reason),
        });
      }
    };
  };
}

/** The newest messages first. Pictures are in them, so that they may be large. */
async function attachedFiles(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  sessionId: string,
): Promise<string[]> {
  const inbox = await listInbox(workspace.path);
  const client = createWorkspaceOpencodeClient(config, workspace, { sessionId });
  const path = `/session/${encodeURIComponent(sessionId)}/message`;
  const attached = new Set<string>();
  const signal = deadlineSignal(SEARCH_MS);
  let limit = PAGE;
  for (let cursor: string | null = ""; cursor !== null && attached.size < inbox.length; ) {
    const query: Record<string, string> = { limit: String(limit), ...(cursor && { cursor }) };
    const { data, response } = await client.get(path, { query, signal });
    // Too many pictures for one answer.
    if (data === undefined && response?.ok && limit > 1) {
      limit = Math.ceil(limit / 10);
      continue;
    }
    for (const message of Array.isArray(data) ? data : []) {
      if (!isRecord(message) || !isRecord(message.info) || message.info.role !== "user") continue;
      for (const file of await filesOf(workspace.path, message, inbox)) attached.add(file);
    }
    const next: string | null = response?.headers.get("x-next-cursor") ?? null;
    cursor = next === cursor ? null : next;
  }
  return [...attached];
}

/** A database that was once given a write-ahead log keeps it, and there what was deleted stands on for a while. */
async function emptyJournal(config: ServerConfig): Promise<void> {
  const path = runtimeDbPath(config);
  if (!(await databaseFileExists(`${path}-wal`))) return;
  const database = await runtimeDb(path);
  await whenUnlocked(() => database.exec("PRAGMA wal_checkpoint(TRUNCATE)"));
}
