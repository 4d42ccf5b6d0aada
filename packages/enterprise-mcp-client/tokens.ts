// The stored form of a token answer.
import type { OAuthClientInformationMixed, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";
import type { AuthorizationServer } from "./discovery.ts";

export const USUAL_TOKENS = { token_type: "Bearer" };

/** With who issued them to whom, and the moment of their end: what the answer tells is a duration. */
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
