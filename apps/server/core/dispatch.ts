// The one handler behind the listener: every request gets exactly one answer here.
import { ApiError, formatError } from "@tidewell/base/errors.ts";
import { decodePathSegment, jsonResponse } from "../platform/http/http.ts";
import type { ServerLogger } from "../platform/log/logger.ts";
import { isExpectedRequestCancellation } from "../platform/log/telemetry.ts";
import type { Actor } from "../platform/model/types.ts";
import { requireClient, requireHost, requireHostToken } from "./auth.ts";
import { withCors } from "./cors.ts";
import {
  isBelow,
  type MountPath,
  parseWorkspaceMount,
  parseWorkspaceOpencodeMount,
  parseWorkspaceOpencodeV2Mount,
} from "./mount-paths.ts";
import { knownFailure, printUnhandled, RequestScope } from "./request-scope.ts";
import { matchRoute, type RequestServices, type Route, type RouteMatch } from "./route-table.ts";
import { serveStaticUi } from "./static-ui.ts";
import type { TokenService } from "./tokens.ts";

/** Forwards requests to an engine. These handlers authenticate, answer their own failures and finish their answers. */
export interface EngineMounts {
  /**
   * Gets both "/workspace/<id>/opencode…" and "/w/<id>/opencode…"; `restPath` begins with
   * "/opencode" in either case.
   */
  workspace(scope: RequestScope, mount: MountPath): Promise<Response>;
  workspaceV2(scope: RequestScope, mount: MountPath): Promise<Response>;
  /** Handles "/opencode/…", which stands for the first configured workspace. */
  unscoped(scope: RequestScope): Promise<Response>;
}

/** The organisation's rules about requests. */
export interface PolicyGate {
  /** Whether the request carries the credential for routes of level "policy", which opens no others. */
  authenticatesEvaluation(request: Request): boolean;
  /** Throws if the rules refuse the request. */
  assertRequest(request: Request, path: string): Promise<void>;
}

export interface DispatcherOptions {
  services: RequestServices & { logger: ServerLogger };
  routes: readonly Route[];
  engineMounts: EngineMounts;
  /**
   * Without it, routes of level "policy" ask for a client's credentials and no further rules are
   * checked.
   */
  policy?: PolicyGate;
}

export type Dispatcher = (request: Request) => Promise<Response>;

/**
 * Each request gets its own `RequestScope`, which gathers what the final answer needs. Failures
 * thrown below end in the one `catch` here, so handlers may simply throw.
 */
export function createDispatcher(options: DispatcherOptions): Dispatcher {
  const { config, logger } = options.services;
  return async (request) => {
    const scope = new RequestScope(request, config, logger);
    // Answered before routing and authentication, because browsers send a preflight request
    // without credentials.
    if (request.method === "OPTIONS") return scope.finalize(new Response(null, { status: 204 }));
    try {
      // The `await` matters: without it a rejected promise would leave this function past the
      // `catch`.
      return await dispatch(scope, options);
    } catch (failure) {
      // Known failures and requests that the client gave up are part of normal running, so only
      // the rest is printed. All of them still get an answer.
      const expected = knownFailure(failure) || isExpectedRequestCancellation(failure, request.signal);
      if (!expected) printUnhandled(failure);
      return scope.finalize(scope.failureResponse(failure, scope.url.pathname));
    }
  };
}

async function dispatch(scope: RequestScope, options: DispatcherOptions): Promise<Response> {
  const { engineMounts, routes } = options;
  const { url } = scope;

  // The engine mounts come before the route table, and their handlers authenticate by themselves.
  // Nothing on this way passes through `answerRoute` or its policy check.
  const v1 = parseWorkspaceOpencodeMount(url.pathname);
  if (v1) return engineMounts.workspace(scope, v1);
  const v2 = parseWorkspaceOpencodeV2Mount(url.pathname);
  if (v2) return engineMounts.workspaceV2(scope, v2);

  const mount = parseWorkspaceMount(url.pathname);
  if (mount) {
    // "/opencode2" does not match, since `isBelow` wants a slash or the end behind the root.
    if (isBelow(mount.restPath, "/opencode")) return engineMounts.workspace(scope, mount);
    if (mount.restPath.startsWith("/workspace/")) {
      if (!namesSameWorkspace(mount)) return notFound(scope);
      // The routes know only the inner path, so "/w/a/workspace/a/x" is matched as
      // "/workspace/a/x". "/w/a/workspace/b/x" has already been answered with 404.
      url.pathname = mount.restPath;
    }
  }
  if (isBelow(url.pathname, "/opencode")) return engineMounts.unscoped(scope);

  const match = matchRoute(routes, scope.request.method, url.pathname);
  if (match) return answerRoute(scope, match, options);
  // The user interface is asked last, so a file of it can't hide a route.
  const page = await serveStaticUi(scope.request, scope.config);
  if (!page) return notFound(scope);
  const { response } = page;
  // A private page goes out without the CORS headers, so that pages of other origins can't read
  // it.
  return scope.finalizePage(page.private ? response : withCors(response, scope.request, scope.config));
}

/** Whether "/w/<id>/workspace/<id>/…" names the same workspace twice. A mount leads to its own workspace only. */
function namesSameWorkspace(mount: MountPath): boolean {
  // Both ids have gone through `decodePathSegment`, so they are compared in the same form. An
  // empty one names no other workspace and is let through.
  const nested = decodePathSegment(mount.restPath.slice("/workspace/".length).split("/")[0] ?? "");
  return nested === "" || nested === mount.workspaceId;
}

async function answerRoute(
  scope: RequestScope,
  route: RouteMatch,
  { services: { config, approvals, uiControl, reloadEvents, tokens }, policy }: DispatcherOptions,
): Promise<Response> {
  const { request, url } = scope;
  // Both values are set before authentication, so they are in place when a refusal reaches the
  // `catch` in `createDispatcher`.
  scope.authMode = route.auth;
  scope.closesOnFailure = route.closesOnFailure ?? false;
  // A request with the policy credential has no actor. Any other request to such a route has to
  // authenticate as a client.
  const isEvaluation = route.auth === "policy" && policy?.authenticatesEvaluation(request);
  const actor = isEvaluation ? undefined : await authenticate(scope, route, tokens);
  // The rules are asked after authentication and before the handler, so a refused request has
  // changed nothing through its handler.
  await policy?.assertRequest(request, url.pathname);
  const services = { config, approvals, uiControl, reloadEvents, tokens };
  const { handler, params } = route;
  // Without an actor the key is left out altogether, not passed as undefined.
  return scope.finalize(await handler({ ...services, request, url, params, ...(actor && { actor }) }));
}

async function authenticate(
  scope: RequestScope,
  route: Route,
  tokens: TokenService,
): Promise<Actor | undefined> {
  const { request, config } = scope;
  switch (route.auth) {
    case "none":
      return undefined;
    case "host-token":
      return requireHostToken(request, config);
    case "host":
      return requireHost(request, config, tokens);
    case "client":
    // Reached only when the policy credential is absent, as `answerRoute` skips this function
    // otherwise.
    case "policy":
      return requireClient(request, config, tokens);
  }
}

function notFound(scope: RequestScope): Response {
  // Nothing is thrown here, so the scope has to be told of the error by hand.
  scope.errorMessage = "not_found";
  return scope.finalize(jsonResponse(formatError(new ApiError(404, "not_found", "Not found")), 404));
}
