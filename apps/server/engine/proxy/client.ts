// The server's own calls to a workspace's engine.

import { ApiError } from "../../platform/base/errors.ts";
import type { Transport } from "../../platform/http/transports.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import { buildEngineAuthProbeHeader } from "../process/registry.ts";
import { resolveWorkspaceOpencodeConnection, type WorkspaceEngineConnection } from "./connection.ts";
import { type EngineRequest, readText, requestEngine } from "./engine-request.ts";
import { buildOpencodeProxyUrl } from "./engine-url.ts";
import { noteEngineUse } from "./engine-use.ts";
import { type EngineHeaders, scopeWorkspaceOpencodeRequest } from "./headers.ts";

export interface EngineClientOptions {
  /** Sends the calls to the engine that answers for this session. */
  sessionId?: string;
  /** Sends the calls in place of the direct way; diagnostics bound by it what they read. */
  fetch?: Transport;
}

export interface EngineCallOptions {
  query?: Record<string, string>;
  /** Sent as JSON. */
  body?: unknown;
  signal?: AbortSignal | undefined;
}

/** Calls never throw. Without `response` the engine has not answered. */
export interface EngineResult {
  data?: unknown;
  error?: unknown;
  response?: Response;
}

type EngineCall = (path: string, options?: EngineCallOptions) => Promise<EngineResult>;

/** Pinned to the workspace's folder. There is no time limit but the signal of a call. */
export interface EngineClient {
  get: EngineCall;
  post: EngineCall;
  delete: EngineCall;
}

/** Build one for each use: engines and credentials change. */
export function createWorkspaceOpencodeClient(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  options: EngineClientOptions = {},
): EngineClient {
  const connection = connectionFor(config, workspace, options.sessionId);
  const baseUrl = connection.baseUrl?.trim();
  if (!baseUrl) {
    throw new ApiError(400, "opencode_unconfigured", "OpenCode base URL is missing for this workspace", {
      workspaceId: workspace.id,
      workspaceType: workspace.workspaceType,
    });
  }
  noteEngineUse(config, workspace, baseUrl);

  const directory = resolveOpencodeDirectory(workspace);
  const send = options.fetch ? throughFetch(options.fetch) : requestEngine;
  const call =
    (method: string): EngineCall =>
    async (path, { query, body, signal } = {}) => {
      const received: EngineHeaders = new Map();
      if (body !== undefined) received.set("content-type", "application/json");
      if (connection.authHeader) received.set("authorization", connection.authHeader);
      const scoped = scopeWorkspaceOpencodeRequest(received, `${new URLSearchParams(query)}`, directory);
      return readResult(() =>
        send({
          url: buildOpencodeProxyUrl(baseUrl, path, scoped.search, connection.mount),
          method,
          headers: scoped.headers,
          body: body === undefined ? undefined : new TextEncoder().encode(JSON.stringify(body)),
          signal,
        }),
      );
    };
  return { get: call("GET"), post: call("POST"), delete: call("DELETE") };
}

/** The data, or a 502 that tells what came instead. `path` is only the caller's label. */
export function unwrapOpencodeResult(result: EngineResult, path: string): unknown {
  const { data, error, response } = result;
  if (data !== undefined && data !== null) return data;
  if (error === undefined) {
    throw new ApiError(502, "opencode_empty_response", "OpenCode returned an empty response", { path });
  }
  if (!response) {
    throw new ApiError(
      502,
      "opencode_unreachable",
      "OpenCode request failed before a response was received",
      {
        body: error,
        path,
      },
    );
  }
  throw new ApiError(502, "opencode_request_failed", "OpenCode request failed", {
    status: response.status,
    body: error,
    path,
  });
}

function connectionFor(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  sessionId: string | undefined,
): WorkspaceEngineConnection {
  if (sessionId !== undefined && workspace.workspaceType !== "remote") {
    const path = `/session/${encodeURIComponent(sessionId)}`;
    const target = enginePoolForConfig(config)?.routeRequest("GET", path)?.target;
    if (target) {
      const { baseUrl, username, password } = target;
      return { baseUrl, authHeader: buildEngineAuthProbeHeader(username, password) };
    }
  }
  return resolveWorkspaceOpencodeConnection(config, workspace);
}

function throughFetch(fetch: Transport): (request: EngineRequest) => Promise<Response> {
  return ({ url, method, headers, body = null, signal = null }) =>
    fetch(url, { method, headers: [...headers], body, signal });
}

async function readResult(send: () => Promise<Response>): Promise<EngineResult> {
  let response: Response;
  try {
    response = await send();
  } catch (error) {
    return { error };
  }
  try {
    const text = await readText(response);
    if (!response.ok) return { error: parsedOrText(text), response };
    return { ...(text && { data: JSON.parse(text) }), response };
  } catch (error) {
    return { error, response };
  }
}

function parsedOrText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
