// Removes the data that the app keeps for a deleted conversation.
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { asText, isRecord } from "@tidewell/base/values.ts";
import { forgetCopies } from "../../engine/calls/kept-copies.ts";
import { createWorkspaceOpencodeClient, type EngineClient } from "../../engine/proxy/client.ts";
import type { OnSessionRemoval } from "../../engine/proxy/session-removal.ts";
import { forgetThreadApprovals } from "../../engine/sync/thread-approval-store.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  databaseFileExists,
  runtimeDb,
  runtimeDbPath,
  whenUnlocked,
} from "../../platform/store/runtime-db.ts";
import { unassignSession } from "./session-groups.ts";

const HELPERS_MS = 2000;

export function forgetConversations(config: ServerConfig, logger: ServerLogger): OnSessionRemoval {
  return async (workspace, kind, sessionId) => {
    const warn = (reason: unknown) =>
      logger.log("warn", "Something of a deleted conversation is still there.", {
        "workspace.id": workspace.id,
        "removal.failure": errorMessage(reason),
      });
    const isHere = kind === "v1" && workspace.workspaceType !== "remote";
    // Ask before the deletion, as the engine forgets them with the conversation.
    const client = isHere && createWorkspaceOpencodeClient(config, workspace);
    const holders = client ? [sessionId, ...(await helpersOf(sessionId, client))] : [];
    return async () => {
      const steps = [
        forgetThreadApprovals(config, workspace.id, sessionId),
        unassignSession(config, workspace.id, sessionId),
        forgetCopies(workspace.path, holders),
      ];
      const done = await Promise.allSettled(steps);
      done.push(...(await Promise.allSettled([emptyJournal(config)])));
      for (const step of done) if (step.status === "rejected") warn(step.reason);
    };
  };
}

/** Finds the conversations that the agent has held with helper agents for this one. They are deleted with it. */
async function helpersOf(id: string, engine: Pick<EngineClient, "get">): Promise<string[]> {
  const path = `/session/${encodeURIComponent(id)}/children`;
  const { data } = await engine.get(path, { signal: deadlineSignal(HELPERS_MS) });
  return Array.isArray(data) ? data.filter(isRecord).map((child) => asText(child.id)) : [];
}

/**
 * Empties the write-ahead log, in which deleted data otherwise stays for a while. Only a database that once had such a
 * log still has it.
 */
async function emptyJournal(config: ServerConfig): Promise<void> {
  const path = runtimeDbPath(config);
  if (!(await databaseFileExists(`${path}-wal`))) return;
  const database = await runtimeDb(path);
  await whenUnlocked(() => database.exec("PRAGMA wal_checkpoint(TRUNCATE)"));
}
