// Sends the questions of the health checks to a workspace's engine. None throws: each problem becomes a failure record.
import type { EngineCallOptions, EngineClient, EngineResult } from "../../../engine/proxy/client.ts";
import type { CloudMcpFailure, CloudMcpFailureStage } from "../contracts.ts";
import { opencodeRequestFailure, thrownOpencodeFailure } from "../failures.ts";
import { FOLDER_READ_MS, withEngineProbeTimeout } from "./probe-limits.ts";

export type EngineRead = { data: unknown; failure?: never } | { failure: CloudMcpFailure };

/** Reads a path. An empty map or list is a valid answer, too. */
export async function readEngine(
  opencode: EngineClient,
  stage: CloudMcpFailureStage,
  path: string,
  query?: Record<string, string>,
): Promise<EngineRead> {
  const { data, response, error } = await askEngine(opencode, "get", path, { query }, FOLDER_READ_MS);
  if (data !== undefined && data !== null) return { data };
  return {
    failure: response
      ? opencodeRequestFailure(stage, path, response, error)
      : thrownOpencodeFailure(stage, path, error),
  };
}

/** Calls the engine. The result has no `response` if the engine has not answered, or not in time. */
export async function askEngine(
  opencode: EngineClient,
  method: "get" | "post",
  path: string,
  options: EngineCallOptions = {},
  limitMs?: number,
): Promise<EngineResult> {
  try {
    return await withEngineProbeTimeout((signal) => opencode[method](path, { ...options, signal }), limitMs);
  } catch (error) {
    return { error };
  }
}
