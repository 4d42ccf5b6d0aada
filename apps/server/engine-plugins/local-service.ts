// Asks the local server and the desktop app. Both speak JSON, and know the caller by a token.

import { withDeadline } from "@tidewell/base/deadline.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import {
  asText,
  ensurePlainObject,
  type JsonRecord,
  nonBlank,
  parseJsonOrNothing,
} from "@tidewell/base/values.ts";

const MAX_DISCOVERY_BYTES = 65_536;
/** Without this, the engine itself gives up a request after five minutes. */
const NO_OTHER_LIMIT = { timeout: false };
const SERVER_AWAY = "Velmora's local service doesn't answer at the moment.";
const APP_AWAY = "The Velmora app doesn't answer at the moment.";

export interface Question {
  /** Sent as JSON. Without a body the request is a GET. */
  body?: unknown;
  /** How long to wait for the answer. */
  ms: number;
  signal?: AbortSignal;
}

/** The error when a service has answered, but refused the request. */
export class RefusedError extends Error {
  readonly status: number;
  readonly code: string;
  readonly details: JsonRecord;

  constructor(status: number, answer: unknown) {
    const { code, message, error, details } = ensurePlainObject(answer);
    super(asText(message) || asText(error) || `The request failed with status ${status}.`);
    this.status = status;
    this.code = asText(code);
    this.details = ensurePlainObject(details);
  }
}

/** Asks the local server, whose address is in the engine's environment. */
export async function askServer(path: string, question: Question): Promise<unknown> {
  const { TIDEWELL_SERVER_URL: url, TIDEWELL_SERVER_TOKEN: token } = process.env;
  if (!url || !token) throw new Error(SERVER_AWAY);
  return ask({ url, token, away: SERVER_AWAY }, path, question);
}

/** Whether the engine belongs to a desktop app, whose window and browser the agent may use. */
export function hasApp(): boolean {
  return nonBlank(process.env.TIDEWELL_UI_CONTROL_DISCOVERY) !== undefined;
}

/** Asks the desktop app. Its address changes with each start, so the file that names it is read each time. */
export async function askApp(path: string, question: Question): Promise<unknown> {
  const file = nonBlank(process.env.TIDEWELL_UI_CONTROL_DISCOVERY) ?? "";
  const text = await readBoundedRegularTextFile(file, { maxBytes: MAX_DISCOVERY_BYTES }).catch(() => "");
  const { baseUrl, token } = ensurePlainObject(parseJsonOrNothing(text));
  const url = asText(baseUrl);
  if (!/^http:\/\/127\.0\.0\.1:\d+$/.test(url)) throw new Error(APP_AWAY);
  return ask({ url, token: asText(token), away: APP_AWAY }, path, question);
}

interface Service {
  url: string;
  token: string;
  /** The error message when the service doesn't answer. */
  away: string;
}

async function ask({ url, token, away }: Service, path: string, question: Question): Promise<unknown> {
  const { body, ms, signal } = question;
  const exchange = async (limited: AbortSignal) => {
    const response = await fetch(url + path, {
      method: body === undefined ? "GET" : "POST",
      headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
      body: body === undefined ? undefined : JSON.stringify(body),
      redirect: "error",
      signal: limited,
      ...NO_OTHER_LIMIT,
    });
    // The engine's runtime takes many times as long to read a body piece by piece.
    return { response, text: await response.text() };
  };
  const { response, text } = await withDeadline(ms, exchange, { signal }).catch((cause) => {
    signal?.throwIfAborted();
    throw new Error(away, { cause });
  });
  // Hide the token, which a service may name among its own settings: the agent must not see it.
  const answer = parseJsonOrNothing(text.replaceAll(token, "[hidden]"));
  if (!response.ok) throw new RefusedError(response.status, answer);
  return answer;
}
