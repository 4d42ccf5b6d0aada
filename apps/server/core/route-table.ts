// The server's own HTTP API as one ordered table; the first route that matches wins.
import { decodePathSegment } from "../platform/http/http.ts";
import type { Actor, Approvals, ReloadEvents, ServerConfig } from "../platform/model/types.ts";
import type { TokenService } from "./tokens.ts";
import type { UiControlMailbox } from "./ui-control.ts";

/**
 * - none: nothing is checked; the handler may check a credential of its own
 * - client: a valid client token of any scope
 * - host: the host token, or a client token of scope owner
 * - host-token: the host token alone
 * - policy: the organisation policy's evaluation credential, or as client
 */
export type AccessLevel = "none" | "client" | "host" | "host-token" | "policy";

/** What every handler gets beside its request. */
export interface RequestServices {
  config: ServerConfig;
  approvals: Approvals;
  uiControl: UiControlMailbox;
  reloadEvents: ReloadEvents;
  tokens: TokenService;
}

export interface RouteContext extends RequestServices {
  request: Request;
  /** The request's address, without "/w/<id>" in front of its path. */
  url: URL;
  params: Record<string, string>;
  actor?: Actor;
}

export type RouteHandler = (context: RouteContext) => Response | Promise<Response>;

export interface Route {
  method: string;
  regex: RegExp;
  keys: string[];
  auth: AccessLevel;
  handler: RouteHandler;
  /** Closes the connection after a refusal. The client may still be sending a body, which nobody would read. */
  closesOnFailure?: boolean;
}

export interface RouteMatch extends Route {
  params: Record<string, string>;
}

/** Adds a route whose path may hold `:name` segments. */
export function addRoute(
  routes: Route[],
  method: string,
  path: string,
  auth: AccessLevel,
  handler: RouteHandler,
  options: Pick<Route, "closesOnFailure"> = {},
): void {
  const keys: string[] = [];
  const pattern = path
    .split(/(:[A-Za-z0-9_]+)/)
    .map((piece, index) => {
      if (index % 2 === 0) return piece.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
      keys.push(piece.slice(1));
      return "([^/]+)";
    })
    .join("");
  routes.push({ method, regex: new RegExp(`^${pattern}$`), keys, auth, handler, ...options });
}

export function matchRoute(routes: readonly Route[], method: string, path: string): RouteMatch | undefined {
  for (const route of routes) {
    if (route.method !== method) continue;
    const match = route.regex.exec(path);
    if (!match) continue;
    const params: Record<string, string> = {};
    route.keys.forEach((key, index) => {
      params[key] = decodePathSegment(match[index + 1] ?? "");
    });
    return { ...route, params };
  }
  return undefined;
}
