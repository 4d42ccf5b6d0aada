// An engine loads what lies in a folder, programs included, as soon as it is asked anything about it. So every request
// to one passes here, whoever sends it: the first about a folder waits until somebody has looked at what lies there.
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import type { EngineRequestFacts } from "./path.ts";
import type { EngineRequest } from "./request.ts";
import { folderOfSession, type SendToEngine } from "./session-folder.ts";

/** Fails with a `ClosedFolderError` when the engine must not load the folder. */
export type LookIntoFolder = (folder: string) => Promise<void>;

/** A closed folder is not loaded, so nothing runs or waits there. */
export class ClosedFolderError extends ApiError {
  constructor(reason: string, path: string) {
    super(409, "workspace_closed", reason, { path });
  }
}

/** What each server does before its engines load a folder. */
export const folderLook = perConfig<LookIntoFolder>();

export interface GuardedOptions {
  /** The folder that is meant by a request without one. */
  startedIn?: string;
  /** Of the second generation, all of whose routes lie below "/api". */
  isSecond?: boolean;
}

interface GuardedEngine extends GuardedOptions {
  config: ServerConfig;
  /** The folders that the engine has loaded. It goes on with what it found there then. */
  loaded: Set<string>;
  /** The loaded folders in which a turn has begun. */
  turned: Set<string>;
  /** By id, the folder to which a session has proved to belong. */
  sessions: Map<string, string>;
  looks: Map<string, Promise<void>>;
  /** Counts the requests by which the engine may have dropped a folder. */
  drops: number;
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
    turned: new Set<string>(),
    sessions: new Map(),
    looks: new Map(),
    drops: 0,
  };
  engines.set(origin, engine);
  return () => {
    // Another engine may have taken its port.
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
): Promise<void> | undefined {
  const engine = url ? engines.get(originOf(`${url}/`)) : undefined;
  if (!engine || isKept(engine, folder, facts)) return undefined;
  return look(engine, folder);
}

/** Costs next to nothing for a folder that the engine has loaded. */
export function passGate(request: EngineRequest, send: SendToEngine): Promise<Response> {
  const engine = engines.get(originOf(request.url));
  if (!engine) return send(request);
  const { facts } = request;
  const { method, plain, sessionId } = facts;
  const folder = folderOf(request, engine);
  const sendIt = () => send(request);
  if (method !== "GET" && DROPPING.test(plain)) return drop(engine, folder, plain, sendIt);
  if (folder === undefined) return sendIt();
  const pass = () => (isKept(engine, folder, facts) ? sendIt() : load(engine, folder, facts, sendIt));
  if (engine.isSecond || sessionId === undefined || engine.sessions.get(sessionId) === folder) return pass();
  return mayReachSession(engine, folder, sessionId, request, send).then((mayReach) =>
    mayReach ? pass() : Response.json({ name: "NotFoundError" }, { status: 404 }),
  );
}

/** A session of another folder is none for whoever asks here, as long as that folder is closed. */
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
  if (isKept(engine, own, request.facts)) return true;
  return look(engine, own).then(
    () => true,
    (error) => {
      if (error instanceof ClosedFolderError) return false;
      throw error;
    },
  );
}

async function load(
  engine: GuardedEngine,
  folder: string,
  { turn, plain }: EngineRequestFacts,
  send: () => Promise<Response>,
): Promise<Response> {
  await look(engine, folder);
  const { drops } = engine;
  const response = await send();
  // While a long answer came, the engine may have dropped the folder.
  if (!response.ok || engine.drops !== drops) return response;
  if (turn) engine.turned.add(folder);
  if (engine.isSecond || LOADING.test(plain)) engine.loaded.add(folder);
  return response;
}

/**
 * The first generation loads skills and tools only when it needs them, with the first turn at the latest, and for its
 * routes below "/api" it loads the folder once more.
 */
function isKept(engine: GuardedEngine, folder: string, facts: EngineRequestFacts): boolean {
  if (engine.isSecond) return engine.loaded.has(folder);
  if (facts.plain.startsWith("/api/")) return false;
  return (mayLoadMore(facts) ? engine.turned : engine.loaded).has(folder);
}

/** Wider than the list of what begins a turn: a route that nobody knows yet must not have a closed folder loaded. */
function mayLoadMore({ method, plain }: EngineRequestFacts): boolean {
  if (/^\/(?:command|skill|experimental)(?:\/|$)/.test(plain)) return true;
  return method === "POST" && /^\/session\/[^/]+\/(?!abort$|permissions\/)/.test(plain);
}

/** All who ask at the same time wait for one look. */
function look(engine: GuardedEngine, folder: string): Promise<void> {
  const known = engine.looks.get(folder);
  if (known) return known;
  const looking = Promise.resolve(folderLook.get(engine.config)?.(folder)).finally(() =>
    engine.looks.delete(folder),
  );
  engine.looks.set(folder, looking);
  return looking;
}

/** After such a request the engine loads the folder anew, and may find something else there. */
async function drop(
  engine: GuardedEngine,
  folder: string | undefined,
  path: string,
  send: () => Promise<Response>,
): Promise<Response> {
  const forget = () => {
    engine.drops += 1;
    for (const folders of [engine.loaded, engine.turned])
      if (folder === undefined) folders.clear();
      else folders.delete(folder);
  };
  if (folder !== undefined && !engine.loaded.has(folder)) {
    // To dispose of a folder that it hasn't loaded, the engine would load it first.
    const failure = await look(engine, folder).then(
      () => undefined,
      (error: unknown) => error,
    );
    if (failure instanceof ClosedFolderError && path === "/instance/dispose") return Response.json(true);
    if (failure) throw failure;
  }
  forget();
  // Once more after the answer: a request that came meanwhile may have been answered from the old state.
  return send().finally(forget);
}

/** Undefined for what is about the whole engine. */
function folderOf(request: EngineRequest, { startedIn }: GuardedEngine): string | undefined {
  const named = request.headers.get("x-opencode-directory");
  if (named !== undefined) return decoded(named);
  const { searchParams } = new URL(request.url);
  const folder = searchParams.get("location[directory]") ?? searchParams.get("directory");
  if (folder !== null) return folder;
  return /^\/(?:global|auth)(?:\/|$)/.test(request.facts.plain) ? undefined : startedIn;
}

/** A folder with other than ASCII letters is sent escaped. */
function decoded(folder: string): string {
  if (!folder.includes("%")) return folder;
  try {
    return decodeURIComponent(folder);
  } catch {
    return folder;
  }
}

function originOf(url: string): string {
  return url.slice(0, url.indexOf("/", url.indexOf("//") + 2));
}
