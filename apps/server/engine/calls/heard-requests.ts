// The requests that an engine has announced and nobody has answered yet. The engine can't always list them: while a
// tool waits whose call left out an optional argument, such as a search, "/permission" answers 400.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { callEngine, type EngineAddress, type EngineCall, jsonOfAnswer } from "./call.ts";

export interface WaitingRequest {
  kind: "permission" | "question";
  id: string;
  sessionId: string;
}

export interface HeardRequest extends WaitingRequest {
  /** As the engine names it. */
  directory: string;
  /** As it would stand in the engine's list. */
  whole: JsonRecord;
}

/** By their ids. */
export type HeardRequests = Map<string, HeardRequest>;

/** By the engine's address, for as long as its events are followed. */
export const heardRequests = perConfigState(() => new Map<string, HeardRequests>());

export function isUnlistable(path: string, status: number): boolean {
  return path === "/permission" && status === 400;
}

/** As `readEngineJson`, for a path that may be the list of permission requests. */
export async function readListing(
  config: ServerConfig,
  address: EngineAddress,
  path: string,
  call: EngineCall,
): Promise<unknown> {
  const answer = await callEngine(address, path, call);
  if (!isUnlistable(path, answer.status)) return jsonOfAnswer(answer, path);
  const heard = heardPermissions(config, address);
  // Either the request was answered this moment, or the refusal has another reason.
  return heard.length > 0 ? heard : jsonOfAnswer(await callEngine(address, path, call), path);
}

function heardPermissions(config: ServerConfig, { baseUrl, directory }: EngineAddress) {
  return [...(heardRequests(config).get(baseUrl)?.values() ?? [])]
    .filter((request) => request.kind === "permission" && request.directory === directory)
    .map(({ whole }) => whole);
}
