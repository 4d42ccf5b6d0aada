// An engine loads what lies in a folder, programs included, with the first request about that folder. So every request
// to an engine passes this gate, whoever sends it. The first one about a folder waits until the folder was examined.
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { doesOwnRecovery, type EngineHeaders, folderIn } from "./headers.ts";
import { type EngineFolders, loadedWithRules } from "./instance-rules.ts";
import { type EngineRequestFacts, makesSession } from "./path.ts";
import { programsStarted, sendStart, startsProgram } from "./program-starts.ts";
import type { EngineRequest } from "./request.ts";
import { folderOfSession, type SendToEngine } from "./session-folder.ts";

/**
 * Examines a folder, and fails with a `ClosedFolderError` when the engine must not load it. If the engine has loaded it
 * already, only instructions and lists such as ".gitignore" are examined again, as only these are still read. If
 * `isPatient`, it waits while the person is being asked.
 */
export type LookIntoFolder = (folder: string, isLoaded: boolean, isPatient?: boolean) => Promise<void>;

/** Thrown for a closed folder. As engines don't load it, no turn runs and no request waits there. */
export class ClosedFolderError extends ApiError {
  constructor(reason: string, path: string) {
    super(409, "workspace_closed", reason, { path });
  }
}

/** What each server does before its engines load a folder. */
export const folderLook = perConfig<LookIntoFolder>();

export interface GuardedOptions {
  /** The folder that is meant by a request without one. Known of the server's own engines only. */
  startedIn?: string;
  /**
   * A text that only our rules of permission contain. If the engine lists it with its agents, our rules hold. Known of
   * the server's own engines of the first generation only.
   */
  rulesMark?: string;
  /** True for an engine of the second generation, whose routes all lie below "/api". */
  isSecond?: boolean;
}

interface GuardedEngine extends GuardedOptions, EngineFolders {
  /** The loaded folders in which a turn has begun. */
  withTurn: Set<string>;
  /** When folders were examined for a new session. Its first message, which follows at once, needs no second look. */
  examinedAt: Map<string, number>;
  /** The folders of sessions, by the session's id. Only those that were checked. */
  sessions: Map<string, string>;
  /** The examinations under way, by folder. */
  examinations: Map<string, Promise<void>>;
}

/** An answer from these routes proves that the engine has loaded the folder. */
const LOADING = /^\/(?:session|event|agent|command|mcp|permission|question|config|provider)(?:\/|$)/;
/** The engine drops a folder when it is told to, and after a change of its settings or its project. */
const DROPPING = /^\/(?:global|instance|config|project)(?:\/|$)/;

/** The keys are the origins of the engines. */
const engines = new Map<string, GuardedEngine>();

/** Every request to the engine passes the gate from now on, until the returned function is called. */
export function guardEngine(config: ServerConfig, url: string, options: GuardedOptions = {}): () => void {
  const { origin } = new URL(url);
  const engine = {
    ...options,
    config,
    loaded: new Set<string>(),
    withTurn: new Set<string>(),
    examinedAt: new Map<string, number>(),
    sessions: new Map(),
    examinations: new Map(),
    loading: new Map(),
    withoutRules: new Set<string>(),
    drops: 0,
  };
  engines.set(origin, engine);
  return () => {
    // Another engine may have the port by now.
    if (engines.get(origin) === engine) engines.delete(origin);
  };
}

/** Whether an answer about the folder has to wait until the engine has loaded it. */
export function hasToLoad(url: string, folder: string | null): boolean {
  const engine = engines.get(originOf(`${url}/`));
  return engine !== undefined && folder !== null && !engine.loaded.has(folder);
}

/** Looks into the folder ahead of the gate, for requests whose own failure wouldn't tell that the folder is closed. */
export function requireOpenFolder(
  url: string | undefined,
  folder: string,
  facts: EngineRequestFacts,
  headers: Headers,
): Promise<void> | undefined {
  const engine = url ? engines.get(originOf(`${url}/`)) : undefined;
  return engine && examineFor(engine, folder, facts, headers);
}

/** Sends the request once the folder was examined. In a loaded folder, hardly anything but a turn waits for that. */
export function passGate(request: EngineRequest, send: SendToEngine): Promise<Response> {
  const engine = engines.get(originOf(request.url));
  if (!engine) return send(request);
  const { facts } = request;
  const { method, plain, sessionId } = facts;
  const folder = folderOf(request, engine);
  if (method !== "GET" && DROPPING.test(plain)) {
    // Clients name their folder here, too, but the engine drops all of them.
    const dropped = plain.startsWith("/global/") ? undefined : folder;
    return drop(engine, dropped, plain, () => send(request));
  }
  const sendIt = () => (startsProgram(request) ? sendStart(request, folder, send) : send(request));
  if (folder === undefined) return sendIt();
  const pass = () => {
    const looking = examineFor(engine, folder, facts, request.headers);
    const ready = looking?.then(() => loadWithRules(engine, folder, request, send));
    return ready ? sendWhenReady(engine, folder, facts, ready, sendIt) : sendIt();
  };
  if (engine.isSecond || sessionId === undefined || engine.sessions.get(sessionId) === folder) return pass();
  return mayReachSession(engine, folder, sessionId, request, send).then((mayReach) =>
    mayReach ? pass() : Response.json({ name: "NotFoundError" }, { status: 404 }),
  );
}

/**
 * Returns false if the session belongs to another folder, and that is closed. Clients then get the same answer as for a
 * missing session.
 */
async function mayReachSession(
  engine: GuardedEngine,
  folder: string,
  sessionId: string,
  request: EngineRequest,
  send: SendToEngine,
): Promise<boolean> {
  const own = await folderOfSession(sessionId, request, (list) => passGate(list, send)).catch((error) => {
    if (error instanceof ClosedFolderError) throw error;
    return undefined;
  });
  if (own === undefined) return true;
  if (own === folder || (await realFolder(own)) === (await realFolder(folder))) {
    engine.sessions.set(sessionId, folder);
    return true;
  }
  if (isLoadedFor(engine, own, request.facts)) return true;
  return examine(engine, own)
    .then(() => loadWithRules(engine, own, request, send))
    .then(
      () => true,
      (error) => {
        if (error instanceof ClosedFolderError) return false;
        throw error;
      },
    );
}

/** Sends the request, and notes that the engine has loaded the folder with it. */
async function sendWhenReady(
  engine: GuardedEngine,
  folder: string,
  { turn, plain }: EngineRequestFacts,
  ready: Promise<void>,
  send: () => Promise<Response>,
): Promise<Response> {
  await ready;
  const { drops } = engine;
  const response = await send();
  if (turn) engine.examinedAt.delete(folder);
  // While a long answer came, the engine may have dropped the folder.
  if (!response.ok || engine.drops !== drops) return response;
  if (turn) engine.withTurn.add(folder);
  if (engine.isSecond || (!engine.rulesMark && LOADING.test(plain))) engine.loaded.add(folder);
  return response;
}

const WITHOUT_RULES =
  "The engine has loaded this folder without your rules of permission. Try again in a minute, or restart the app.";

/**
 * Has the engine load the folder with our rules of permission. A message fails unless they hold there. Returns
 * undefined if there is nothing to load.
 */
function loadWithRules(
  engine: GuardedEngine,
  folder: string,
  request: EngineRequest,
  send: SendToEngine,
): Promise<void> | undefined {
  const { rulesMark } = engine;
  const isForTurn = request.facts.turn !== undefined || makesSession(request.facts);
  if (!rulesMark || engine.loaded.has(folder) || (!isForTurn && engine.withoutRules.has(folder)))
    return undefined;
  return loadedWithRules(engine, rulesMark, folder, request, send).then((hasRules) => {
    if (!hasRules && isForTurn) throw new ClosedFolderError(WITHOUT_RULES, folder);
  });
}

/**
 * Whether the engine can answer without loading anything more of the folder. The first generation loads skills and
 * tools only when they are needed, at the latest for a turn. For its routes below "/api", it loads the whole folder
 * again.
 */
function isLoadedFor(engine: GuardedEngine, folder: string, facts: EngineRequestFacts): boolean {
  if (engine.isSecond) return engine.loaded.has(folder);
  if (facts.plain.startsWith("/api/")) return false;
  return (mayLoadMore(facts) ? engine.withTurn : engine.loaded).has(folder);
}

/**
 * Whether the engine may need skills and tools for the request. An unknown route counts, too, as it could begin a turn,
 * and so does a new session: if only the turn for which it is made were refused, it would stay empty.
 */
function mayLoadMore(facts: EngineRequestFacts): boolean {
  const { method, plain } = facts;
  if (makesSession(facts) || /^\/(?:command|skill|experimental)(?:\/|$)/.test(plain)) return true;
  return method === "POST" && /^\/session\/[^/]+\/(?!abort$|permissions\/)/.test(plain);
}

/** How long an examination for a new session counts. The session's first message comes within this time. */
const FOLLOWING_MS = 1000;
/** Requests for which a loaded folder was examined ahead of the gate. */
const examined = new WeakSet<EngineRequestFacts>();

/** Examines the folder, as far as the request needs it. Returns undefined if the engine reads nothing there for it. */
function examineFor(
  engine: GuardedEngine,
  folder: string,
  facts: EngineRequestFacts,
  headers: Headers | EngineHeaders,
): Promise<void> | undefined {
  const isLoaded = isLoadedFor(engine, folder, facts);
  // A client that asks for the list of commands is about to send a message.
  const isForMessage = facts.turn || makesSession(facts) || (facts.plain === "/command" && !isLoaded);
  if (!isForMessage) return isLoaded ? undefined : examine(engine, folder);
  if (isLoaded && examined.has(facts)) return undefined;
  examined.add(facts);
  const examinedAt = engine.examinedAt.get(folder) ?? Number.NEGATIVE_INFINITY;
  if (!isLoaded && performance.now() - examinedAt < FOLLOWING_MS) return Promise.resolve();
  // Not shared: other requests must not wait for the person. Nor must an Automation, behind which all others wait.
  const isPatient = !doesOwnRecovery(headers);
  const { drops } = engine;
  return Promise.resolve(folderLook.get(engine.config)?.(folder, isLoaded, isPatient)).then(() => {
    if (!isLoaded && engine.drops === drops) engine.examinedAt.set(folder, performance.now());
  });
}

/** Examines the folder. Requests that come at the same time share one examination. */
function examine(engine: GuardedEngine, folder: string): Promise<void> {
  const known = engine.examinations.get(folder);
  if (known) return known;
  const looking = Promise.resolve(folderLook.get(engine.config)?.(folder, false)).finally(() =>
    engine.examinations.delete(folder),
  );
  engine.examinations.set(folder, looking);
  return looking;
}

/**
 * Sends a request that makes the engine drop the folder. The folder is examined again before the next one, as something
 * else may lie there by then.
 */
async function drop(
  engine: GuardedEngine,
  folder: string | undefined,
  path: string,
  send: () => Promise<Response>,
): Promise<Response> {
  const forget = () => {
    engine.drops += 1;
    for (const folders of [engine.loaded, engine.withTurn, engine.examinedAt, engine.withoutRules])
      if (folder === undefined) folders.clear();
      else folders.delete(folder);
  };
  if (folder !== undefined && !engine.loaded.has(folder)) {
    // To dispose of a folder that it hasn't loaded, the engine would load it first.
    const failure = await examine(engine, folder).then(
      () => undefined,
      (error: unknown) => error,
    );
    if (failure instanceof ClosedFolderError && path === "/instance/dispose") return Response.json(true);
    if (failure) throw failure;
  }
  if (path === "/instance/dispose") await programsStarted(folder);
  forget();
  // Forget once more after the answer: a request that came meanwhile may have been answered from the old state.
  return send().finally(forget);
}

/** Returns the folder that the request is about, or undefined if it is about the whole engine. */
function folderOf({ url, headers, facts }: EngineRequest, { startedIn }: GuardedEngine): string | undefined {
  const named = folderIn(headers, url);
  return named ?? (/^\/(?:global|auth)(?:\/|$)/.test(facts.plain) ? undefined : startedIn);
}

function originOf(url: string): string {
  return url.slice(0, url.indexOf("/", url.indexOf("//") + 2));
}
