// Makes clients for the server's own calls to a workspace's engine.

import { ApiError } from "@tidewell/base/errors.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { callEngine, type EngineAnswer, type EngineCall, errorBody } from "../calls/call.ts";
import { ClosedFolderError } from "../calls/folder-gate.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import { engineTarget } from "./connection.ts";
import { noteEngineUse } from "./engine-use.ts";

export interface EngineClientOptions {
  /** Sends the requests in place of the usual client. Diagnostics use this to limit how much they read. */
  fetch?: Transport;
}

export type EngineCallOptions = Pick<EngineCall, "query" | "signal" | "reader">;

/** Calls never throw. Without `response` the engine has not answered. */
export interface EngineResult {
  data?: unknown;
  error?: unknown;
  response?: Pick<EngineAnswer, "status">;
}

type ClientCall = (path: string, options?: EngineCallOptions) => Promise<EngineResult>;

/** Large enough for a whole conversation with its attachments. A remote host may send without end. */
const MAX_ANSWER_BYTES = 64 * 1024 * 1024;

/** Calls about the workspace's folder. Nothing but a call's own signal limits its time. */
export interface EngineClient {
  get: ClientCall;
  post: ClientCall;
  delete: ClientCall;
}

/** Each call goes to the engine that serves at that moment, so a client may outlive one. */
export function createWorkspaceOpencodeClient(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  options: EngineClientOptions = {},
): EngineClient {
  const address = engineTarget(config, workspace);
  if (!address) {
    throw new ApiError(400, "opencode_unconfigured", "OpenCode base URL is missing for this workspace", {
      workspaceId: workspace.id,
      workspaceType: workspace.workspaceType,
    });
  }
  noteEngineUse(config, workspace, address.baseUrl);

  const serving = () => engineTarget(config, workspace) ?? address;
  const call =
    (method: string): ClientCall =>
    async (path, callOptions = {}) => {
      const target = serving();
      const { query, signal, reader } = callOptions;
      const { fetch } = options;
      const request = { method, query, signal, reader, maxBytes: MAX_ANSWER_BYTES, fetch };
      const result = await readResult(() => callEngine(target, path, request));
      if (result.response?.status === 400) enginePoolForConfig(config)?.reportBadRequest(workspace);
      // If the engine was replaced before it could answer, its successor is asked.
      const isCutOff = method === "GET" && !result.response && serving().baseUrl !== target.baseUrl;
      return isCutOff ? call(method)(path, callOptions) : result;
    };
  return { get: call("GET"), post: call("POST"), delete: call("DELETE") };
}

/** Returns the data, or throws a 502 that tells what came instead. `path` only names the call in the error. */
export function unwrapOpencodeResult(result: EngineResult, path: string): unknown {
  const { data, error, response } = result;
  if (data !== undefined && data !== null) return data;
  if (error === undefined) {
    throw new ApiError(502, "opencode_empty_response", "OpenCode returned an empty response", { path });
  }
  if (error instanceof ClosedFolderError) throw error;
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

async function readResult(send: () => Promise<EngineAnswer>): Promise<EngineResult> {
  let response: EngineAnswer;
  try {
    response = await send();
  } catch (error) {
    return { error };
  }
  const { ok, text } = response;
  if (text === null) return { error: new Error("The engine's answer broke off or is too long"), response };
  try {
    if (!ok) return { error: errorBody(text), response };
    return { data: text ? JSON.parse(text) : undefined, response };
  } catch (error) {
    return { error, response };
  }
}
