// Checks requests before they reach an engine, of either generation.
import { ApiError } from "@tidewell/base/errors.ts";
import { isJson } from "@tidewell/base/json-check.ts";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { readBody } from "../../platform/http/http.ts";
import type { Actor } from "../../platform/model/types.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { isViewerRead } from "./viewer-reads.ts";

const WITHOUT_BODY = new Set(["GET", "HEAD", "OPTIONS"]);

/** Collaborators may send any write: the app's page, which holds such a token, answers permission requests. */
export function assertOpencodeProxyAllowed(
  actor: Actor,
  facts: EngineRequestFacts,
  query: URLSearchParams,
): void {
  if ((actor.scope ?? "viewer") !== "viewer") return;
  if (!facts.isRead) throw new ApiError(403, "forbidden", "Viewer tokens are read-only");
  if (!isViewerRead(facts, query)) throw new ApiError(403, "forbidden", "Viewer tokens can't read this");
}

/** Writes of the first generation that would start any program as an MCP server, past the approvals. */
const MANAGED_WRITE = /^\/(?:api\/|global\/)?(?:mcp|config)$/;

export function assertNotManaged({ plain }: EngineRequestFacts): void {
  if (!MANAGED_WRITE.test(plain)) return;
  throw new ApiError(403, "engine_mcp_managed", "Manage connections through TideWell");
}

/** A body may be missing or blank; otherwise it must be JSON. */
export async function validateEngineRequestBody(request: Request): Promise<void> {
  const body = await engineRequestBody(request);
  if (!body || (await isJson(body)) || isBlank(body)) return;
  throw new ApiError(400, "invalid_request", "Expected a JSON request body.");
}

/** A prompt carries its attachments. A larger one would block the engine for everybody. */
const MAX_BODY_BYTES = 128 * 1024 * 1024;

const bodies = new WeakMap<Request, Promise<Uint8Array>>();

/** The whole body, or undefined if it is empty. All checks ask here, so the body is read once and never copied. */
export async function engineRequestBody(request: Request): Promise<Uint8Array | undefined> {
  if (WITHOUT_BODY.has(request.method)) return undefined;
  let reading = bodies.get(request);
  if (!reading) {
    reading = readBody(request, MAX_BODY_BYTES);
    bodies.set(request, reading);
  }
  const body = await reading;
  return body.byteLength > 0 ? body : undefined;
}

/** Whether the engine only stores the message of a prompt, and begins no turn. */
export async function storesMessageOnly(request: Request): Promise<boolean> {
  const body = await engineRequestBody(request);
  // Prompts can be large, and nearly all of them are spared the parsing.
  if (!body || !Buffer.from(body.buffer, body.byteOffset, body.byteLength).includes('"noReply"'))
    return false;
  const prompt = parseJsonOrNothing(new TextDecoder().decode(body));
  return isRecord(prompt) && prompt.noReply === true;
}

function isBlank(body: Uint8Array): boolean {
  return body.every((byte) => byte <= 0x20);
}
