// Begins a member's consent for one of the gateway's credential sets, and returns the address of the consent page.
import { ApiError } from "@tidewell/base/errors.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import { isCredentialSetId } from "./answers.ts";
import { type OrvikAccess, requestJson } from "./control-plane.ts";
import type { OrvikSession } from "./session.ts";

/** The consent page of the only service that needs a consent of each member. */
const CONSENT_PAGE = { origin: "https://accounts.google.com", pathname: "/o/oauth2/v2/auth" };

export interface ProviderOAuthStart {
  providerId: string;
  /** The organisation to which the member is signed in, according to the caller. */
  orgId: string;
  credentialSetId?: string;
}

export interface ProviderOAuthContext extends Pick<OrvikAccess, "signal" | "fetchImpl"> {
  session: OrvikSession | null;
  /** Whether the session is still in use. Called after the control plane has answered. */
  isCurrent: () => boolean;
}

export async function startProviderOAuth(
  { providerId, orgId, credentialSetId }: ProviderOAuthStart,
  { session, isCurrent, ...access }: ProviderOAuthContext,
): Promise<{ authorizationUrl: string }> {
  if (!/^ipr_[a-z0-9]+$/.test(providerId)) {
    throw new ApiError(400, "invalid_provider", "A gateway provider ID is required");
  }
  if (credentialSetId !== undefined && !isCredentialSetId(credentialSetId)) {
    throw new ApiError(400, "invalid_credential_set", "A credential set ID is required");
  }
  if (!session) throw new ApiError(401, "no_session", "Sign in to TideWell first");
  if (orgId !== session.orgId) {
    throw new ApiError(403, "organization_mismatch", "The active organization changed");
  }
  const query =
    credentialSetId === undefined ? "" : `?credentialSetId=${encodeURIComponent(credentialSetId)}`;
  const path = `/v1/inference-providers/${providerId}/oauth/start${query}`;
  const answer = await requestJson({ ...access, session }, path);
  if (!isCurrent()) throw new ApiError(409, "session_changed", "The active account changed; try again");
  const url = parseUrl(nonBlank(ensurePlainObject(answer).authUrl));
  if (url && isConsentPage(url) && !carries(url, session.token)) return { authorizationUrl: url.href };
  throw new ApiError(502, "invalid_authorization_url", "Orvik returned an invalid authorization URL");
}

/** Checks the address, as the caller opens it in the member's browser. */
function isConsentPage({ origin, pathname, username, password, href }: URL): boolean {
  if (origin !== CONSENT_PAGE.origin || pathname !== CONSENT_PAGE.pathname) return false;
  return !username && !password && !href.includes("#");
}

function carries({ href, searchParams }: URL, token: string): boolean {
  return [href, ...searchParams.values()].some((text) => text.includes(token));
}
