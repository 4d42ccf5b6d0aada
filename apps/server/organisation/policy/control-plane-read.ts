// Reads the policy, and the catalogs that it refers to, from the control plane. The limits are short, as people wait
// for the answer. A temporary failure is followed by a second attempt.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal, sleep } from "@tidewell/base/deadline.ts";
import { externalFetch } from "@tidewell/base/transports.ts";
import { findCause } from "../../platform/http/network-failure.ts";
import { type OrvikSession, orvikHeaders } from "../providers/session.ts";

const READ_TIMEOUT_MS = 6000;
const ATTEMPT_TIMEOUT_MS = 3500;
const PAUSE_MS = 200;
const MAX_ANSWER_BYTES = 64 * 1024 * 1024;

const RETRYABLE_STATUSES = [502, 503, 504];
const TIMEOUTS = [
  "AbortError",
  "TimeoutError",
  "ABORT_ERR",
  "ETIMEDOUT",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
];
const OTHER_PASSING_FAILURES = [
  "NetworkError",
  "EAI_AGAIN",
  "ECONNABORTED",
  "ECONNREFUSED",
  "ECONNRESET",
  "EHOSTUNREACH",
  "ENETDOWN",
  "ENETRESET",
  "ENETUNREACH",
  "EPIPE",
  "ERR_STREAM_PREMATURE_CLOSE",
  "UND_ERR_SOCKET",
];
const PASSING_REASONS = new Map<string | undefined, string>([
  ...TIMEOUTS.map((mark) => [mark, "transport_timeout"] as const),
  ...OTHER_PASSING_FAILURES.map((mark) => [mark, "transport_temporary"] as const),
]);
/** The most causes to examine beside the failure itself. */
const MAX_CAUSES = 5;

export interface OrvikRead {
  session: OrvikSession;
  path: string;
  /** True if a 404 should give null instead of an error. */
  allowNotFound?: boolean;
  /** Throws if another person has signed in. Called after every wait. */
  checkIdentity: () => void;
}

class OrvikStatusError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`The control plane answered with status ${status}`);
    this.status = status;
  }
}

export async function readOrvikJson(read: OrvikRead): Promise<unknown> {
  const { checkIdentity } = read;
  const deadline = performance.now() + READ_TIMEOUT_MS;
  checkIdentity();
  try {
    return await attempt(read, deadline);
  } catch (failure) {
    checkIdentity();
    const reason = passingReason(failure);
    if (!reason || deadline - performance.now() <= PAUSE_MS) throw failure;
    const status = failure instanceof OrvikStatusError ? failure.status : null;
    console.warn("[tidewell:managed-policy] retrying Orvik verification", { reason, status, attempt: 2 });
  }
  await sleep(PAUSE_MS);
  checkIdentity();
  return attempt(read, deadline).finally(checkIdentity);
}

async function attempt({ session, path, allowNotFound, checkIdentity }: OrvikRead, deadline: number) {
  const remaining = deadline - performance.now();
  const response = await externalFetch(`${session.baseUrl}${path}`, {
    headers: orvikHeaders(session),
    redirect: "error",
    signal: deadlineSignal(Math.min(ATTEMPT_TIMEOUT_MS, remaining)),
  });
  checkIdentity();
  const { ok, status } = response;
  if (!ok) {
    response.body?.cancel().catch(() => {});
    if (status === 404 && allowNotFound) return null;
    throw new OrvikStatusError(status);
  }
  const body = await readBoundedBody(response.body, MAX_ANSWER_BYTES);
  const answer: unknown = JSON.parse(new TextDecoder().decode(body));
  checkIdentity();
  return answer;
}

/** Returns the name of a temporary failure. Returns undefined if another attempt would fail as well. */
function passingReason(failure: unknown): string | undefined {
  if (failure instanceof OrvikStatusError) {
    return RETRYABLE_STATUSES.includes(failure.status) ? "http_transient" : undefined;
  }
  return findCause(failure, PASSING_REASONS, MAX_CAUSES);
}
