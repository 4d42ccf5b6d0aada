// Sends the server's own requests to the second-generation engine, and reads a session's folder from its answers.
import { isRecord } from "@tidewell/base/values.ts";
import { DirectResponse } from "../../../platform/http/direct-response.ts";
import type { Actor } from "../../../platform/model/types.ts";
import { callEngine } from "../../calls/call.ts";
import {
  ENGINE_V2_ANSWER_BYTES,
  type EngineV2Connection,
  engineV2Address,
  LOCATION_PARAMETER,
} from "../address.ts";

/** The client that gets an answer, and the engine that gives it. */
export interface EngineV2Viewer {
  connection: EngineV2Connection;
  /** The workspace's folder. */
  directory: string;
  actor: Actor;
  signal: AbortSignal | undefined;
}

export interface EngineV2Call {
  method?: string;
  /** Sent as JSON. */
  body?: unknown;
  /** The folder that the request concerns. Without it the request names none. */
  directory?: string;
  timeoutMs: number;
  signal?: AbortSignal;
}

/** Sends a request, and reads the whole body within the time limit. Returns the answer whatever its status is. */
export async function callEngineV2(
  connection: EngineV2Connection,
  path: string,
  { directory, ...call }: EngineV2Call,
): Promise<Response> {
  const answer = await callEngine(engineV2Address(connection, directory), path, {
    ...call,
    maxBytes: ENGINE_V2_ANSWER_BYTES,
  });
  if (answer.text === null) throw new Error(`OpenCode v2 did not finish its answer to ${path}`);
  return new DirectResponse(answer.text, answer);
}

/** Sets the folder of a request. It replaces every location that the URL names. */
export function scopeToLocation(url: URL, directory: string): void {
  for (const name of [...url.searchParams.keys()]) {
    if (name === "location" || name.startsWith("location[")) url.searchParams.delete(name);
  }
  url.searchParams.set(LOCATION_PARAMETER, directory);
}

/** Returns the content of an answer, with or without an envelope around it. */
export function answerData(answer: unknown): unknown {
  return isRecord(answer) && Object.hasOwn(answer, "data") ? answer.data : answer;
}

/**
 * Returns the folder of a session, an event or another item with a location. A session may be wrapped in an `info`
 * member.
 */
export function locationDirectory(item: unknown): string | undefined {
  const record = isRecord(item) && isRecord(item.info) ? item.info : item;
  if (!isRecord(record) || !isRecord(record.location)) return undefined;
  const { directory } = record.location;
  return typeof directory === "string" ? directory : undefined;
}
