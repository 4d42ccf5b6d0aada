// Sends one request to the local server, and explains what can go wrong.
import { describeRefusedSettings, readRefusedSettings } from "@tidewell/types/refused-settings.ts";
import { isRecord, parseJsonOrNothing, record, text } from "./values.ts";
import { serverText } from "./words.ts";

export interface ServerAddress {
  /** Address without a slash at its end. */
  baseUrl: string;
  token: string;
  /** Token for what the host alone may do. The desktop app has it; in a browser, a person enters it. */
  hostToken?: string | undefined;
}

/** A refusal by the server. `code` is the server's name for it. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** Code of a refusal whose message names the settings file that the engine doesn't accept. */
export const SETTINGS_REFUSED = "engine_settings_refused";

/**
 * Thrown if no answer came: the server has ended, or is just starting again. The request may have been carried out all
 * the same.
 */
export class Unreachable extends Error {
  /** True if the local server answers, but not the one on another computer whose workspace is shown. */
  readonly isElsewhere: boolean;

  constructor(message: string, isElsewhere = false) {
    super(message);
    this.isElsewhere = isElsewhere;
  }
}

/** Tells whether nobody was there to answer: neither the server nor, behind it, the engine. */
export function isOutage(error: unknown): boolean {
  return error instanceof Unreachable || (error instanceof Refusal && error.code === "opencode_unreachable");
}

export const ANSWER_LIMIT_MS = 30_000;

export interface RequestOptions {
  /** The body. A record is sent as JSON. */
  body?: unknown;
  headers?: Record<string, string>;
  /**
   * How long the server may be silent. Infinity for a request that might be carried out after the page has given it up.
   */
  limitMs?: number;
}

/** Sends a request and returns the answer's JSON. */
export async function ask(
  address: ServerAddress,
  method: string,
  path: string,
  options?: RequestOptions,
): Promise<unknown> {
  return (await exchange(address, method, path, options)).answer;
}

export async function exchange(
  address: ServerAddress,
  method: string,
  path: string,
  { body, headers, limitMs = ANSWER_LIMIT_MS }: RequestOptions = {},
): Promise<{ answer: unknown; headers: Headers }> {
  const silence = new SilenceLimit(limitMs);
  try {
    const response = await send(address, method, path, {
      signal: silence.signal,
      headers,
      ...(body instanceof FormData ? { body } : body !== undefined && { json: JSON.stringify(body) }),
    });
    return { answer: await readJson(response, () => silence.restart()), headers: response.headers };
  } finally {
    silence.stop();
  }
}

/**
 * Ends a request when the server has been silent for too long. `restart` is called for each piece of the answer, so a
 * long one over a slow line may take its time.
 */
class SilenceLimit {
  readonly #limitMs: number;
  readonly #over = new AbortController();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(limitMs: number) {
    this.#limitMs = limitMs;
    this.restart();
  }

  get signal(): AbortSignal {
    return this.#over.signal;
  }

  restart(): void {
    this.stop();
    if (!Number.isFinite(this.#limitMs)) return;
    const timeout = new DOMException("The server is silent", "TimeoutError");
    this.#timer = setTimeout(() => this.#over.abort(timeout), this.#limitMs);
  }

  stop(): void {
    clearTimeout(this.#timer);
  }
}

export async function readJson(response: Response, onPiece?: () => void): Promise<unknown> {
  const answer = await readText(response, onPiece).catch(explainSilence);
  try {
    return answer.trim() ? JSON.parse(answer) : undefined;
  } catch {
    throw new Error("The local server gave an answer that can't be read.");
  }
}

async function readText(response: Response, onPiece = () => {}): Promise<string> {
  const decoder = new TextDecoder();
  let text = "";
  const reader = response.body?.getReader();
  for (let piece = await reader?.read(); piece && !piece.done; piece = await reader?.read()) {
    onPiece();
    text += decoder.decode(piece.value, { stream: true });
  }
  return text + decoder.decode();
}

export async function send(
  { baseUrl, token }: ServerAddress,
  method: string,
  path: string,
  init: {
    signal?: AbortSignal;
    body?: FormData;
    json?: string | undefined;
    headers?: Record<string, string> | undefined;
  },
): Promise<Response> {
  const { signal = null, json, body = json ?? null } = init;
  const headers = {
    Authorization: `Bearer ${token}`,
    ...(json !== undefined && { "Content-Type": "application/json" }),
    ...init.headers,
  };
  // Keep conversations out of the browser's cache, which would write each piece of an answer to the disk.
  const request = { method, headers, body, signal, cache: "no-store" } as const;
  const response = await fetch(`${baseUrl}${path}`, request).catch(explainSilence);
  if (!response.ok) throw await readRefusal(response);
  return response;
}

const SILENT = "The local server took too long to answer.";
const AWAY = "The local server can't be reached.";

function explainSilence(error: unknown): never {
  throw new Unreachable(error instanceof DOMException && error.name === "TimeoutError" ? SILENT : AWAY);
}

async function readRefusal(response: Response): Promise<Refusal | Unreachable> {
  const answer = parseJsonOrNothing(await response.text().catch(() => ""));
  const byProxy = isRecord(answer) ? undefined : proxyFailure(response.status);
  if (byProxy) return byProxy;
  // The engine puts its message into `data`.
  const { code, data, message = record(data).message, details } = record(answer);
  // The engine's answer may come as it is, or inside the server's own refusal.
  const refused = readRefusedSettings(isRecord(details) ? details.body : answer);
  if (refused) return new Refusal(response.status, SETTINGS_REFUSED, describeRefusedSettings(refused));
  const told =
    serverText(text(code), text(message), details) || `The local server refused (${response.status}).`;
  if (code === "remote_workspace_unreachable") return new Unreachable(told, true);
  return new Refusal(response.status, text(code), told);
}

/**
 * Explains an answer that has come from a proxy in front of the server. Such an answer isn't in JSON, while the
 * server's own always are.
 */
function proxyFailure(status: number): Refusal | Unreachable | undefined {
  if (status === 413) {
    return new Refusal(status, "", "This is too large for the proxy in front of the server.");
  }
  // Some proxies have statuses of their own above 504.
  if (status === 504 || status === 524) return new Unreachable(SILENT);
  return status > 501 ? new Unreachable(AWAY) : undefined;
}
