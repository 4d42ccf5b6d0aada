// Connect links that carry a one-time code. The organisation's control plane returns the claims for it.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import {
  ensurePlainObject,
  isRecord,
  parseJsonOrNothing,
  withoutTrailingSlashes,
} from "@tidewell/base/values.ts";
import type { ConnectLinkFailure, ConnectLinkVerifyResult } from "@tidewell/types";
import { type ClaimOptions, checkClaims, isSecureUrl, refusal } from "./claims.ts";
import { extractConnectExchange } from "./link.ts";

export interface ConnectExchangeOptions extends ClaimOptions {
  /** "preview" leaves the code usable, "exchange" uses it up. */
  mode: "preview" | "exchange";
  fetcher: Transport;
}

const ANSWER_MS = 10_000;
const MAX_ANSWER_BYTES = 64 * 1024;

/**
 * Only these three statuses get an answer of their own. Any other failure, such as 500, a redirect
 * or no answer at all, ends as UNAVAILABLE.
 */
const REFUSALS = new Map<number, ConnectLinkFailure>([
  [404, refusal("invalid_token", "The organisation does not know this connect link.")],
  [409, refusal("replayed", "This connect link was already used.")],
  [410, refusal("expired", "This connect link has expired.")],
]);
const UNAVAILABLE = refusal("unavailable", "The organisation's server is not available. Try again later.");

export async function resolveConnectExchangeUrl(
  rawUrl: string,
  { mode, fetcher, ...options }: ConnectExchangeOptions,
): Promise<ConnectLinkVerifyResult> {
  const link = extractConnectExchange(rawUrl);
  if (!link) return refusal("invalid_token", "Not a connect deep link.");
  // This comes before the request, because the request already hands the one-time code to that
  // address.
  if (!isSecureUrl(link.apiBaseUrl, options)) {
    return refusal("insecure_url", "The connect link names an address without https.");
  }
  // The trimmed form serves twice: it gives the request path a single slash, and it is what the
  // claims are compared with below.
  const apiBaseUrl = withoutTrailingSlashes(link.apiBaseUrl);
  const answer = await post(fetcher, `${apiBaseUrl}/v1/install-connect/${mode}`, { code: link.code });
  if (!answer || answer.status < 200 || answer.status > 299) {
    // A missing answer counts as status 0, which the map does not hold, so it falls through to
    // UNAVAILABLE.
    return REFUSALS.get(answer?.status ?? 0) ?? UNAVAILABLE;
  }
  // The claims may come as { claims: {...} } or as the bare object. If "claims" is no record, the
  // whole answer is checked instead.
  const { claims: wrapped } = ensurePlainObject(answer.value);
  const claims = checkClaims(isRecord(wrapped) ? wrapped : answer.value, options);
  if ("ok" in claims) return claims;
  // Both addresses in the claims must equal the one that was asked, apart from trailing slashes.
  // Claims without an apiBaseUrl yield "" here and are refused.
  const origins = [claims.iss, claims.orvik.apiBaseUrl ?? ""].map(withoutTrailingSlashes);
  if (origins.some((origin) => origin !== apiBaseUrl)) {
    return refusal("malformed_claims", "The connect link was issued by somebody else than it says.");
  }
  return { ok: true, claims, transport: "exchange", kid: null };
}

/** Posts a request. Returns undefined if no complete answer comes. */
async function post(
  fetcher: Transport,
  url: string,
  body: unknown,
): Promise<{ status: number; value: unknown } | undefined> {
  try {
    const response = await fetcher(url, {
      method: "POST",
      headers: { "Content-Type": "application/json", Accept: "application/json" },
      body: JSON.stringify(body),
      redirect: "error",
      signal: deadlineSignal(ANSWER_MS),
    });
    const bytes = await readBoundedBody(response.body, MAX_ANSWER_BYTES);
    // The status is kept even if the body gives no bytes, so a 409 with nothing readable still
    // tells that the link was used.
    return { status: response.status, value: bytes && parseJsonOrNothing(bytes.toString("utf8")) };
  } catch {
    return undefined;
  }
}
