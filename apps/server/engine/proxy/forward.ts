// From an accepted request to the engine that answers it, and back.

import { ApiError } from "@tidewell/base/errors.ts";
import { ensureWritable } from "../../platform/http/http.ts";
import { throwIfClientLeft } from "../../platform/http/incoming-request.ts";
import { assertEngineCanName, resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { engineAddress } from "../calls/call.ts";
import { requireOpenFolder } from "../calls/folder-gate.ts";
import {
  type EngineHeaders,
  engineRequestHeaders,
  headersForEngineConnection,
  scopeWorkspaceOpencodeRequest,
} from "../calls/headers.ts";
import { hasInstance, noteInstance } from "../calls/instances.ts";
import { discardBody, type EngineRequest, whenRead } from "../calls/request.ts";
import { notePrompt, notePromptSent, turnBegun } from "../calls/starting-turns.ts";
import { promptedSession } from "../calls/turn-routes.ts";
import { buildOpencodeProxyUrl } from "../calls/url.ts";
import { instanceDisposal } from "../process/instance-disposal.ts";
import { engineInstanceReaperForConfig } from "../process/instance-reaper.ts";
import type { EnginePool } from "../process/pool/engine-pool.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import { type FanOutInput, proxyEngineAggregateRead } from "./aggregate.ts";
import { isHosted, resolveWorkspaceOpencodeConnection } from "./connection.ts";
import { noteEngineUse } from "./engine-use.ts";
import { proxyEngineEventStreams } from "./event-streams.ts";
import { assertNotManaged, engineRequestBody, isEngineRead, storesMessageOnly } from "./gate.ts";
import { sendChanging } from "./instance-changes.ts";
import { instanceKeeper } from "./instance-keeper.ts";
import { listsSessions, withMovedSessions } from "./moved-sessions.ts";
import {
  assertAboutOneFolder,
  ownFolderAnswer,
  ownFolderSearch,
  placedSession,
  placesSession,
} from "./own-folder.ts";
import { engineAggregateKind, isEngineEventPath, isSessionCommandProxyRequest } from "./request-kinds.ts";
import { sendToEngine } from "./send.ts";
import { acceptSessionCommand } from "./session-command.ts";
import { lastTurnEnded, sendEndingTurns } from "./turn-ending.ts";

export interface ProxyInput {
  config: ServerConfig;
  request: Request;
  url: URL;
  /** Missing only when the server has no workspace at all. */
  workspace?: WorkspaceInfo;
  /** Begins with "/opencode"; by default the path of the URL. */
  proxyPath?: string;
  /** Ends the engine's call whatever the method is. */
  recoverySignal?: AbortSignal;
}

/** A request as it goes to an engine. */
interface Forward {
  config: ServerConfig;
  workspace: WorkspaceInfo | undefined;
  pool: EnginePool | null;
  baseUrl: string;
  /** The engine of the pool that was chosen. */
  target: EngineConnection | undefined;
  /** Stands before the engine's paths. */
  mount: string | undefined;
  /** Asked when the first engine does not know what the request is about. */
  fallback: EngineConnection | null;
  method: string;
  proxyPath: string;
  search: string;
  headers: EngineHeaders;
}

type RequestContent = Pick<EngineRequest, "body" | "signal" | "reader" | "beforeSending">;

export async function proxyOpencodeRequest(input: ProxyInput): Promise<Response> {
  const { request, url, proxyPath = url.pathname } = input;
  assertAboutOneFolder(proxyPath);
  const directory = guardedDirectory(input);
  if (directory === null) return forwardRequest(input);
  assertEngineCanName(directory);
  await requireOpenFolder(servingUrl(input), directory, request.method, proxyPath);
  const response = await forwardRequest(input);
  if (input.workspace?.namedPath !== undefined && listsSessions(request.method, proxyPath)) {
    return withMovedSessions(response, { config: input.config, workspace: input.workspace, url });
  }
  return ownFolderAnswer(proxyPath, response, directory);
}

/** The folder to which this server keeps a request. Another server of this kind does that for its own. */
function guardedDirectory({ workspace }: ProxyInput): string | null {
  return workspace && !isHosted(workspace) ? resolveOpencodeDirectory(workspace) : null;
}

/** Of the engine that will answer: what still runs on one that is being replaced can be stopped there. */
function servingUrl({ config, workspace, request, url, proxyPath = url.pathname }: ProxyInput) {
  const route =
    workspace?.workspaceType !== "remote" &&
    enginePoolForConfig(config)?.routeRequest(request.method.toUpperCase(), proxyPath);
  if (route) return route.target.baseUrl;
  return workspace && resolveWorkspaceOpencodeConnection(config, workspace).baseUrl;
}

async function forwardRequest(input: ProxyInput): Promise<Response> {
  const { request, recoverySignal } = input;
  recoverySignal?.throwIfAborted();
  if (!isEngineRead(request.method)) {
    ensureWritable(input.config);
    assertNotManaged(input.proxyPath ?? input.url.pathname);
    await turnMayBegin(input);
    // From the last look to the entry of the request in the pool's account nothing is waited for.
    for (let wait = obstacleToTurn(input); wait; wait = obstacleToTurn(input)) await wait;
  }

  const forward = address(input);
  const { config, workspace, pool, baseUrl, method, proxyPath } = forward;
  if (workspace) noteEngineUse(config, workspace, baseUrl);
  if (pool && method === "GET") {
    if (isEngineEventPath(proxyPath)) return openEventStream(forward, pool, request.signal);
    const kind = engineAggregateKind(proxyPath);
    if (kind) return proxyEngineAggregateRead(toAllEngines(forward, pool), kind);
  }

  const onAnswered = (forward.target && pool?.beginRequest(forward.target, method, proxyPath)) ?? (() => {});
  if (method === "GET") return relayRead(forward, { signal: recoverySignal, reader: request }, onAnswered);
  let onOver = onAnswered;
  try {
    const body = isEngineRead(method) ? undefined : await bodyFor(input, forward);
    const prompted = await sessionOfTurn(input);
    if (prompted !== undefined) {
      const noteOver = notePromptSent(config, prompted);
      onOver = () => {
        onAnswered();
        noteOver();
      };
    }
    // A client that has given up its message offers it to the person again: carried out too, it would run twice.
    const beforeSending = beginsTurn(input) ? () => throwIfClientLeft(request) : undefined;
    // Another server acknowledges by itself, and is the one to know.
    if (isSessionCommandProxyRequest(method, proxyPath) && !(workspace && isHosted(workspace))) {
      const url = engineUrl(forward);
      return acceptSessionCommand({ ...forward, url, body, beforeSending, onAnswered: onOver });
    }
    const content = { body, signal: recoverySignal, beforeSending };
    const send = () => sendChanging(forward, () => relay(forward, content));
    const response = await sendEndingTurns(forward, send, recoverySignal);
    // To the pool a prompt that was only accepted is under way until its turn shows.
    if (prompted !== undefined && response.status === 204 && forward.target && workspace) {
      void turnBegun(config, prompted, resolveOpencodeDirectory(workspace)).then(onAnswered);
    } else whenRead(response, onOver);
    return response;
  } catch (error) {
    onOver();
    throw error;
  }
}

/** Ends with its client, unlike a write, which is carried out once it has begun. */
async function relayRead(forward: Forward, content: RequestContent, onOver: () => void): Promise<Response> {
  try {
    const response = await relay(forward, content);
    whenRead(response, onOver);
    return response;
  } catch (error) {
    onOver();
    throw error;
  }
}

async function bodyFor(input: ProxyInput, { method, proxyPath }: Forward): Promise<Uint8Array | undefined> {
  const body = await engineRequestBody(input.request);
  const directory = placesSession(method, proxyPath) ? guardedDirectory(input) : null;
  return directory === null ? body : placedSession(body, directory);
}

function beginsTurn({ request, url, proxyPath = url.pathname }: ProxyInput): boolean {
  return promptedSession(request.method.toUpperCase(), proxyPath) !== undefined;
}

/** The session in which a request begins a turn, if it does. */
async function sessionOfTurn({
  request,
  url,
  proxyPath = url.pathname,
}: ProxyInput): Promise<string | undefined> {
  const sessionId = promptedSession(request.method.toUpperCase(), proxyPath);
  return sessionId !== undefined && !(await storesMessageOnly(request)) ? sessionId : undefined;
}

async function turnMayBegin(input: ProxyInput): Promise<void> {
  const { config, request, url, workspace, proxyPath = url.pathname } = input;
  const method = request.method.toUpperCase();
  const sessionId = promptedSession(method, proxyPath);
  if (sessionId === undefined) return;
  const isTurn = !(await storesMessageOnly(request));
  await lastTurnEnded(config, sessionId);
  if (isTurn) notePrompt(config, sessionId);
  if (workspace?.workspaceType === "remote") return;
  await enginePoolForConfig(config)?.prepareTurn(method, proxyPath);
}

/** An instance that is being disposed of would take a new turn with it; a new one lacks its tools for a moment. */
function obstacleToTurn(input: ProxyInput): Promise<unknown> | undefined {
  const { config, workspace, request, url, proxyPath = url.pathname } = input;
  if (!workspace || workspace.workspaceType === "remote" || !beginsTurn(input)) return undefined;
  const disposal = instanceDisposal(config, resolveOpencodeDirectory(workspace));
  if (disposal) return disposal;
  // A turn that goes on in an engine which is leaving has its tools.
  const route = enginePoolForConfig(config)?.routeRequest(request.method.toUpperCase(), proxyPath);
  return route?.target.role === "draining"
    ? undefined
    : instanceKeeper(config)?.arrivingTools(config, workspace);
}

/** Only reads end with their client: a write that has begun is carried out. */
export function engineSignal({ request, recoverySignal }: ProxyInput): AbortSignal | undefined {
  if (request.method !== "GET") return recoverySignal;
  return recoverySignal ? AbortSignal.any([request.signal, recoverySignal]) : request.signal;
}

function address(input: ProxyInput): Forward {
  const { config, request, url, workspace, proxyPath = url.pathname } = input;
  const method = request.method.toUpperCase();
  const pool = workspace?.workspaceType === "remote" ? null : enginePoolForConfig(config);
  const route = pool?.routeRequest(method, proxyPath);
  const own = workspace && !route ? resolveWorkspaceOpencodeConnection(config, workspace) : undefined;
  const baseUrl = route?.target.baseUrl ?? own?.baseUrl?.trim();
  if (!baseUrl) {
    throw new ApiError(400, "opencode_unconfigured", "OpenCode base URL is missing for this workspace");
  }
  const directory = workspace ? resolveOpencodeDirectory(workspace) : null;
  noteInstance(baseUrl, directory);
  const guarded = guardedDirectory(input);
  const search = guarded === null ? url.search : ownFolderSearch(proxyPath, url.search, guarded);
  const scoped = scopeWorkspaceOpencodeRequest(engineRequestHeaders(request.headers), search, directory);
  const login = route ? engineAddress(route.target).authHeader : own?.authHeader;
  if (login) scoped.headers.set("authorization", login);
  return {
    config,
    workspace,
    pool,
    baseUrl,
    target: route?.target,
    mount: own?.mount,
    fallback: route?.fallback ?? null,
    method,
    proxyPath,
    search: scoped.search,
    headers: scoped.headers,
  };
}

/** An old engine that has never worked in the folder has nothing to tell about it. */
function toAllEngines(
  { config, workspace, proxyPath, search, headers }: Forward,
  pool: EnginePool,
): FanOutInput {
  const directory = workspace ? resolveOpencodeDirectory(workspace) : null;
  const connections = pool
    .connections()
    .filter(({ role, baseUrl }) => role === "primary" || hasInstance(baseUrl, directory));
  return { config, workspace, pool, connections, proxyPath, search, headers };
}

/** For as long as somebody listens to its events, the workspace's part of the engine is not idle. */
function openEventStream(forward: Forward, pool: EnginePool, clientSignal: AbortSignal): Promise<Response> {
  const { config, workspace } = forward;
  const directory = workspace && workspace.workspaceType !== "remote" && resolveOpencodeDirectory(workspace);
  const hold = (engineBaseUrl: string) =>
    (directory &&
      engineInstanceReaperForConfig(config)?.holdStream({
        directory,
        workspaceId: workspace.id,
        engineBaseUrl,
      })) ||
    (() => {});
  return proxyEngineEventStreams({ ...toAllEngines(forward, pool), clientSignal, hold });
}

async function relay(forward: Forward, content: RequestContent): Promise<Response> {
  const { method, headers, fallback, proxyPath, search } = forward;
  // Node 20 takes microseconds for each member that is added behind a spread, a tenth of a small read here.
  const request = { url: engineUrl(forward), method, headers, ...content };
  const response = await sendToEngine(forward, request);
  if (response.status !== 404 || !fallback) return response;

  discardBody(response);
  return sendToEngine(
    { ...forward, baseUrl: fallback.baseUrl },
    {
      ...request,
      url: buildOpencodeProxyUrl(fallback.baseUrl, proxyPath, search),
      headers: headersForEngineConnection(headers, fallback),
    },
  );
}

function engineUrl({ baseUrl, proxyPath, search, mount }: Forward): string {
  return buildOpencodeProxyUrl(baseUrl, proxyPath, search, mount);
}
