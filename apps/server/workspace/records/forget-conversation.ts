// Removes the data that the server and the workspace's folder keep for a deleted conversation.
import { deadlineSignal, sleep } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { asText, isRecord } from "@tidewell/base/values.ts";
import { readDocumentsDir } from "@tidewell/paths";
import { KeptPdfs } from "@tidewell/pdf-attachments/kept-pdfs.ts";
import { readEngineRequest } from "../../engine/calls/path.ts";
import { createWorkspaceOpencodeClient, type EngineClient } from "../../engine/proxy/client.ts";
import { proxyOpencodeRequest } from "../../engine/proxy/forward.ts";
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
import { moveOutOfInbox, removeFromInbox } from "../files/boxes.ts";
import { filesOfConversation, filesOfNobody } from "./message-files.ts";
import { unassignSession } from "./session-groups.ts";

const LONGEST_WAIT_MS = 5000;
const HELPERS_MS = 2000;
/** More conversations than anybody has. */
const ALL = 1_000_000;

export function forgetConversations(config: ServerConfig, logger: ServerLogger): OnSessionRemoval {
  return async (workspace, kind, sessionId) => {
    const warn = (reason: unknown) =>
      logger.log("warn", "Something of a deleted conversation is still there.", {
        "workspace.id": workspace.id,
        "removal.failure": errorMessage(reason),
      });
    const isHere = kind === "v1" && workspace.workspaceType !== "remote";
    // Find the files before the deletion, as only the messages name them.
    const client = isHere && createWorkspaceOpencodeClient(config, workspace, { sessionId });
    const changed = new Set<string>();
    const files = client ? await filesOfConversation(sessionId, workspace, client, changed) : [];
    const readers = client ? [sessionId, ...(await helpersOf(sessionId, client))] : [];
    const removeFiles = async () => {
      if (files.length === 0) return;
      const engine = createWorkspaceOpencodeClient(config, workspace);
      const others = await listConversations(config, workspace);
      for (const path of await filesOfNobody(files, workspace, engine, others)) {
        // The person's work isn't deleted with the conversation.
        if (changed.has(path)) await moveOutOfInbox(workspace.path, path);
        else await removeFromInbox(workspace.path, path);
      }
    };
    return async () => {
      const steps = [
        forgetThreadApprovals(config, workspace.id, sessionId),
        unassignSession(config, workspace.id, sessionId),
        // Go on in the background after a while: searching years of other conversations for the files may take long.
        Promise.race([removeFiles().catch(warn), sleep(LONGEST_WAIT_MS)]),
        ...readers.map((id) => new KeptPdfs(readDocumentsDir()).forget(id)),
      ];
      const done = await Promise.allSettled(steps);
      done.push(...(await Promise.allSettled([emptyJournal(config)])));
      for (const step of done) if (step.status === "rejected") warn(step.reason);
    };
  };
}

/** Asks as clients do, who get the folder's conversations from all its repositories and former places. */
async function listConversations(config: ServerConfig, workspace: WorkspaceInfo): Promise<unknown> {
  const url = new URL(`http://localhost/session?limit=${ALL}`);
  const facts = readEngineRequest("GET", url.pathname);
  const list = { config, workspace, facts, url, request: new Request(url) };
  return (await proxyOpencodeRequest(list)).json();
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
