// Makes the server's own calls to an engine, of either generation: with its address and login, for a folder, and within
// limits of time and size.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { withDeadline } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { parseJson, parseJsonOrNothing } from "@tidewell/base/values.ts";
import {
  type RefusedSettings,
  readRefusedSettings,
  withoutQuotedSettings,
} from "@tidewell/types/refused-settings.ts";
import { sanitizeDiagnosticValue } from "../../platform/redaction/diagnostic-text.ts";
import { buildEngineAuthProbeHeader } from "../process/registry.ts";
import { ClosedFolderError, passGate } from "./folder-gate.ts";
import { type EngineHeaders, scopeWorkspaceOpencodeRequest } from "./headers.ts";
import { noteInstance } from "./instances.ts";
import { readEngineRequest } from "./path.ts";
import { chunksOf, type EngineRequest, requestEngine } from "./request.ts";
import { buildOpencodeProxyUrl } from "./url.ts";

export interface EngineAddress {
  baseUrl: string;
  /** A whole `Authorization` value. */
  authHeader?: string;
  /**
   * Prefix of all engine paths. Set if another server of this kind owns the engine, and offers it below a path of its
   * own.
   */
  mount?: string;
  /** The folder that calls are about. If absent, the engine takes its own. */
  directory?: string | null;
  /** Query parameter that names the folder, for the second generation. */
  directoryParameter?: "location[directory]";
}

export interface EngineCall {
  method?: string;
  query?: Record<string, string>;
  /** Sent as JSON. */
  body?: unknown;
  /** Limit for the whole answer. If absent, only the signal ends the call. */
  timeoutMs?: number;
  signal?: AbortSignal | null;
  /** The client's request that this call helps to answer. When the client leaves, both end. */
  reader?: Request;
  /** Makes the error that is thrown when the time is up. */
  onTimeout?: () => Error;
  /** A longer answer counts as unreadable. */
  maxBytes?: number;
  /** Sends the request in place of the usual client. */
  fetch?: Transport;
}

export interface EngineAnswer {
  ok: boolean;
  status: number;
  /** Null when the body broke off, did not end in time or is too long. */
  text: string | null;
}

/**
 * Thrown if the engine refuses the folder's settings. It then serves nothing there, so no turn runs and no request
 * waits.
 */
export class RefusedSettingsError extends Error {
  readonly refused: RefusedSettings;

  constructor(refused: RefusedSettings) {
    super(`The engine refuses the settings in ${refused.file}`);
    this.refused = refused;
  }
}

/** Whether the failure proves that nothing runs or waits in the folder. */
export function servesNothing(error: unknown): error is RefusedSettingsError | ClosedFolderError {
  return error instanceof RefusedSettingsError || error instanceof ClosedFolderError;
}

const DEFAULT_MAX_BYTES = 64 * 1024;

/** The limits of a call about what runs and waits in an engine. The first one about a folder takes many seconds. */
export const ACTIVITY_PROBE = { timeoutMs: 15_000, maxBytes: 16 * 1024 * 1024 };

/** The address of an engine process, for calls about a folder. */
export function engineAddress(
  engine: { baseUrl: string; username: string; password: string },
  directory: string | null = null,
): EngineAddress & { authHeader: string; directory: string | null } {
  const { baseUrl, username, password } = engine;
  return { baseUrl, authHeader: buildEngineAuthProbeHeader(username, password), directory };
}

/** Throws only if the engine has not answered at all. */
export async function callEngine(
  address: EngineAddress,
  path: string,
  call: EngineCall = {},
): Promise<EngineAnswer> {
  const { timeoutMs, signal, onTimeout, maxBytes = DEFAULT_MAX_BYTES } = call;
  const received: { answer?: EngineAnswer } = {};
  const exchange = async (limited: EngineCall) => {
    const response = await sendCall(address, path, limited);
    const { ok, status } = response;
    const answer: EngineAnswer = { ok, status, text: null };
    received.answer = answer;
    const body = await readBoundedBody(chunksOf(response), maxBytes);
    answer.text = body ? new TextDecoder().decode(body) : null;
    return answer;
  };
  try {
    if (timeoutMs === undefined) return await exchange(call);
    return await withDeadline(timeoutMs, (limit) => exchange({ ...call, signal: limit }), {
      signal,
      ...(onTimeout && { onTimeout }),
    });
  } catch (error) {
    if (received.answer) return received.answer;
    throw error;
  }
}

/** Returns the JSON value of a successful answer. Throws for any other answer. */
export async function readEngineJson(
  address: EngineAddress,
  path: string,
  call: EngineCall = {},
): Promise<unknown> {
  return jsonOfAnswer(await callEngine(address, path, call), path);
}

export function jsonOfAnswer({ ok, status, text }: EngineAnswer, path: string): unknown {
  const refused = ok ? undefined : readRefusedSettings(parseJsonOrNothing(text ?? ""));
  if (refused) throw new RefusedSettingsError(refused);
  if (!ok) throw new Error(`The engine answered ${path} with status ${status}`);
  if (text === null) throw new Error(`The engine's answer to ${path} cannot be read`);
  return parseJson(text);
}

/**
 * Returns the reason that an engine gave for a refusal: the body's JSON value, else its text. Credentials in it are
 * hidden.
 */
export function errorBody(text: string | null): unknown {
  const trimmed = text?.trim() || null;
  const body = trimmed && (parseJsonOrNothing(trimmed) ?? trimmed);
  return sanitizeDiagnosticValue(withoutQuotedSettings(body) ?? body);
}

/** Resolves once the engine has answered with headers. The signal also ends the body. */
export function sendCall(address: EngineAddress, path: string, call: EngineCall = {}): Promise<Response> {
  const { method = "GET", query, body, signal, reader, fetch } = call;
  noteInstance(address.baseUrl, address.directory);
  const headers: EngineHeaders = new Map();
  if (body !== undefined) headers.set("content-type", "application/json");
  if (address.authHeader) headers.set("authorization", address.authHeader);
  const scoped = scopedUrl(address, path, headers, query);
  const request: EngineRequest = {
    url: scoped.url,
    facts: readEngineRequest(method, path),
    headers: scoped.headers,
    body: body === undefined ? undefined : Buffer.from(JSON.stringify(body)),
    signal: signal ?? undefined,
    reader,
  };
  return fetch ? sendThrough(fetch, request) : requestEngine(request);
}

export function engineCallUrl(address: EngineAddress, path: string): string {
  return scopedUrl(address, path, new Map()).url;
}

function scopedUrl(
  { baseUrl, mount, directory = null, directoryParameter }: EngineAddress,
  path: string,
  headers: EngineHeaders,
  query?: Record<string, string>,
): Pick<EngineRequest, "url" | "headers"> {
  const parameters = new URLSearchParams(query);
  if (directoryParameter) {
    if (directory !== null) parameters.set(directoryParameter, directory);
    const search = parameters.size > 0 ? `?${parameters}` : "";
    return { url: buildOpencodeProxyUrl(baseUrl, path, search, mount), headers };
  }
  const scoped = scopeWorkspaceOpencodeRequest(headers, `${parameters}`, directory);
  return { url: buildOpencodeProxyUrl(baseUrl, path, scoped.search, mount), headers: scoped.headers };
}

function sendThrough(fetch: Transport, request: EngineRequest): Promise<Response> {
  return passGate(request, ({ url, facts, headers, body = null, reader, signal = reader?.signal ?? null }) =>
    fetch(url, { method: facts.method, headers: [...headers], body, signal }),
  );
}
