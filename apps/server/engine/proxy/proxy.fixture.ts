// For tests: an engine that answers as it is told, and a server with nothing but the engine mounts.

import { mkdir, mkdtemp, realpath, rm } from "node:fs/promises";
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type Server,
  type ServerResponse,
} from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { isBelow, parseWorkspaceMount, parseWorkspaceOpencodeMount } from "../../core/mount-paths.ts";
import { RequestScope } from "../../core/request-scope.ts";
import { TokenService } from "../../core/tokens.ts";
import { serve } from "../../platform/http/listener.ts";
import { testConfig } from "../../platform/model/config.fixture.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import type { ManagedEngineHandle } from "../process/launcher.ts";
import { EnginePool } from "../process/pool/engine-pool.ts";
import { setEnginePoolForConfig } from "../process/pool/for-config.ts";
import {
  type EngineMountContext,
  proxyUnscopedOpencodeMount,
  proxyWorkspaceOpencodeMount,
} from "./mounts.ts";

export { until } from "../../../../tests/support/until.ts";

/**
 * One request as the engine got it. The path is cut off before the query, so tests compare it with
 * "/session" even when a search was sent along.
 */
export interface SeenRequest {
  method: string;
  /** As received. */
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: string;
}

/**
 * What a handler returns is ignored. One that leaves the response alone keeps the request open,
 * which is how a test gets an engine that never answers.
 */
export type EngineHandler = (request: SeenRequest, response: ServerResponse) => unknown;

/**
 * A real HTTP server on a free local port that also serves as the pool's engine handle. Its name
 * doubles as its password and comes back in the default answer, so a test can tell which of two
 * engines replied.
 */
export class FakeEngine implements ManagedEngineHandle {
  readonly username = "engine";
  readonly password: string;
  readonly pid = null;
  readonly execution = { command: "opencode", args: [], env: [] };
  readonly url: string;
  readonly requests: SeenRequest[] = [];
  /** Session ids with their folders; a session is found under any folder, as with a real engine. */
  readonly sessions = new Map<string, Record<string, unknown>>();
  /**
   * Event streams that are open right now. `emit` writes to them, and each one leaves the set when
   * its connection closes.
   */
  readonly streams = new Set<ServerResponse>();
  /** By path; everything else is answered with what was received. */
  readonly on = new Map<string, EngineHandler>();
  readonly #server: Server;

  private constructor(name: string, url: string, server: Server) {
    this.password = name;
    this.url = url;
    this.#server = server;
  }

  static async start(name = "first"): Promise<FakeEngine> {
    // The callback reads `engine` only when a request arrives. That lets the server exist before
    // the engine, whose URL needs the port that listening yields.
    const server = createServer((request, response) => void engine.#answer(request, response));
    // Port 0 makes the system pick a free port, so several engines can run side by side. The
    // address is known only once the server listens.
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const address = server.address();
    const port = typeof address === "object" ? address?.port : undefined;
    const engine = new FakeEngine(name, `http://127.0.0.1:${port}`, server);
    return engine;
  }

  readonly isAlive = () => this.#server.listening;

  /**
   * Waits for a close that is still to come, so it has to be read before the server has closed.
   */
  get exited(): Promise<void> {
    return new Promise((resolve) => this.#server.once("close", resolve));
  }

  readonly close = async () => {
    // Closing the server only stops new connections. Event streams and unanswered requests would
    // stay open without the line after it.
    this.#server.close();
    this.#server.closeAllConnections();
  };

  seen(path: string): SeenRequest[] {
    return this.requests.filter((request) => request.path === path);
  }

  /**
   * The blank line ends an event for the reader. JSON without indentation has no raw line breaks,
   * so the payload fits in the one `data:` line.
   */
  emit(payload: unknown): void {
    for (const stream of this.streams) stream.write(`data: ${JSON.stringify(payload)}\n\n`);
  }

  /**
   * The body is read to its end before the request is recorded, so whatever is in `requests` is
   * complete. A test's own handler comes before the built-in answers and can replace any of them.
   */
  async #answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    // "/session?search=x" becomes the path "/session" and the search "search=x". Without a query,
    // `search` is undefined and gives empty parameters.
    const [path = "", search] = (incoming.url ?? "").split("?");
    const request: SeenRequest = {
      method: incoming.method ?? "",
      path,
      query: new URLSearchParams(search),
      headers: incoming.headers,
      body: await text(incoming),
    };
    this.requests.push(request);
    const handler = this.on.get(path);
    if (handler) return void handler(request, response);
    if (path.endsWith("/event")) {
      // Without the flush, Node would hold the headers back until the first event, and the client
      // would wait for a response in the meantime.
      response.writeHead(200, { "content-type": "text/event-stream" }).flushHeaders();
      this.streams.add(response);
      response.on("close", () => this.streams.delete(response));
      return;
    }
    if (path === "/session/status") return sendJson(response, {});
    // Matches "/session/x" but not "/session/x/command", which gets the default answer at the end.
    const session = /^\/session\/([^/]+)$/.exec(path)?.[1];
    if (session && request.method === "GET") {
      // The map is keyed by plain ids, while the path still has its escapes.
      const known = this.sessions.get(decodeURIComponent(session));
      return sendJson(response, known ?? { message: "unknown" }, known ? 200 : 404);
    }
    sendJson(response, { engine: this.password, path });
  }
}

export function sendJson(response: ServerResponse, data: unknown, status = 200): void {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(data));
}

export type ProxyServer = Awaited<ReturnType<typeof startProxyServer>>;

/** Workspaces "a" and "b" lie in folders of their own. With `pooled` the engine belongs to the server. */
export async function startProxyServer(
  engine: FakeEngine,
  options: { pooled?: boolean; context?: Partial<EngineMountContext> } = {},
) {
  // The system's temporary folder can itself lie behind a link. Tests compare folders by their
  // real paths, so the link is resolved first.
  const folder = await realpath(await mkdtemp(join(tmpdir(), "engine-proxy-")));
  const workspaces = ["a", "b"].map(
    (id): WorkspaceInfo => ({
      id,
      name: id,
      path: join(folder, id),
      preset: "starter",
      workspaceType: "local",
    }),
  );
  for (const { path } of workspaces) await mkdir(path);
  const config = testConfig({
    configPath: join(folder, "server.json"),
    token: "client",
    workspaces,
    authorizedRoots: [folder],
    opencodeBaseUrl: engine.url,
    opencodeUsername: engine.username,
    opencodePassword: engine.password,
  });
  const tokens = new TokenService(config);
  const standbys: FakeEngine[] = [];
  // Unless `pooled` is set, no pool is registered for this config, and the engine is known only by
  // the address and credentials in it.
  const pool = options.pooled ? createPool(config, engine, standbys) : undefined;
  // The options come last, so a test can replace the config or the tokens as well.
  const context = { config, tokens, ...options.context };

  const server = await serve({
    hostname: "127.0.0.1",
    port: 0,
    // Does the routing that the mounts need: a workspace path whose rest is below "/opencode" goes
    // to that workspace's mount, everything else to the unscoped one.
    fetch: (request) => {
      const scope = new RequestScope(request, config, { log: () => {} });
      const { pathname } = scope.url;
      const mount = parseWorkspaceOpencodeMount(pathname) ?? parseWorkspaceMount(pathname);
      if (mount && isBelow(mount.restPath, "/opencode")) {
        const { workspaceId, restPath: proxyPath } = mount;
        return proxyWorkspaceOpencodeMount({ ...context, scope, workspaceId, proxyPath });
      }
      return proxyUnscopedOpencodeMount({ ...context, scope });
    },
  });
  const url = `http://127.0.0.1:${server.port}`;
  return {
    url,
    config,
    tokens,
    pool,
    folder,
    /** Engines that a rollover has started. */
    standbys,
    // Sends the client token unless told otherwise. Headers of the test win over it, but have to
    // be a plain object, as spreading a `Headers` instance yields nothing.
    request: (path: string, init: RequestInit & { token?: string } = {}) =>
      fetch(url + path, {
        ...init,
        headers: { authorization: `Bearer ${init.token ?? "client"}`, ...init.headers },
      }),
    // The server stops first, so that it takes no more requests while the engines behind it go
    // away.
    stop: async () => {
      await server.stop();
      await pool?.disposeAll();
      await engine.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}

/** A pool whose primary is that engine; the engines that it starts go into `standbys`. */
export function createPool(
  config: ServerConfig,
  engine: FakeEngine,
  standbys: FakeEngine[] = [],
): EnginePool {
  const pool = new EnginePool({
    config,
    template: { cwd: "/", runtimeConfigPath: "/nowhere", env: {}, reservedPorts: () => [] },
    hooks: {
      writeRuntimeConfigFile: async () => {},
      engineBusy: async () => true,
      reloadInPlace: async () => {},
      postRefreshSync: async () => {},
      registerTrusted: () => {},
      clearTrusted: () => {},
      // The name "second" shows in this engine's answers and sets it apart from the primary, which
      // is "first" by default.
      spawn: async () => {
        const standby = await FakeEngine.start("second");
        standbys.push(standby);
        return standby;
      },
    },
  });
  pool.adoptPrimary({ handle: engine, fingerprint: "", registryId: null, trustedIdentity: null });
  // Code that holds only the config, such as `sendToEngine`, finds the pool through this entry.
  setEnginePoolForConfig(config, pool);
  return pool;
}
