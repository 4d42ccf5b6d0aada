// Makes a pool for tests. Its engines live in memory, so that every race can be played step by step.
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { testConfig } from "../../../platform/model/config.fixture.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { noteInstance } from "../../calls/instances.ts";
import { readEngineRequest } from "../../calls/path.ts";
import type { EngineSpawnTemplate, ManagedEngineHandle } from "../launcher.ts";
import { removeEngineInstance } from "../registry.ts";
import { EnginePool } from "./engine-pool.ts";
import { computeEngineConfigFingerprint, computeProcessFingerprint } from "./fingerprint.ts";
import type { EnginePoolHooks, RolloverInput } from "./types.ts";

export { until } from "../../../../../tests/support/until.ts";

/**
 * Plays one engine process without starting one. A test sets its public fields to script the
 * answers, and the `fetch` hook of `startPool` passes each request for this engine's address to
 * `answer`.
 */
export class FakeEngine implements ManagedEngineHandle {
  readonly url: string;
  readonly username = "user";
  readonly password = "password";
  readonly pid: number;
  readonly execution = { command: "opencode", args: [], env: [] };
  /**
   * Answers of GET /session/status by directory, or promises of them. Any value but a record counts as a broken answer.
   */
  readonly statuses = new Map<string, unknown>();
  /** The file of settings that the engine refuses, by directory. */
  readonly refusedFiles = new Map<string, string>();
  /** Answers of GET /permission. */
  pending: unknown = [];
  /**
   * Holds method and path without the query, such as "GET /session/status". Calls to a dead engine
   * are noted too, since `answer` records before it checks.
   */
  readonly calls: string[] = [];
  readonly #streams = new Set<ReadableStreamDefaultController<Uint8Array>>();
  /**
   * Changes only the status of the health answer: false gives 503, while the process still counts
   * as alive and serves other paths.
   */
  healthy = true;
  #alive = true;
  /**
   * Must stand above `exited`: fields are initialised in order, and the promise stores its
   * resolver here at once. Declared later, this empty function would replace the resolver, and
   * `exited` would never settle.
   */
  #exit = () => {};
  readonly exited = new Promise<void>((resolve) => {
    this.#exit = resolve;
  });
  /** True for an engine that ignores signals, and whose close fails. */
  stubborn = false;
  closeCalls = 0;

  /**
   * Derives a distinct process id and port from the number: engine 2 gets pid 1000002 and port
   * 20002. The address has no trailing slash, so it equals `URL.origin`, by which the `fetch` hook
   * finds the engine.
   */
  constructor(number: number) {
    this.pid = 1_000_000 + number;
    this.url = `http://127.0.0.1:${20_000 + number}`;
  }

  get alive(): boolean {
    return this.#alive;
  }

  /**
   * Setting false also resolves `exited`, as a crash would, without counting as a close. That
   * can't be undone: setting true again leaves `exited` resolved.
   */
  set alive(alive: boolean) {
    this.#alive = alive;
    if (!alive) this.#exit();
  }

  isAlive = () => this.alive;

  /**
   * A stubborn engine throws before `alive` changes, so `exited` stays pending and `closeEngine`
   * returns the failure. The attempt is counted either way.
   */
  close = async () => {
    this.closeCalls += 1;
    if (this.stubborn) throw new Error("did not exit after SIGKILL");
    this.alive = false;
  };

  /**
   * Replaces the folder's earlier answer. `setBusy("/a", "s1")` stores `{ s1: { type: "busy" } }`;
   * without session ids the record is empty, which means idle.
   */
  setBusy(directory: string, ...sessionIds: string[]): void {
    noteInstance(this.url, directory);
    this.statuses.set(directory, Object.fromEntries(sessionIds.map((id) => [id, { type: "busy" }])));
  }

  /**
   * Sends one server-sent event, ended by the blank line, to the streams open now. Nothing is kept
   * for streams that open later.
   */
  emit(payload: unknown): void {
    const frame = new TextEncoder().encode(`data: ${JSON.stringify(payload)}\n\n`);
    for (const stream of this.#streams) stream.enqueue(frame);
  }

  async answer(
    method: string,
    { pathname, searchParams }: URL,
    signal?: AbortSignal | null,
  ): Promise<Response> {
    this.calls.push(`${method} ${pathname}`);
    // Imitates how Node's fetch rejects when nothing listens on the port: the code sits in
    // `cause`, not on the error itself.
    if (!this.alive) throw Object.assign(new TypeError("fetch failed"), { cause: { code: "ECONNREFUSED" } });
    if (pathname === "/global/event") return this.#openStream(signal);
    if (pathname === "/global/health") return new Response("{}", { status: this.healthy ? 200 : 503 });
    if (pathname === "/session/status") {
      const directory = searchParams.get("directory") ?? "";
      const path = this.refusedFiles.get(directory);
      const data = { path, issues: [{ path: ["refused"] }] };
      if (path) return Response.json({ name: "ConfigInvalidError", data }, { status: 400 });
      // Awaiting lets a test store a promise and hold the answer back until a race has reached the
      // wanted step. A folder without an entry answers `{}`, so it is idle.
      return Response.json((await this.statuses.get(directory)) ?? {});
    }
    if (pathname === "/permission") return Response.json(this.pending);
    return pathname.endsWith("/abort") ? Response.json(true) : new Response(null, { status: 404 });
  }

  #openStream(signal?: AbortSignal | null): Response {
    const body = new ReadableStream<Uint8Array>({
      // Runs while the stream is being constructed, so an event emitted right after the response
      // arrives is not missed.
      start: (controller) => {
        this.#streams.add(controller);
        signal?.addEventListener("abort", () => {
          // Remove the controller before erroring it, as `emit` would throw when enqueuing on an
          // errored stream.
          this.#streams.delete(controller);
          controller.error(signal.reason);
        });
      },
    });
    return new Response(body);
  }
}

/**
 * Builds a pool whose first engine is already the primary, backed by a temporary folder. The
 * caller must end with `stop`, which closes the engines and deletes that folder.
 */
export async function startPool(
  options: {
    workspaces?: string[];
    hooks?: Partial<EnginePoolHooks>;
    template?: Partial<EngineSpawnTemplate>;
  } = {},
) {
  const folder = await mkdtemp(join(tmpdir(), "engine-pool-"));
  const runtimeConfigPath = join(folder, "runtime.json");
  const writeConfig = (text: string) => writeFile(runtimeConfigPath, text);
  // The adopted engine's fingerprint is computed from this text, so writing another text later
  // makes the settings differ from those it started with.
  await writeConfig("first");

  const { workspaces = ["/a", "/b"] } = options;
  const engines: FakeEngine[] = [];
  // Only lists the engine and doesn't tell the pool. Its number is its index, so `engineAt(0)` is
  // the adopted primary and `engineAt(1)` the next one made. Dead engines stay listed, which keeps
  // the indexes stable.
  const newEngine = () => {
    const engine = new FakeEngine(engines.length);
    engines.push(engine);
    // Give each folder an instance, as if people had worked there.
    for (const path of workspaces) noteInstance(engine.url, path);
    return engine;
  };
  const engineAt = (index: number) => {
    const engine = engines[index];
    if (!engine) throw new Error(`There is no engine ${index}`);
    return engine;
  };

  const config = serverConfig(folder, workspaces);
  const template = {
    cwd: folder,
    runtimeConfigPath,
    env: {},
    reservedPorts: () => [],
    ...options.template,
  };
  const reloads: string[] = [];
  const logs: { message: string; attributes?: Record<string, unknown> | undefined }[] = [];
  const hooks: EnginePoolHooks = {
    writeRuntimeConfigFile: async () => {},
    // A missing or dead primary counts as busy. Otherwise one session in the folder's record is
    // enough. A stored promise has no keys, so it counts as idle here, although `answer` awaits
    // it.
    engineBusy: async (_config, { path }) => {
      const primary = engines.find(({ url }) => url === pool.primaryUrl());
      return !primary?.alive || Object.keys(primary.statuses.get(path) ?? {}).length > 0;
    },
    reloadInPlace: async (_config, { path }) => void reloads.push(path),
    postRefreshSync: async () => {},
    registerTrusted: () => {},
    clearTrusted: () => {},
    logger: { log: (_level, message, attributes) => void logs.push({ message, attributes }) },
    spawn: async () => newEngine(),
    fetch: async (input, init) => {
      const url = new URL(String(input));
      const engine = engines.find((candidate) => candidate.url === url.origin);
      if (!engine) throw new TypeError("fetch failed");
      return engine.answer(init?.method ?? "GET", url, init?.signal);
    },
    ...options.hooks,
  };
  const pool = new EnginePool({ config, template, hooks });
  pool.adoptPrimary({
    handle: newEngine(),
    fingerprint: await computeEngineConfigFingerprint(template),
    processFingerprint: await computeProcessFingerprint(template),
    registryId: null,
    trustedIdentity: "first",
  });

  const workspace = (path: string) => {
    const found = config.workspaces.find((candidate) => candidate.path === path);
    if (!found) throw new Error(`There is no workspace ${path}`);
    return found;
  };
  return {
    pool,
    config,
    engines,
    engineAt,
    newEngine,
    reloads,
    logs,
    runtimeConfigPath,
    writeConfig,
    workspace,
    /** Begins a turn as the proxy does. Call `answer` when the engine should have answered. */
    targetOf: (path: string) => {
      const target = pool.routeRequest(readEngineRequest("POST", path))?.target;
      if (!target) throw new Error("There is no primary");
      return target;
    },
    /** Begins a turn as the proxy does; the engine has answered it when the result is called. */
    prompt: (sessionId: string, route = "prompt_async") => {
      const facts = readEngineRequest("POST", `/session/${sessionId}/${route}`);
      const target = pool.routeRequest(facts)?.target;
      if (!target) throw new Error("There is no primary");
      return { role: target.role, answer: pool.beginRequest(target, facts) };
    },
    isDraining: () => pool.snapshot().generations.some(({ role }) => role === "draining"),
    live: () => engines.filter(({ alive }) => alive),
    // Passes a copy of the workspace, so code that compares workspaces by object identity instead
    // of by id or folder would show up. Fields of `input` come last and can replace the defaults.
    reload: (path: string, input: Partial<RolloverInput> = {}) =>
      pool.requestRollover({ reason: "test", workspace: { ...workspace(path) }, ...input }),
    /** Reports three requests in a row that no engine answered. */
    failRequests: () => {
      // Read once, so that all three failures name the same engine even if the primary changes
      // between reports.
      const url = pool.primaryUrl() ?? "";
      for (let n = 0; n < 3; n += 1) {
        pool.reportRequestFailure(url, { code: "ECONNREFUSED" }, workspace("/a"));
      }
    },
    stop: async () => {
      // Lets engines that refused to close end now, as `disposeAll` closes them through the same
      // `close`.
      for (const engine of engines) engine.stubborn = false;
      await pool.disposeAll().catch(() => {});
      // Wait for unfinished changes of the registry. They run one after another, so this one ends last.
      await removeEngineInstance(config, "none");
      await rm(folder, { recursive: true, force: true });
    },
  };
}

/**
 * Waits long enough for everything that needs files but no timers. A test can then check that something didn't happen.
 */
export async function settle(): Promise<void> {
  const end = performance.now() + 25;
  while (performance.now() < end) await turn();
}

/**
 * Yields to the event loop so that finished file operations can run their callbacks. Awaiting a
 * resolved promise instead would keep them from running.
 */
function turn(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}

/**
 * Uses the path as id and name too, so a test can refer to a workspace by one string.
 */
function serverConfig(folder: string, paths: string[]): ServerConfig {
  const workspaces = paths.map(
    (path): WorkspaceInfo => ({ id: path, name: path, path, preset: "", workspaceType: "local" }),
  );
  return testConfig({ configPath: join(folder, "server.json"), workspaces });
}
