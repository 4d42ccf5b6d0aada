// The form in which a token answer is stored.
import type { OAuthClientInformationMixed, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";
import type { AuthorizationServer } from "./discovery.ts";

export const USUAL_TOKENS = { token_type: "Bearer" };

/** Adds the issuer, the client and the time of the end. The answer itself only tells a duration. */
export function storableTokens(
  tokens: OAuthTokens,
  { issuer }: AuthorizationServer,
  client: OAuthClientInformationMixed,
) {
  const seconds = tokens.expires_in;
  return {
    tokens: { ...tokens, issuer, client },
    ...(seconds !== undefined && { expiresAt: Date.now() + seconds * 1000 }),
  };
}
