// What handlers use to read requests and to answer them.

import { ApiError } from "../base/errors.ts";
import { ensurePlainObject, type JsonRecord } from "../base/util.ts";
import type { ServerConfig } from "../model/types.ts";
import { DirectResponse } from "./direct-response.ts";

export function jsonResponse(data: unknown, status = 200): Response {
  return new DirectResponse(JSON.stringify(data), {
    status,
    headers: { "Content-Type": "application/json" },
  });
}

export async function readJsonBody(request: Request): Promise<unknown> {
  try {
    return JSON.parse(await request.text());
  } catch {
    throw invalidJson();
  }
}

/** For bodies that may be left out: a blank one gives an empty object. */
export async function readOptionalJsonBody(request: Request): Promise<JsonRecord> {
  const text = await request.text();
  if (text.trim() === "") return {};
  try {
    return ensurePlainObject(JSON.parse(text));
  } catch {
    throw invalidJson();
  }
}

function invalidJson(): ApiError {
  return new ApiError(400, "invalid_json", "Invalid JSON body");
}

export function ensureWritable(config: ServerConfig): void {
  if (config.readOnly) throw new ApiError(403, "read_only", "Server is read-only");
}

/** Headers that describe one connection, not the message; they never pass a proxy. */
export const HOP_BY_HOP_HEADERS = [
  "connection",
  "expect",
  "keep-alive",
  "proxy-authenticate",
  "proxy-authorization",
  "proxy-connection",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
] as const;

/** A percent-encoded piece of a path as text; a malformed escape is the client's fault. */
export function decodePathSegment(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    throw new ApiError(400, "invalid_path", "Invalid URL path");
  }
}
