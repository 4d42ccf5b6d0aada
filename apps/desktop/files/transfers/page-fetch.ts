// A request that the page sends through the desktop, which has neither cookies nor a cache.

import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { externalFetch, type Transport } from "@tidewell/base/transports.ts";
import { asText, ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import type { DesktopFetchAnswer } from "@tidewell/types";
import { fetchAgentContextDiagnosticsResponse } from "../../server/diagnostics-fetch.ts";
import { fetchFiniteDesktopHttp, readFiniteAnswer } from "./finite-http-fetch.ts";
import type { TransferRegistry, TransferSender } from "./transfer-registry.ts";

/**
 * The only POST requests that a page may cancel halfway: stops, and answers to the agent's questions about permissions.
 */
const CANCELLABLE_POSTS = /\/session\/[^/]+\/abort$|\/permission\/[\w-]+\/reply$/;

export async function fetchForPage(
  transfers: TransferRegistry,
  sender: TransferSender,
  url: string,
  input: unknown,
): Promise<DesktopFetchAnswer> {
  if (!url) throw new Error("URL is required.");
  const options = ensurePlainObject(input);
  const init = requestInit(options);
  // This branch returns before timeoutMs and transferId are read: such a request has only its own
  // deadline and is never entered in the registry.
  if (isRecord(options.agentContextDiagnostics)) {
    const deadline = Number(options.agentContextDiagnostics.deadlineAtMs);
    return readAnswer(await fetchAgentContextDiagnosticsResponse(desktopFetch, url, init, deadline));
  }
  const timeoutMs = Number(options.timeoutMs);
  // A missing timeoutMs turns into NaN and means no deadline, as do zero, negative numbers and
  // Infinity.
  const hasDeadline = Number.isFinite(timeoutMs) && timeoutMs > 0;
  const send = async (caller?: AbortSignal) => {
    const signal = hasDeadline ? deadlineSignal(timeoutMs, caller) : caller;
    // The body is read inside send, so a cancellable request keeps its id until the whole answer
    // has arrived.
    return readAnswer(await desktopFetch(url, { ...init, signal }));
  };
  const transferId = asText(options.transferId);
  // Other requests bypass the registry, so neither a cancel nor the page's navigation aborts them
  // once they are sent.
  return transferId && isCancellable(url, init.method) ? transfers.run(sender, transferId, send) : send();
}

export const desktopFetch: Transport = (input, init = {}) =>
  fetchFiniteDesktopHttp(String(input), init, externalFetch);

/**
 * Upper case is needed by isCancellable, which compares exactly: "patch" would not match there. A
 * body that is no string is dropped.
 */
function requestInit({ method, headers, body }: Record<string, unknown>): RequestInit {
  return {
    method: typeof method === "string" ? method.toUpperCase() : undefined,
    headers: isRecord(headers)
      ? Object.entries(headers).map(([name, value]): [string, string] => [name, String(value)])
      : undefined,
    body: typeof body === "string" ? body : undefined,
  };
}

/**
 * A missing method counts as GET, as it does for fetch. Only the path is tested, so a query
 * changes nothing: a POST to /session/x1/abort?now=1 passes, one to /session/x1/message does not.
 */
function isCancellable(url: string, method = "GET"): boolean {
  if (method === "GET" || method === "PATCH") return true;
  return method === "POST" && URL.canParse(url) && CANCELLABLE_POSTS.test(new URL(url).pathname);
}

/**
 * The status is passed on unchecked, so a 404 reaches the page as an ordinary answer. Only a
 * failed read or a body that is too large throws.
 */
async function readAnswer(response: Response): Promise<DesktopFetchAnswer> {
  const { status, statusText, headers } = response;
  return { status, statusText, headers: [...headers], body: await readFiniteAnswer(response) };
}
