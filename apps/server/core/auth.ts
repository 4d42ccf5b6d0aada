// Who calls: the host by its own header, clients by a bearer token with a scope.
import { ApiError } from "../base/errors.ts";
import type { Actor, ServerConfig, TokenScope } from "../base/types.ts";
import { equalSecrets, hashToken } from "../base/util.ts";
import type { TokenService } from "./tokens.ts";

const SCOPE_RANKS: Record<TokenScope, number> = { viewer: 1, collaborator: 2, owner: 3 };

export async function requireClient(
  request: Request,
  _config: ServerConfig,
  tokens: TokenService,
): Promise<Actor> {
  const token = bearerToken(request);
  const scope = token && (await tokens.scopeForToken(token));
  if (!token || !scope) throw new ApiError(401, "unauthorized", "Invalid bearer token");
  return clientActor(request, token, scope);
}

export function requireHostToken(request: Request, config: ServerConfig): Actor {
  const token = request.headers.get("X-TideWell-Host-Token");
  if (!token || !config.hostToken || !equalSecrets(token, config.hostToken)) throw invalidHostToken();
  return { type: "host", tokenHash: hashToken(token), scope: "owner" };
}

/** The host, or a client whose token has the scope "owner". */
export async function requireHost(
  request: Request,
  config: ServerConfig,
  tokens: TokenService,
): Promise<Actor> {
  try {
    return requireHostToken(request, config);
  } catch {
    const token = bearerToken(request);
    const scope = token && (await tokens.scopeForToken(token));
    if (!token || scope !== "owner") throw invalidHostToken();
    return clientActor(request, token, scope);
  }
}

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

export function scopeRank(scope: TokenScope): number {
  return Object.hasOwn(SCOPE_RANKS, scope) ? SCOPE_RANKS[scope] : 0;
}

function bearerToken(request: Request): string | undefined {
  return /^bearer\s+(.+)$/i.exec(request.headers.get("Authorization") ?? "")?.[1];
}

function clientActor(request: Request, token: string, scope: TokenScope): Actor {
  const clientId = request.headers.get("X-TideWell-Client-Id");
  return { type: "remote", ...(clientId !== null && { clientId }), tokenHash: hashToken(token), scope };
}

function invalidHostToken(): ApiError {
  return new ApiError(401, "unauthorized", "Invalid host token");
}
