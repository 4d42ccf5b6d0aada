// What handlers use to read requests and to answer them.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { countJsonValues } from "@tidewell/base/json-check.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../model/types.ts";
import { bodyTooLarge } from "./body-source.ts";
import { DirectResponse } from "./direct-response.ts";
import { IncomingRequest } from "./incoming-request.ts";

/** Limit for the JSON body of a route that sets none of its own. */
export const JSON_BODY_MAX_BYTES = 64 * 1024 * 1024;

/**
 * Limit for the number of values, as parsing many small ones takes many seconds. Honest bodies are large because of a
 * few long texts.
 */
const MAX_VALUES = 500_000;
const SMALL_BYTES = 1024 * 1024;

const utf8 = new TextDecoder();

export function jsonResponse(data: unknown, status = 200): Response {
  return new DirectResponse(JSON.stringify(data), {
    status,
    headers: { "Content-Type": "application/json" },
  });
}

export async function readJsonBody(request: Request, maxBytes = JSON_BODY_MAX_BYTES): Promise<unknown> {
  return parseJson(await readJsonText(request, maxBytes));
}

/** Reads a body that may be left out. A blank one gives an empty object. */
export async function readOptionalJsonBody(
  request: Request,
  maxBytes = JSON_BODY_MAX_BYTES,
): Promise<JsonRecord> {
  return ensurePlainObject(await readJsonBodyIfAny(request, maxBytes));
}

/** Returns undefined for a blank body. */
export async function readJsonBodyIfAny(request: Request, maxBytes = JSON_BODY_MAX_BYTES): Promise<unknown> {
  const text = await readJsonText(request, maxBytes);
  return text.trim() === "" ? undefined : parseJson(text);
}

/** Returns the whole body. A larger one is refused as soon as it passes the limit, and never kept whole. */
export async function readBody(request: Request, maxBytes: number): Promise<Buffer> {
  const whole = request instanceof IncomingRequest ? request.readWhole(maxBytes) : undefined;
  if (whole) return whole;
  const body = await readBoundedBody(request.body, maxBytes);
  if (!body) throw bodyTooLarge(maxBytes);
  return body;
}

async function readJsonText(request: Request, maxBytes: number): Promise<string> {
  try {
    const body = await readBody(request, maxBytes);
    if (body.length > SMALL_BYTES) await assertSoonParsed(body);
    return utf8.decode(body);
  } catch (failure) {
    // A body that breaks off counts as invalid JSON, too.
    throw failure instanceof ApiError ? failure : invalidJson();
  }
}

async function assertSoonParsed(body: Buffer): Promise<void> {
  const values = await countJsonValues(body);
  if (values === 0) throw invalidJson();
  if (values <= MAX_VALUES) return;
  const message = "Request body holds too many values";
  throw new ApiError(413, "request_too_large", message, { maxValues: MAX_VALUES });
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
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

/** Headers that describe one connection, not the message. A proxy never passes them on. */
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

/** Decodes a percent-encoded piece of a path. A malformed escape is reported as the client's fault. */
export function decodePathSegment(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    throw new ApiError(400, "invalid_path", "Invalid URL path");
  }
}

export function bearerToken({ headers }: Request): string | undefined {
  return /^bearer\s+(.+)$/i.exec(headers.get("Authorization") ?? "")?.[1];
}
