// An engine finds any session under any folder. So before a client sees something of a session, the server
// proves that the session belongs to the workspace through which it was asked for.
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { throwIfClientLeft } from "../../platform/http/incoming-request.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { McpAppHostError } from "../../platform/model/mcp-app-host-error.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { ClosedFolderError } from "../calls/folder-gate.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { discardBody } from "../calls/request.ts";
import { createWorkspaceOpencodeClient } from "./client.ts";
import { isHosted } from "./connection.ts";
import { proxiedSessionReadId, sessionNotFound } from "./request-kinds.ts";

/**
 * Passes when the request reads no session, or one of the workspace. With `requireActive` there must be a session,
 * and it must not be archived. Every read is checked anew. The check ends with its caller, which is a signal or a
 * client's request: making a signal for each request would cost a tenth of a small read.
 */
export async function assertWorkspaceOwnsProxiedSessionRead(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  facts: EngineRequestFacts,
  requireActive = false,
  caller?: AbortSignal | Request,
): Promise<void> {
  const sessionId = proxiedSessionReadId(facts);
  // Another server of this kind checks by itself, as this server is its client.
  const isProvenHere = sessionId !== undefined && !isHosted(workspace);
  const directory = isProvenHere ? resolveOpencodeDirectory(workspace) : null;
  if (sessionId === undefined || directory === null) {
    if (!requireActive) return;
    throw inactive("The original conversation cannot be verified. Reopen it before using App actions.");
  }
  throwIfGone(caller);
  const session = await readSession(config, workspace, sessionId, caller);
  const sessionDirectory = nonBlank(session.directory);
  if (!sessionDirectory || !(await isSameDirectory(workspace, directory, sessionDirectory))) {
    throw sessionNotFound();
  }
  if (requireActive && (session.id !== sessionId || isArchived(session))) {
    throw inactive(
      "This conversation is archived or unavailable. Reopen an active conversation before using App actions.",
    );
  }
}

/** Sends the request while the proof is still under way, but holds the answer back until the proof has passed. */
export async function sendWithOwnershipProof(
  proof: Promise<void>,
  send: () => Promise<Response>,
): Promise<Response> {
  const answer = send();
  // Nobody waits for the answer yet, and an unhandled failure would end the server.
  answer.catch(() => {});
  try {
    await proof;
  } catch (error) {
    answer.then(discardBody).catch(() => {});
    throw error;
  }
  return answer;
}

async function readSession(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  sessionId: string,
  caller: AbortSignal | Request | undefined,
): Promise<JsonRecord> {
  const path = `/session/${encodeURIComponent(sessionId)}`;
  const client = createWorkspaceOpencodeClient(config, workspace);
  const { data, error, response } = await client.get(
    path,
    caller instanceof AbortSignal ? { signal: caller } : { reader: caller },
  );
  throwIfGone(caller);
  if (isRecord(data)) return data;
  if (response?.status === 404) throw sessionNotFound();
  if (error instanceof ClosedFolderError) throw error;
  throw new ApiError(502, "opencode_request_failed", "OpenCode request failed", {
    status: response?.status,
    body: error,
    path,
  });
}

function throwIfGone(caller: AbortSignal | Request | undefined): void {
  if (caller instanceof AbortSignal) caller.throwIfAborted();
  else if (caller) throwIfClientLeft(caller);
}

async function isSameDirectory(workspace: WorkspaceInfo, own: string, other: string): Promise<boolean> {
  if (own === other) return true;
  if (workspace.workspaceType === "remote") return false;
  const [ownPath, otherPath] = await Promise.all([realFolder(own), realFolder(other)]);
  return ownPath === otherPath;
}

function isArchived(session: JsonRecord): boolean {
  return isRecord(session.time) && session.time.archived !== undefined && session.time.archived !== null;
}

function inactive(message: string): McpAppHostError {
  return new McpAppHostError("inactive_session", message);
}
