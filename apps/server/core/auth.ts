// Finds out who sends a request: the host by a header of its own, clients by a bearer token with a scope.
import { equalSecrets, hashToken } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { bearerToken } from "../platform/http/http.ts";
import { agentToken } from "../platform/model/agent-token.ts";
import type { Actor, ServerConfig, TokenScope } from "../platform/model/types.ts";
import { assertAgentMayCall } from "./agent-access.ts";
import type { TokenService } from "./tokens.ts";

/** Limited, as everybody who sees the workspace reads the label, and the audit log keeps it. */
const MAX_LABEL_LENGTH = 200;

/**
 * Ranks start at 1, so the 0 that `scopeRank` gives an unknown scope is below them all.
 */
const SCOPE_RANKS: Record<TokenScope, number> = { viewer: 1, collaborator: 2, owner: 3 };

/**
 * The agent's token is identified like a client's, but its request must then be among the allowed
 * calls too. So this may throw 403 as well as 401.
 */
export async function requireClient(
  request: Request,
  config: ServerConfig,
  tokens: TokenService,
): Promise<Actor> {
  const actor = await clientActor(request, config, tokens);
  if (!actor) throw new ApiError(401, "unauthorized", "Invalid bearer token");
  if (actor.isAgent) assertAgentMayCall(request);
  return actor;
}

/**
 * Fails in the same way for a missing header, an unconfigured host token and a wrong token, so the
 * answer doesn't tell which it was.
 */
export function requireHostToken(request: Request, config: ServerConfig): Actor {
  const token = request.headers.get("X-TideWell-Host-Token");
  if (!token || !config.hostToken || !equalSecrets(token, config.hostToken)) throw invalidHostToken();
  return { type: "host", tokenHash: hashToken(token), scope: "owner" };
}

/** Accepts the host, or a client whose token has the scope "owner". */
export async function requireHost(
  request: Request,
  config: ServerConfig,
  tokens: TokenService,
): Promise<Actor> {
  try {
    return requireHostToken(request, config);
  } catch {
    // A failure above is not final, as owners need no host token. The agent's token doesn't
    // suffice: `identifyAgent` gives it the scope "collaborator".
    const actor = await clientActor(request, config, tokens);
    if (actor?.scope !== "owner") throw invalidHostToken();
    return actor;
  }
}

/**
 * 401 means that no scope is known, 403 that it ranks too low: a viewer (1) gets 403 where a
 * collaborator (2) is required.
 */
export function requireClientScope(context: { actor?: Actor }, required: TokenScope): void {
  const scope = context.actor?.scope;
  if (!scope) throw new ApiError(401, "unauthorized", "Missing token scope");
  if (!hasClientScope(context, required)) {
    throw new ApiError(403, "forbidden", "Insufficient token scope", { required, scope });
  }
}

export function hasClientScope({ actor }: { actor?: Actor }, required: TokenScope): boolean {
  return actor?.scope !== undefined && scopeRank(actor.scope) >= scopeRank(required);
}

/**
 * `hasOwn` keeps inherited names such as "toString" from yielding a function instead of a rank.
 */
export function scopeRank(scope: TokenScope): number {
  return Object.hasOwn(SCOPE_RANKS, scope) ? SCOPE_RANKS[scope] : 0;
}

async function clientActor(
  request: Request,
  config: ServerConfig,
  tokens: TokenService,
): Promise<Actor | undefined> {
  const token = bearerToken(request);
  if (!token) return undefined;
  // Tokens known to the service go first; the agent's is compared only if `identify` finds
  // nothing.
  const client = (await tokens.identify(token)) ?? identifyAgent(token, config);
  if (!client) return undefined;
  tokens.endWithToken(request, client.tokenHash);
  // The sender chooses this label freely. It has no say in the scope, which comes from the token.
  const clientId = request.headers.get("X-TideWell-Client-Id")?.slice(0, MAX_LABEL_LENGTH);
  return { type: "remote", clientId, ...client };
}

function identifyAgent(token: string, config: ServerConfig) {
  if (!equalSecrets(token, agentToken(config))) return undefined;
  return { tokenHash: hashToken(token), scope: "collaborator", isAgent: true } as const;
}

function invalidHostToken(): ApiError {
  return new ApiError(401, "unauthorized", "Invalid host token");
}
