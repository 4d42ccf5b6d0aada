// Serves the engine mounts of the first generation: decides who may pass, to which workspace, and what a failure looks
// like.

import { ApiError } from "@tidewell/base/errors.ts";
import { nonBlank } from "@tidewell/base/values.ts";
import { requireClient, requireClientScope } from "../../core/auth.ts";
import type { RequestScope } from "../../core/request-scope.ts";
import type { TokenService } from "../../core/tokens.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { resolveWorkspaceForInspection } from "../../platform/model/workspace-lookup.ts";
import { assertOnlyPath, type EngineRequestFacts, readEngineRequest } from "../calls/path.ts";
import { requireDiskRoom } from "../process/database-failure.ts";
import { isEngineExpected, launchFailure } from "../process/expected-engine.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import { proxyOpencodeRequest } from "./forward.ts";
import { assertOpencodeProxyAllowed, validateEngineRequestBody } from "./gate.ts";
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
  /** Throws if the organisation's policy refuses the request. */
  assertPolicy?: (request: Request, facts: EngineRequestFacts) => Promise<void>;
  taskRecovery?: TaskRecoveryForwarder;
  onSessionRemoval?: OnSessionRemoval;
}

export interface WorkspaceMountContext extends EngineMountContext {
  workspaceId: string;
  /** From "/opencode" on, as received. */
  proxyPath: string;
}

/** Sees every request to an engine, and may hold a write back until earlier ones are through. */
export interface TaskRecoveryForwarder {
  /** Whether it has sent the request itself. */
  owns(request: Request): boolean;
  forward(
    workspace: WorkspaceInfo,
    engine: EngineKind,
    facts: EngineRequestFacts,
    request: Request,
    send: () => Promise<Response>,
  ): Promise<Response>;
}

/** "/workspace/<id>/opencode/…" and "/w/<id>/opencode/…". */
export function proxyWorkspaceOpencodeMount(context: WorkspaceMountContext): Promise<Response> {
  const { config, scope, workspaceId, proxyPath } = context;
  return answerMount(scope, "/workspace/:id/opencode/*", async () => {
    const { actor, facts } = await admitEngineRequest(context, proxyPath);
    const workspace = await resolveWorkspaceForInspection(config, workspaceId);
    noteProxied(scope, config, workspace);
    assertEngineStarted(config, workspace);
    return answerForActor(config, actor, facts, await proxyToWorkspace(context, workspace, facts));
  });
}

/** "/opencode/…": the first workspace as it is configured, or the engine alone when there is none. */
export function proxyUnscopedOpencodeMount(context: EngineMountContext): Promise<Response> {
  const { config, scope } = context;
  return answerMount(scope, "/opencode/*", async () => {
    const { request, url } = scope;
    const [workspace] = config.workspaces;
    noteProxied(scope, config, workspace);
    const { actor, facts } = await admitEngineRequest(context, url.pathname);
    // Without a workspace there is no folder to which a viewer could be kept.
    if (!workspace) requireClientScope({ actor }, "collaborator");
    assertEngineStarted(config, workspace);
    const response = await (workspace
      ? proxyToWorkspace(context, workspace, facts)
      : proxyOpencodeRequest({ config, request, facts, url }));
    return answerForActor(config, actor, facts, response);
  });
}

/**
 * Checks authentication, scope, body and policy, in this order, before anything reaches an engine. Returns the caller,
 * and what the request asks for, so that later code needn't read the path again.
 */
export async function admitEngineRequest(context: EngineMountContext, proxyPath: string) {
  const { config, scope, tokens, assertPolicy } = context;
  const { request } = scope;
  scope.authMode = "client";
  const actor = await requireClient(request, config, tokens);
  assertOnlyPath(proxyPath);
  const facts = readEngineRequest(request.method, proxyPath);
  assertOpencodeProxyAllowed(actor, facts, scope.url.searchParams);
  if (!facts.isRead) await validateEngineRequestBody(request);
  if (assertPolicy) await assertPolicy(request, facts);
  return { actor, facts };
}

const START_RETRY_SECONDS = "1";

/** Refuses early while the engine is being launched: any call to it would fail. */
function assertEngineStarted(config: ServerConfig, workspace: WorkspaceInfo | undefined): void {
  if (workspace?.workspaceType === "remote" || !isEngineExpected(config)) return;
  const failure = launchFailure(config);
  if (failure) throw new ApiError(503, "engine_start_failed", failure);
  throw new ApiError(503, "opencode_unconfigured", "The OpenCode engine is starting");
}

/** Returns the answer of `handle`, or turns its failure into an answer. */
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
  { config, scope, taskRecovery, onSessionRemoval }: EngineMountContext,
  workspace: WorkspaceInfo,
  facts: EngineRequestFacts,
): Promise<Response> {
  const { request, url, startedAt: cameAt } = scope;
  const isRemote = workspace.workspaceType === "remote";
  const isOwn = !isRemote && enginePoolForConfig(config) !== null;
  if (facts.turn && isOwn) requireDiskRoom();

  const ownSignal = taskRecovery?.owns(request) ? request.signal : undefined;
  const toEngine = (recoverySignal = ownSignal) =>
    proxyOpencodeRequest({ config, request, facts, url, workspace, recoverySignal, cameAt });
  const proxy = () => (isRemote ? askOtherServer(config, workspace, request, facts, toEngine) : toEngine());
  const send = () => (taskRecovery ? taskRecovery.forward(workspace, "v1", facts, request, proxy) : proxy());
  if (proxiedSessionReadId(facts) === undefined) {
    const response = await sendWithRemoval(onSessionRemoval, { workspace, engine: "v1", facts }, send);
    if (response.status === 500 && isOwn) await refuseIfDiskIsFull(response);
    return response;
  }
  const reader = facts.method === "GET" ? request : undefined;
  return sendWithOwnershipProof(
    assertWorkspaceOwnsProxiedSessionRead(config, workspace, facts, false, reader),
    send,
  );
}

/** Throws if the disk is full. The engine then fails to store something, but doesn't say why. */
async function refuseIfDiskIsFull(response: Response): Promise<void> {
  try {
    requireDiskRoom();
  } catch (error) {
    await response.body?.cancel();
    throw error;
  }
}

function noteProxied(scope: RequestScope, config: ServerConfig, workspace: WorkspaceInfo | undefined): void {
  scope.proxyService = "opencode";
  const isRemote = workspace?.workspaceType === "remote";
  scope.proxyBaseUrl = nonBlank(isRemote ? workspace.baseUrl : config.opencodeBaseUrl);
}
