// The server's own requests to the second-generation engine, and how its answers name a session's folder.
import { withDeadline } from "../../../platform/base/deadline.ts";
import { isRecord } from "../../../platform/base/util.ts";
import { DirectResponse } from "../../../platform/http/direct-response.ts";
import type { Actor } from "../../../platform/model/types.ts";
import { readText, requestEngine } from "../../proxy/engine-request.ts";
import { headersForEngineConnection } from "../../proxy/headers.ts";
import type { EngineV2Connection } from "../controller.ts";

/** For whom an answer is meant. */
export interface EngineV2Viewer {
  connection: EngineV2Connection;
  /** The workspace's folder. */
  directory: string;
  actor: Actor;
  signal: AbortSignal | undefined;
}

/** Scopes a request to one folder. */
const LOCATION_PARAMETER = "location[directory]";

export interface EngineV2Call {
  method?: string;
  /** Sent as JSON. */
  body?: unknown;
  /** The folder that the request is about; without it, none. */
  directory?: string;
  timeoutMs: number;
  signal?: AbortSignal | undefined;
}

/** Any status is an answer; it comes with its whole body, within the time. */
export function callEngineV2(
  connection: EngineV2Connection,
  path: string,
  { method = "GET", body, directory, timeoutMs, signal }: EngineV2Call,
): Promise<Response> {
  const url = new URL(path, connection.url);
  if (directory !== undefined) scopeToLocation(url, directory);
  const request = {
    url: url.href,
    method,
    headers: headersForEngineConnection(new Map([["content-type", "application/json"]]), connection),
    body: body === undefined ? undefined : Buffer.from(JSON.stringify(body)),
  };
  const send = async (limit: AbortSignal) => {
    const response = await requestEngine({ ...request, signal: limit });
    return new DirectResponse(await readText(response), response);
  };
  return withDeadline(timeoutMs, send, { signal });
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
