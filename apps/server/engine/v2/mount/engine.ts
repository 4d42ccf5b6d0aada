// The server's own requests to the second-generation engine, and how its answers name a session's folder.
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

/** For whom an answer is meant. */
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
  /** The folder that the request is about; without it, none. */
  directory?: string;
  timeoutMs: number;
  signal?: AbortSignal;
}

/** Any status is an answer; it comes with its whole body, within the time. */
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

/** In place of every location that the URL names. */
export function scopeToLocation(url: URL, directory: string): void {
  for (const name of [...url.searchParams.keys()]) {
    if (name === "location" || name.startsWith("location[")) url.searchParams.delete(name);
  }
  url.searchParams.set(LOCATION_PARAMETER, directory);
}

/** The content of an answer, with or without its envelope. */
export function answerData(answer: unknown): unknown {
  return isRecord(answer) && Object.hasOwn(answer, "data") ? answer.data : answer;
}

/** Of a session, an event or whatever else has a location; a session may be wrapped once more. */
export function locationDirectory(item: unknown): string | undefined {
  const record = isRecord(item) && isRecord(item.info) ? item.info : item;
  if (!isRecord(record) || !isRecord(record.location)) return undefined;
  const { directory } = record.location;
  return typeof directory === "string" ? directory : undefined;
}
