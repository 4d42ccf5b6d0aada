// Forwards an accepted request to the second-generation engine, and its answer back. That engine finds every session
// under any folder, and shows its own configuration. So this file decides what a client may reach and see.
import { canonicalPath } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { decodePathSegment, ensureWritable } from "../../../platform/http/http.ts";
import { throwIfClientLeft } from "../../../platform/http/incoming-request.ts";
import type { Actor, ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import {
  engineRequestHeaders,
  headersForEngineConnection,
  scopeWorkspaceOpencodeRequest,
} from "../../calls/headers.ts";
import { type EngineRequestFacts, withoutMount } from "../../calls/path.ts";
import { type EngineRequest, requestEngine } from "../../calls/request.ts";
import { engineRequestBody } from "../../proxy/gate.ts";
import { takesFolderFromBody, withFolderInBody } from "../../proxy/own-folder.ts";
import { sessionNotFound } from "../../proxy/request-kinds.ts";
import type { EngineV2Connection } from "../address.ts";
import type { CloudSkillSyncResult } from "../cloud-skills.ts";
import { TIDEWELL_V2_INSTRUCTION_KEY } from "../instructions.ts";
import { prepareTurn } from "./admission.ts";
import { publicAnswer } from "./answers.ts";
import { answerData, callEngineV2, locationDirectory, scopeToLocation } from "./engine.ts";

const SESSION_LOOKUP_TIMEOUT_MS = 10_000;

export interface ProxyV2Input {
  config: ServerConfig;
  request: Request;
  facts: EngineRequestFacts;
  url: URL;
  workspace: WorkspaceInfo;
  connection: EngineV2Connection;
  syncCloudSkills: () => Promise<CloudSkillSyncResult>;
  actor: Actor;
  /** Ends the engine's call, also for methods whose calls otherwise continue when the client leaves. */
  recoverySignal?: AbortSignal;
}

export async function proxyOpencodeV2Request(input: ProxyV2Input): Promise<Response> {
  const { config, request, facts, workspace, connection, actor } = input;
  const { method, isRead, turn } = facts;
  const signal = engineSignal(input);
  signal?.throwIfAborted();
  if (!isRead) ensureWritable(config);

  const path = readAllowedPath(facts);
  const refusal = await refuseForeignSession(input);
  if (refusal) return refusal;
  if (!isRead) assertInstructionsUntouched(path);
  if (turn?.isPrepared) await prepareTurn(connection, workspace.path, turn.sessionId, input.syncCloudSkills);
  const outgoing = await engineRequest(input, path);
  // Don't send a message whose client has left: the person is then offered the message again, as with the first
  // generation.
  const beforeSending = turn && (() => throwIfClientLeft(request));

  const response = await requestEngine({ ...outgoing, signal, beforeSending });
  if (method !== "GET" || !response.ok) return response;
  return publicAnswer(response, path, { connection, directory: workspace.path, actor, signal });
}

function engineSignal({ request, recoverySignal }: ProxyV2Input): AbortSignal | undefined {
  if (request.method !== "GET") return recoverySignal;
  return recoverySignal ? AbortSignal.any([request.signal, recoverySignal]) : request.signal;
}

/** Checks the path, and returns it without escapes. */
function readAllowedPath({ isRead, path: received, plain }: EngineRequestFacts): string {
  const decoded = decodePathSegment(withoutMount(received));
  // Experimental calls reach the same things as those whose name they share, so the same rules hold.
  const path = plain.replace(/^\/api\/experimental(?=\/)/, "/api");
  const isAtOrBelow = (root: string) => path === root || path.startsWith(`${root}/`);
  if (isAtOrBelow("/api/config")) {
    throw new ApiError(403, "engine_config_private", "Engine configuration is private");
  }
  if (!isRead && isAtOrBelow("/api/mcp")) {
    throw new ApiError(403, "engine_mcp_managed", "Manage connections through TideWell");
  }
  // Refuse an encoded "..". An engine that splits the path before it decodes it would take ".." for a name.
  if (/\/\.\.(?:\/|$)/.test(decoded)) throw new ApiError(400, "invalid_path", "Invalid URL path");
  return path;
}

/**
 * Refuses a session of another workspace. Returns undefined for one of this workspace. If the engine can't tell, its
 * answer is returned to the client.
 */
async function refuseForeignSession(input: ProxyV2Input): Promise<Response | undefined> {
  const { request, connection, workspace, facts } = input;
  const { sessionId } = facts;
  if (!sessionId?.startsWith("ses_")) return undefined;
  const response = await callEngineV2(connection, `/api/session/${encodeURIComponent(sessionId)}`, {
    directory: workspace.path,
    timeoutMs: SESSION_LOOKUP_TIMEOUT_MS,
    signal: request.method === "GET" ? request.signal : undefined,
  });
  if (!response.ok) return response;
  const directory = locationDirectory(answerData(await response.json()));
  if (directory && (await canonicalPath(directory)) === (await canonicalPath(workspace.path))) {
    return undefined;
  }
  throw sessionNotFound();
}

function assertInstructionsUntouched(path: string): void {
  if (!path.endsWith(`/instructions/entries/${TIDEWELL_V2_INSTRUCTION_KEY}`)) return;
  throw new ApiError(403, "engine_instructions_managed", "TideWell instructions are managed by the server");
}

async function engineRequest(input: ProxyV2Input, path: string): Promise<EngineRequest> {
  const { request, facts, url, workspace, connection } = input;
  const target = new URL(connection.url);
  target.pathname = withoutMount(facts.path);
  target.search = url.search;
  if (path.startsWith("/api/")) scopeToLocation(target, workspace.path);

  const { headers } = scopeWorkspaceOpencodeRequest(engineRequestHeaders(request.headers), "", null);
  let body = await engineRequestBody(request);
  if (takesFolderFromBody(facts)) {
    body = withFolderInBody(body, workspace.path);
    headers.set("content-type", "application/json");
  }
  return { url: target.href, facts, headers: headersForEngineConnection(headers, connection), body };
}
