// Sends an admitted request to the engine that answers it, and hands the answer back.

import { ApiError } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensureWritable } from "../../platform/http/http.ts";
import { throwIfClientLeft } from "../../platform/http/incoming-request.ts";
import { assertEngineCanName, resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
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
import { type EngineRequestFacts, makesSession } from "../calls/path.ts";
import { discardBody, type EngineRequest, whenRead } from "../calls/request.ts";
import { notePrompt, notePromptSent, turnBegun } from "../calls/starting-turns.ts";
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
import { assertNotManaged, engineRequestBody, storesMessageOnly } from "./gate.ts";
import { sendWithInstanceChange } from "./instance-changes.ts";
import { instanceKeeper } from "./instance-keeper.ts";
import {
  assertAboutOneFolder,
  ownFolderAnswer,
  ownFolderSearch,
  takesFolderFromBody,
  withFolderInBody,
} from "./own-folder.ts";
import { engineAggregateKind, isEngineEventPath, isSessionCommand } from "./request-kinds.ts";
import { sendToEngine } from "./send.ts";
import { acceptSessionCommand } from "./session-command.ts";
import { folderList, listsSessions, ownSessions } from "./session-list.ts";
import { lastTurnEnded, sendWithTurnEnding } from "./turn-ending.ts";

/** A client's request that has been admitted. */
export interface ProxyInput {
  config: ServerConfig;
  request: Request;
  facts: EngineRequestFacts;
  url: URL;
  /** Missing only when the server has no workspace at all. */
  workspace?: WorkspaceInfo;
  /** Ends the engine's call, whatever the method. Set for requests that task recovery sends by itself. */
  recoverySignal?: AbortSignal;
  /** The time at which the request came. It may have waited since, as for a new engine. */
  cameAt?: number;
}

/** Engines change, so one is chosen anew after each wait. */
interface ChosenEngine {
  /** Missing for a workspace on another computer. */
  pool: EnginePool | null;
  /** The engine as the pool knows it. */
  target?: EngineConnection;
  /** Asked when the first engine does not know what the request is about. */
  fallbacks?: EngineConnection[];
  baseUrl?: string;
  authHeader?: string;
  /** Stands before the engine's paths. */
  mount?: string;
}

/** A request as it goes to an engine. */
interface Forward extends ChosenEngine {
  config: ServerConfig;
  workspace: WorkspaceInfo | undefined;
  /** The workspace's folder. */
  directory: string | null;
  /** The workspace's folder if this server must keep the request to it, else null. */
  ownFolder: string | null;
  baseUrl: string;
  facts: EngineRequestFacts;
  /** Path and query for the engine. */
  path: string;
  search: string;
  headers: EngineHeaders;
}

type RequestContent = Pick<EngineRequest, "body" | "signal" | "reader" | "beforeSending">;

/** The prompts that wait for their folder or their session's last turn, by session. */
const waitingPrompts = perConfigState(() => new KeyedChain());

export async function proxyOpencodeRequest(input: ProxyInput): Promise<Response> {
  const { config, workspace, facts, url } = input;
  assertAboutOneFolder(facts);
  // Another server of this kind keeps its clients to their folder itself.
  const ownFolder = workspace && !isHosted(workspace) ? resolveOpencodeDirectory(workspace) : null;
  if (!workspace || ownFolder === null) return forwardRequest(input, null);

  assertEngineCanName(ownFolder);
  const response = await forwardRequest(input, ownFolder);
  if (listsSessions(facts)) return ownSessions(response, { config, workspace, url }, ownFolder);
  return ownFolderAnswer(facts, response, ownFolder);
}

async function forwardRequest(input: ProxyInput, ownFolder: string | null): Promise<Response> {
  const { config, workspace, facts, recoverySignal, request } = input;
  const enter = async () => {
    if (ownFolder !== null)
      await requireOpenFolder(chooseEngine(input).baseUrl, ownFolder, facts, request.headers);
    recoverySignal?.throwIfAborted();
    if (facts.isRead) return;
    ensureWritable(config);
    assertNotManaged(facts);
  };
  if (!facts.turn) await enter();
  const promptedSession = facts.turn && (await prepareTurn(input, facts.turn.sessionId, enter));

  // Don't wait between the last choice and `noteRequest`, as the pool could close the engine meanwhile.
  let engine = chooseEngine(input);
  for (let wait = obstacleToTurn(input, engine); wait; wait = obstacleToTurn(input, engine)) {
    await wait;
    engine = chooseEngine(input);
  }
  const forward = addressRequest(input, engine, ownFolder);
  if (workspace) noteEngineUse(config, workspace, forward.baseUrl);
  return facts.method === "GET" ? sendRead(forward, input) : sendWrite(forward, input, promptedSession);
}

/** Returns the session, or undefined if no turn will begin: some prompts only have their message stored. */
async function prepareTurn(
  input: ProxyInput,
  sessionId: string,
  enter: () => Promise<void>,
): Promise<string | undefined> {
  const { config, request, workspace, cameAt } = input;
  // One after another, as they came: several may wait for the same engine, and the first of them may be stopped.
  const isTurn = await waitingPrompts(config).run(sessionId, async () => {
    await enter();
    const beginsTurn = !(await storesMessageOnly(request));
    await lastTurnEnded(config, sessionId);
    if (beginsTurn) notePrompt(config, sessionId, cameAt);
    return beginsTurn;
  });
  if (workspace?.workspaceType !== "remote") await enginePoolForConfig(config)?.prepareTurn(sessionId);
  return isTurn ? sessionId : undefined;
}

function chooseEngine({ config, workspace, facts }: ProxyInput): ChosenEngine {
  const pool = workspace?.workspaceType === "remote" ? null : enginePoolForConfig(config);
  const route = pool?.routeRequest(facts);
  if (route) return { pool, ...route, baseUrl: route.target.baseUrl };
  return { pool, ...(workspace && resolveWorkspaceOpencodeConnection(config, workspace)) };
}

/** A new turn waits until an instance that is being disposed of has gone, and until a new instance has its tools. */
function obstacleToTurn(
  { config, workspace, facts }: ProxyInput,
  { target }: ChosenEngine,
): Promise<unknown> | undefined {
  if (!facts.turn || !workspace || workspace.workspaceType === "remote") return undefined;
  const disposal = instanceDisposal(config, resolveOpencodeDirectory(workspace));
  if (disposal) return disposal;
  // A session that still runs on an old engine has its tools there.
  return target?.role === "draining" ? undefined : instanceKeeper(config)?.arrivingTools(config, workspace);
}

function addressRequest(input: ProxyInput, engine: ChosenEngine, ownFolder: string | null): Forward {
  const { config, request, url, workspace, facts } = input;
  const { pool, target, fallbacks, mount } = engine;
  const baseUrl = engine.baseUrl?.trim();
  if (!baseUrl) {
    throw new ApiError(400, "opencode_unconfigured", "OpenCode base URL is missing for this workspace");
  }
  const directory = workspace ? resolveOpencodeDirectory(workspace) : null;
  noteInstance(baseUrl, directory);
  const ownSearch = ownFolder === null ? url.search : ownFolderSearch(facts, url.search, ownFolder);
  const received = engineRequestHeaders(request.headers);
  const { headers, search } = scopeWorkspaceOpencodeRequest(received, ownSearch, directory);
  const isOwnList = workspace && ownFolder !== null && listsSessions(facts);
  const place = isOwnList ? folderList(config, workspace, search) : { path: facts.path, search };
  const login = target ? engineAddress(target).authHeader : engine.authHeader;
  if (login) headers.set("authorization", login);
  return {
    config,
    workspace,
    directory,
    ownFolder,
    pool,
    target,
    fallbacks,
    baseUrl,
    mount,
    facts,
    path: place.path,
    search: place.search,
    headers,
  };
}

/** A GET request ends with its client. */
async function sendRead(forward: Forward, { request, recoverySignal }: ProxyInput): Promise<Response> {
  const { pool, facts } = forward;
  if (pool) {
    if (isEngineEventPath(facts)) return openEventStream(forward, pool, request.signal);
    const kind = engineAggregateKind(facts);
    if (kind) return proxyEngineAggregateRead(toAllEngines(forward, pool), kind);
  }
  const onAnswered = noteRequest(forward);
  try {
    const response = await relay(forward, { signal: recoverySignal, reader: request });
    whenRead(response, onAnswered);
    return response;
  } catch (error) {
    onAnswered();
    throw error;
  }
}

/** Any other request is carried out once it has begun, whether its client stays or not. */
async function sendWrite(
  forward: Forward,
  { request, recoverySignal, cameAt }: ProxyInput,
  promptedSession: string | undefined,
): Promise<Response> {
  const { config, workspace, directory, ownFolder, target, facts } = forward;
  const onAnswered = noteRequest(forward);
  const onTurnOver = promptedSession === undefined ? undefined : notePromptSent(config, promptedSession);
  const onOver = () => {
    onAnswered();
    onTurnOver?.();
  };
  try {
    const received = await engineRequestBody(request);
    const body =
      ownFolder !== null && takesFolderFromBody(facts) ? withFolderInBody(received, ownFolder) : received;
    // Don't send a message whose client has left. The client offers it to the person again, so it would run twice, and
    // a session that was made for it would stay empty.
    const isAwaited = facts.turn !== undefined || makesSession(facts);
    const beforeSending = isAwaited ? () => throwIfClientLeft(request) : undefined;
    // The server of a workspace on another computer gives the acknowledgement itself.
    if (isSessionCommand(facts) && !(workspace && isHosted(workspace))) {
      const url = engineUrl(forward);
      return acceptSessionCommand({ ...forward, target, url, body, beforeSending, onAnswered: onOver });
    }
    const content = { body, signal: recoverySignal, beforeSending };
    const send = () => sendWithInstanceChange(forward, () => relay(forward, content));
    const response = await sendWithTurnEnding(forward, send, { signal: recoverySignal, cameAt });
    // The engine has accepted the prompt. For the pool the request goes on until the turn has begun.
    if (promptedSession !== undefined && response.status === 204 && target && workspace) {
      void turnBegun(config, promptedSession, directory).then(onAnswered);
    } else whenRead(response, onOver);
    return response;
  } catch (error) {
    onOver();
    throw error;
  }
}

/** Tells the pool of a request. Returns a function to call once the engine has answered. */
function noteRequest({ pool, target, facts }: Forward): () => void {
  return (target && pool?.beginRequest(target, facts)) ?? (() => {});
}

/** Leaves out an old engine that has never worked in the folder: it would have to load the folder first. */
function toAllEngines(
  { config, workspace, directory, facts, search, headers }: Forward,
  pool: EnginePool,
): FanOutInput {
  const connections = pool
    .connections()
    .filter(({ role, baseUrl }) => role === "primary" || hasInstance(baseUrl, directory));
  return { config, workspace, pool, connections, facts, search, headers };
}

/** Keeps the workspace's instance in the engine for as long as the client listens. */
function openEventStream(forward: Forward, pool: EnginePool, clientSignal: AbortSignal): Promise<Response> {
  const { config, workspace, directory } = forward;
  const hold = (engineBaseUrl: string) =>
    (workspace &&
      directory &&
      engineInstanceReaperForConfig(config)?.holdStream({
        directory,
        workspaceId: workspace.id,
        engineBaseUrl,
      })) ||
    (() => {});
  return proxyEngineEventStreams({ ...toAllEngines(forward, pool), clientSignal, hold });
}

async function relay(forward: Forward, content: RequestContent): Promise<Response> {
  const { facts, headers, fallbacks = [], path, search } = forward;
  // Node 20 takes microseconds for each member that is added behind a spread, a tenth of a small read here.
  const request = { url: engineUrl(forward), facts, headers, ...content };
  let response = await sendToEngine(forward, request);
  for (const fallback of fallbacks) {
    if (response.status !== 404) break;
    discardBody(response);
    response = await sendToEngine(
      { ...forward, baseUrl: fallback.baseUrl },
      {
        ...request,
        url: buildOpencodeProxyUrl(fallback.baseUrl, path, search),
        headers: headersForEngineConnection(headers, fallback),
      },
    );
  }
  return response;
}

function engineUrl({ baseUrl, path, search, mount }: Forward): string {
  return buildOpencodeProxyUrl(baseUrl, path, search, mount);
}
