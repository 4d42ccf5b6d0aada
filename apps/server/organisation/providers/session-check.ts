// Asks the organisation's control plane whether it accepts a member's session, before the session is used.
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { parseProviderList } from "./answers.ts";
import { requestJson } from "./control-plane.ts";
import type { OrvikSession } from "./session.ts";

/** The control plane's answer. "unanswered" also if another server answers, such as a hotel's sign-in page. */
export type SessionVerdict =
  "accepted" | "refused" | "membership_ended" | "unanswered" | "certificate_untrusted";

const REFUSALS = new Map<string, SessionVerdict>([
  ["orvik_request_failed_401", "refused"],
  ["orvik_request_failed_403", "membership_ended"],
]);

export function isRefusal(verdict: SessionVerdict): boolean {
  return verdict === "refused" || verdict === "membership_ended";
}

export async function checkSession(
  session: OrvikSession,
  signal: AbortSignal,
  fetchImpl?: Transport,
): Promise<SessionVerdict> {
  try {
    const answer = await requestJson({ session, signal, fetchImpl }, "/v1/llm-providers");
    return parseProviderList(answer) ? "accepted" : "unanswered";
  } catch (failure) {
    const refusal = REFUSALS.get(errorMessage(failure));
    return refusal ?? (isAboutCertificate(failure) ? "certificate_untrusted" : "unanswered");
  }
}

/** Whether a certificate is the reason, which may be any of the causes. */
function isAboutCertificate(failure: unknown): boolean {
  if (!(failure instanceof Error)) return false;
  return /CERT|VERIFY/.test(errorCode(failure) ?? "") || isAboutCertificate(failure.cause);
}
