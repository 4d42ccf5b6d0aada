// Sends a request to an engine and lets the pool know how it went: that is how a dead engine is noticed.
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { isExpectedRequestCancellation } from "../../platform/log/telemetry.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { type EngineRequest, requestEngine } from "../calls/request.ts";
import { isEngineConnectionFailure } from "../process/pool/connection-failure.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";

/**
 * `baseUrl` is how the pool is told which engine a report is about. Without a workspace, successes
 * are still reported, but failures and bad requests are not.
 */
export interface EngineAddressee {
  config: ServerConfig;
  workspace: WorkspaceInfo | undefined;
  baseUrl: string;
}

export async function sendToEngine(to: EngineAddressee, request: EngineRequest): Promise<Response> {
  let response: Response;
  try {
    response = await requestEngine(request);
  } catch (error) {
    // A reader who went away says nothing about the engine's health, so this comes before the
    // report.
    if (isCancelledRead(request, error)) throw error;
    if (to.workspace) enginePoolForConfig(to.config)?.reportRequestFailure(to.baseUrl, error, to.workspace);
    throw isEngineConnectionFailure(error) ? opencodeUnreachableError(error, request.facts.path) : error;
  }
  // Any response counts as success here, even a 500: the engine was reached.
  enginePoolForConfig(to.config)?.reportRequestSuccess(to.baseUrl);
  if (response.status === 400 && to.workspace) enginePoolForConfig(to.config)?.reportBadRequest(to.workspace);
  return response;
}

/**
 * Only a GET counts as cancelled. Either the request's own signal or the reader's may have ended
 * it.
 */
function isCancelledRead({ facts, signal, reader }: EngineRequest, error: unknown): boolean {
  if (facts.method !== "GET") return false;
  return [signal, reader?.signal].some((ending) => isExpectedRequestCancellation(error, ending));
}

/**
 * Turns a connection failure into a 502 that names the path and the cause. Other errors reach the
 * caller unchanged.
 */
export function opencodeUnreachableError(error: unknown, path: string): ApiError {
  return new ApiError(502, "opencode_unreachable", "OpenCode engine is unavailable", {
    path,
    cause: errorMessage(error),
  });
}
