// The engine mounts of the first generation: who may pass, to which workspace, and what a failure looks like.

import { ApiError } from "@tidewell/base/errors.ts";
import { nonBlank } from "@tidewell/base/values.ts";
import { requireClient, requireClientScope } from "../../core/auth.ts";
import type { RequestScope } from "../../core/request-scope.ts";
import type { TokenService } from "../../core/tokens.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { resolveWorkspaceForInspection } from "../../platform/model/workspace-lookup.ts";
import { assertOnlyPath } from "../calls/path.ts";
import { promptedSession } from "../calls/turn-routes.ts";
import { requireDiskRoom } from "../process/database-failure.ts";
import { isEngineExpected, launchFailure } from "../process/expected-engine.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import { proxyOpencodeRequest } from "./forward.ts";
import { assertOpencodeProxyAllowed, isEngineRead, validateEngineRequestBody } from "./gate.ts";
import { askOtherServer } from "./other-server.ts";
import { assertWorkspaceOwnsProxiedSessionRead, sendWithOwnershipProof } from "./ownership.ts";
import { proxiedSessionReadId } from "./request-kinds.ts";
import { type OnSessionRemoval, sendWithRemoval } from "./session-removal.ts";
import { answerForActor } from "./viewer-answers.ts";

/** What a mount needs besides the path, whatever the engine's generation. */
export interface EngineMountContext {
  config: ServerConfig;
  scope: RequestScope;
  tokens: TokenService;
  /** The organisation's say; throws its refusal. */
  assertPolicy?: (request: Request, proxyPath: string) => Promise<void>;
  taskRecovery?: TaskRecoveryRoad;
  onSessionRemoval?: OnSessionRemoval;
}

export interface WorkspaceMountContext extends EngineMountContext {
  workspaceId: string;
  /** From "/opencode" on, as received. */
  proxyPath: string;
}

/** Sees every request to an engine, and may hold a write back until earlier ones are through. */
export interface TaskRecoveryRoad {
  /** Whether it has sent the request itself. */
  owns(request: Request): boolean;
  forward(
    workspace: WorkspaceInfo,
    engine: EngineKind,
    path: string,
    request: Request,
    send: () => Promise<Response>,
  ): Promise<Response>;
}

/** "/workspace/<id>/opencode/…" and "/w/<id>/opencode/…". */
export function proxyWorkspaceOpencodeMount(context: WorkspaceMountContext): Promise<Response> {
  const { config, scope, workspaceId, proxyPath, taskRecovery } = context;
  return answerMount(scope, "/workspace/:id/opencode/*", async () => {
    const actor = await admitEngineRequest(context, proxyPath);
    const workspace = await resolveWorkspaceForInspection(config, workspaceId);
    noteProxied(scope, workspace);
    assertEngineStarted(config, workspace);
    const { request } = scope;
    const recoverySignal = taskRecovery?.owns(request) ? request.signal : undefined;
    const response = await proxyToWorkspace(context, workspace, proxyPath, recoverySignal);
    return answerForActor(config, actor, proxyPath, response);
  });
}

/** "/opencode/…": the first workspace as it is configured, or the engine alone when there is none. */
export function proxyUnscopedOpencodeMount(context: EngineMountContext): Promise<Response> {
  const { config, scope } = context;
  return answerMount(scope, "/opencode/*", async () => {
    const { request, url } = scope;
    const [workspace] = config.workspaces;
    scope.proxyBaseUrl = nonBlank(workspace?.baseUrl);
    const actor = await admitEngineRequest(context, url.pathname);
    // Nothing would keep a viewer from the conversations of every folder.
    if (!workspace) requireClientScope({ actor }, "collaborator");
    noteProxied(scope, workspace);
    assertEngineStarted(config, workspace);
    const response = await (workspace
      ? proxyToWorkspace(context, workspace, url.pathname)
      : proxyOpencodeRequest({ config, request, url }));
    return answerForActor(config, actor, url.pathname, response);
  });
}

/** Authentication, scope, body and policy, in this order: nothing reaches an engine before. */
export async function admitEngineRequest(context: EngineMountContext, proxyPath: string) {
  const { config, scope, tokens, assertPolicy } = context;
  const { request } = scope;
  scope.authMode = "client";
  const actor = await requireClient(request, config, tokens);
  assertOnlyPath(proxyPath);
  assertOpencodeProxyAllowed(actor, request.method, proxyPath, scope.url.searchParams);
  if (!isEngineRead(request.method)) await validateEngineRequestBody(request);
  if (assertPolicy) await assertPolicy(request, proxyPath);
  return actor;
}

const START_RETRY_SECONDS = "1";

/** Refuses early while the engine is being launched: any call to it would fail. */
function assertEngineStarted(config: ServerConfig, workspace: WorkspaceInfo | undefined): void {
  if (workspace?.workspaceType === "remote" || !isEngineExpected(config)) return;
  const failure = launchFailure(config);
  if (failure) throw new ApiError(503, "engine_start_failed", failure);
  throw new ApiError(503, "opencode_unconfigured", "The OpenCode engine is starting");
}

/** Finishes the answer, or the answer that a failure gets. */
export async function answerMount(
  scope: RequestScope,
  route: string,
  handle: () => Promise<Response>,
): Promise<Response> {
  try {
    return scope.finalizeProxyResponse(await handle());
  } catch (failure) {
    const response = scope.failureResponse(failure, route);
    if (response.status === 503) response.headers.set("retry-after", START_RETRY_SECONDS);
    return scope.finalize(response);
  }
}

async function proxyToWorkspace(
  context: EngineMountContext,
  workspace: WorkspaceInfo,
  proxyPath: string,
  recoverySignal?: AbortSignal,
): Promise<Response> {
  const { config, taskRecovery } = context;
  const { request, url } = context.scope;
  const toEngine = (signal = recoverySignal) =>
    proxyOpencodeRequest({ config, request, url, workspace, proxyPath, recoverySignal: signal });
  const isRemote = workspace.workspaceType === "remote";
  if (enginePoolForConfig(config) && !isRemote && promptedSession(request.method, proxyPath))
    requireDiskRoom();
  const proxy = () => (isRemote ? askOtherServer(config, workspace, request, toEngine) : toEngine());
  const send = () =>
    taskRecovery ? taskRecovery.forward(workspace, "v1", proxyPath, request, proxy) : proxy();
  const { method } = request;
  if (proxiedSessionReadId(method, proxyPath) === undefined)
    return sendWithRemoval(context.onSessionRemoval, { workspace, engine: "v1", method, proxyPath }, send);
  const reader = method === "GET" ? request : undefined;
  return sendWithOwnershipProof(
    assertWorkspaceOwnsProxiedSessionRead(config, workspace, method, proxyPath, false, reader),
    send,
  );
}

function noteProxied(scope: RequestScope, workspace: WorkspaceInfo | undefined): void {
  scope.proxyService = "opencode";
  scope.proxyBaseUrl = nonBlank(workspace?.baseUrl);
}
