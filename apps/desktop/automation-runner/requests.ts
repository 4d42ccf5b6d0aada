// JSON over HTTP, to the control plane and to the local server.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { externalFetch, isWebPage, loopbackFetch, type Transport } from "@tidewell/base/transports.ts";
import {
  ensurePlainObject,
  isText,
  parseJsonOrNothing,
  withoutTrailingSlashes,
} from "@tidewell/base/values.ts";
import { isThisComputer } from "./endpoint.ts";

const MAX_ANSWER_BYTES = 16 * 1024 * 1024;
const MAX_REDIRECTS = 5;

export interface JsonRequest {
  method?: string;
  body?: object;
  headers?: Record<string, string>;
  signal: AbortSignal;
}

/** A request that the other side has refused. */
export class RefusedRequest extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** Tells whether the same request would be refused again. */
export function isRefusal(error: unknown): boolean {
  if (!(error instanceof RefusedRequest)) return false;
  const { status } = error;
  return status < 500 && status !== 408 && status !== 429;
}

/** Sends requests through the system's proxy and with its certificates, except those to this computer. */
export const runnerFetch: Transport = (input, init) => {
  const url = new URL(input instanceof Request ? input.url : input);
  return (isThisComputer(url) ? loopbackFetch : externalFetch)(input, init);
};

/** Returns the answer, or null if it is empty or not JSON. */
export async function requestJson(
  fetchImpl: Transport,
  baseUrl: string,
  token: string,
  path: string,
  { method = "GET", body, headers, signal }: JsonRequest,
): Promise<unknown> {
  const response = await sendWithinOrigin(fetchImpl, `${withoutTrailingSlashes(baseUrl)}${path}`, {
    method,
    headers: {
      Accept: "application/json",
      Authorization: `Bearer ${token}`,
      ...(body && { "Content-Type": "application/json" }),
      ...headers,
    },
    body: body && JSON.stringify(body),
    signal,
  });
  if (response.ok) return parseJsonOrNothing(await readText(response)) ?? null;
  // Don't count a web page as a refusal: something in between has answered, which says nothing about the credential.
  if (isWebPage(response) && (response.status === 401 || response.status === 403)) {
    await response.body?.cancel();
    throw new Error(`A web page came in place of the answer, with status ${response.status}`);
  }
  // A refusal is the outcome, even if its explanation can't be read.
  const explanation = await readText(response).catch(() => "");
  const { message, error } = ensurePlainObject(parseJsonOrNothing(explanation));
  const told = message || error;
  const text = isText(told) ? told : JSON.stringify(told);
  throw new RefusedRequest(response.status, told ? text : `Request returned ${response.status}`);
}

async function readText({ body }: Response): Promise<string> {
  const bytes = await readBoundedBody(body, MAX_ANSWER_BYTES);
  if (!bytes) throw new Error("The answer is too large.");
  return bytes.toString();
}

/** Follows redirects within one origin only. Another origin would get the credential, or at least the body. */
async function sendWithinOrigin(fetchImpl: Transport, address: string, init: RequestInit): Promise<Response> {
  let url = new URL(address);
  for (let followed = 0; ; followed++) {
    const response = await fetchImpl(url.href, { ...init, redirect: "manual" });
    const next = redirectTarget(response, url, init.method);
    if (next?.origin !== url.origin || followed === MAX_REDIRECTS) return response;
    await response.body?.cancel();
    url = next;
  }
}

/** Returns the target if the redirect asks for the same request again. */
function redirectTarget({ status, headers }: Response, from: URL, method = "GET"): URL | undefined {
  const isSameRequest =
    status === 307 || status === 308 || (method === "GET" && [301, 302, 303].includes(status));
  const location = isSameRequest ? headers.get("location") : null;
  return location !== null && URL.canParse(location, from.href) ? new URL(location, from) : undefined;
}
