// What the server and the workspace's folder keep for one conversation, and what goes with it.
import { errorMessage } from "@tidewell/base/errors.ts";
import { createWorkspaceOpencodeClient } from "../../engine/proxy/client.ts";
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
import { removeFromInbox } from "../files/boxes.ts";
import { filesOnlyOf } from "./message-files.ts";
import { unassignSession } from "./session-groups.ts";

export function forgetConversations(config: ServerConfig, logger: ServerLogger): OnSessionRemoval {
  return async (workspace, engine, sessionId) => {
    const isHere = engine === "v1" && workspace.workspaceType !== "remote";
    // The messages name the files, and are gone afterwards.
    const files = isHere
      ? await filesOnlyOf(
          sessionId,
          workspace.path,
          createWorkspaceOpencodeClient(config, workspace, { sessionId }),
        )
      : [];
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

/** A database that was once given a write-ahead log keeps it, and there what was deleted stands on for a while. */
async function emptyJournal(config: ServerConfig): Promise<void> {
  const path = runtimeDbPath(config);
  if (!(await databaseFileExists(`${path}-wal`))) return;
  const database = await runtimeDb(path);
  await whenUnlocked(() => database.exec("PRAGMA wal_checkpoint(TRUNCATE)"));
}
