// Remembers the permission requests and questions that an engine has announced and nobody has answered yet. The engine
// can't always list them: while a tool waits whose call left out an optional argument, such as a search, "/permission"
// answers 400.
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
  /** The session's folder, as the engine writes it. */
  directory: string;
  /** The request as the engine's list would show it. */
  whole: JsonRecord;
}

/** The keys are the ids of the requests. */
export type HeardRequests = Map<string, HeardRequest>;

/** The keys are the addresses of the engines whose events are followed. */
export const heardRequests = perConfigState(() => new Map<string, HeardRequests>());

export function isUnlistable(path: string, status: number): boolean {
  return path === "/permission" && status === 400;
}

/** Reads a list as `readEngineJson` does, and gives the announced requests if the engine can't list them. */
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
