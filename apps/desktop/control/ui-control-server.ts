// Lets programs of this computer drive the app's user interface: a listener on loopback, whose address and token lie in
// a file that only the user can read. No request shows or focuses the window.
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { rm } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { equalSecrets } from "@tidewell/base/digests.ts";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { type AppWindow, callOf } from "../shell/index.ts";
import { uiControlDiscoveryPath } from "./ui-control-client.ts";

/** A request of an agent to the built-in browser. The signal fires when nobody waits for the answer any more. */
type BrowserRequest = (request: unknown, options: { signal: AbortSignal }) => Promise<unknown>;

export interface UiControlOptions {
  app: { readonly userData: string };
  appName: string;
  appIdentifier: string;
  /** Returns the main window, or opens a new one when there is none. */
  getWindow(): Promise<{ page: Pick<AppWindow["page"], "run"> }>;
  browserTask?: BrowserRequest;
  listWebMcpTools?: BrowserRequest;
  executeWebMcpTool?: BrowserRequest;
}

export interface UiControlServer {
  start(): Promise<void>;
  stop(): Promise<void>;
}

export function createUiControlServer(options: UiControlOptions): UiControlServer {
  return new LoopbackControl(options);
}

/**
 * Goes into both the discovery file and the answer of /health.
 */
const VERSION = 2;
/**
 * Compared with the length of the decoded text in UTF-16 units, not with bytes: "é" arrives as two
 * bytes and counts as one.
 */
const MAX_BODY_LENGTH = 128_000;
const BROWSER_NOT_READY = { ok: false, error: "The built-in browser is not ready." };
/**
 * Made into text once, so the answer to a failure needs no further serialising, and the cause
 * never reaches the caller.
 */
const FAILED = JSON.stringify({ ok: false, error: "Velmora UI control request failed." });

type Answer = { status: number; body: unknown };
/**
 * A route returns its answer and leaves the writing to #serve. It gets the response only to notice
 * a connection that closes early.
 */
type Route = (request: IncomingMessage, response: ServerResponse) => Promise<Answer>;

class LoopbackControl implements UiControlServer {
  readonly #options: UiControlOptions;
  /**
   * 64 hexadecimal characters, made once per instance: a stop followed by a new start keeps the
   * same token, though the port may change.
   */
  readonly #token = randomBytes(32).toString("hex");
  readonly #routes: ReadonlyMap<string, Route>;
  #listener: Server | undefined;
  /**
   * Kept so that stop can wait for it. A failed start still rejects for the caller of start, while
   * stop ignores the rejection.
   */
  #starting: Promise<void> | undefined;

  constructor(options: UiControlOptions) {
    this.#options = options;
    this.#routes = routesOf(options);
  }

  async start(): Promise<void> {
    if (this.#listener) return;
    // Nobody awaits this promise: #serve itself turns a failed route into an answer with status
    // 500.
    this.#listener = createServer((request, response) => void this.#serve(request, response));
    this.#starting = this.#open(this.#listener);
    await this.#starting;
  }

  async stop(): Promise<void> {
    // Wait for a start in progress: its listener could otherwise stay behind.
    await this.#starting?.catch(() => {});
    // Read only after the wait, because a start that failed has cleared the field and closed its
    // listener already.
    const listener = this.#listener;
    if (!listener) return;
    this.#listener = undefined;
    // The file goes before the listener, so that no program finds an address where nothing answers
    // any more. A failed removal is swallowed, or the listener would stay open.
    await rm(uiControlDiscoveryPath(this.#options.app.userData), { force: true }).catch(() => {});
    await close(listener);
  }

  async #open(listener: Server): Promise<void> {
    try {
      // Port 0 lets the system choose a free one. If listening fails, the "error" event makes once
      // reject, which leads to the catch below.
      listener.listen(0, "127.0.0.1");
      await once(listener, "listening");
      const address = listener.address();
      // Node gives null when the server isn't listening and a string for a pipe; only the object
      // form has a port.
      if (address === null || typeof address === "string") {
        throw new Error("Could not start Velmora UI control bridge.");
      }
      const { app, appName, appIdentifier } = this.#options;
      const discovery = {
        version: VERSION,
        app: appName,
        identifier: appIdentifier,
        platform: process.platform,
        baseUrl: `http://127.0.0.1:${address.port}`,
        token: this.#token,
      };
      const path = uiControlDiscoveryPath(app.userData);
      const text = jsonFileText(discovery);
      // Written only once the listener is bound, as the text needs the real port. It also holds
      // the token, hence the mode that leaves reading and writing to the owner.
      await writeFileAtomic(path, text, { mode: 0o600, replaceLink: true });
      // The engine and all that it starts find the listener by this variable.
      process.env.TIDEWELL_UI_CONTROL_DISCOVERY = path;
    } catch (error) {
      // Clearing the field lets a later start try again. A failure to write the file ends here
      // too, with a listener that is already open and must be closed.
      this.#listener = undefined;
      await close(listener);
      throw error;
    }
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The body becomes text inside the chain, so one that JSON can't hold, such as a cyclic
    // object, also ends as a 500. An undefined body is sent as null.
    const { status, text } = await this.#answer(request, response)
      .then(({ status, body }) => ({ status, text: JSON.stringify(body ?? null) }))
      .catch((error) => {
        // Not logged: a failure of the browser may hold what a website said.
        const isPrivate = /^\/(browser|webmcp)(\/|$)/.test(request.url ?? "");
        console.error("[ui-control] request failed", ...(isPrivate ? [] : [error]));
        return { status: 500, text: FAILED };
      });
    response.writeHead(status, {
      "Content-Type": "application/json; charset=utf-8",
      "Cache-Control": "no-store",
    });
    response.end(text);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<Answer> {
    // The key is method and path without the query: "POST /query?x=1" becomes "POST /query". A
    // known path with another method is therefore a 404.
    const route = `${request.method} ${request.url?.replace(/\?.*/s, "")}`;
    // Stands before the token check, so a program can ask without the token whether the app is
    // there.
    if (route === "GET /health") return ok({ ok: true, app: this.#options.appName, version: VERSION });
    // Checked before the route is looked up: without the token, an unknown path gives 401 just
    // like a known one.
    if (!equalSecrets(request.headers.authorization ?? "", `Bearer ${this.#token}`)) {
      return { status: 401, body: { ok: false, error: "Unauthorized" } };
    }
    const serve = this.#routes.get(route);
    return serve ? serve(request, response) : { status: 404, body: { ok: false, error: "Not found" } };
  }
}

function routesOf(options: UiControlOptions): ReadonlyMap<string, Route> {
  const page =
    (command: string, hasBody: boolean): Route =>
    async (request) => {
      const input = hasBody ? await readJsonRequestBody(request) : {};
      return ok(await runTidewellControlCommand(options, command, input));
    };
  const { browserTask, listWebMcpTools, executeWebMcpTool } = options;
  return new Map([
    ["GET /snapshot", page("snapshot", false)],
    ["GET /actions", page("actions", false)],
    ["GET /context", page("context", false)],
    ["POST /query", page("query", true)],
    ["POST /command", page("command", true)],
    ["POST /execute", page("execute", true)],
    ["POST /browser/task", browser(browserTask, { ok: false, code: "browser_unavailable" })],
    ["POST /webmcp/tools", browser(listWebMcpTools, BROWSER_NOT_READY)],
    ["POST /webmcp/execute", browser(executeWebMcpTool, BROWSER_NOT_READY)],
  ]);
}

function browser(ask: BrowserRequest | undefined, absent: unknown): Route {
  return async (request, response) => {
    // Answers before the body is read, so a missing function gives 503 even for a body that isn't
    // JSON.
    if (!ask) return { status: 503, body: absent };
    const abandoned = new AbortController();
    // "close" also comes after a complete answer; writableFinished tells the two apart. Listening
    // starts before the body is read, so a caller who leaves during the upload counts as well.
    response.once("close", () => {
      if (!response.writableFinished) abandoned.abort();
    });
    const body = await readJsonRequestBody(request);
    return ok(await ask(body, { signal: abandoned.signal }));
  };
}

async function runTidewellControlCommand(
  { getWindow }: Pick<UiControlOptions, "getWindow">,
  command: string,
  input: unknown,
): Promise<unknown> {
  const { page } = await getWindow();
  // The input travels as text that the page parses: nothing of a request ever becomes code.
  return page.run(callOf("control.js", command, JSON.stringify(input ?? {})), { userGesture: true });
}

async function readJsonRequestBody(request: IncomingMessage): Promise<unknown> {
  const decoder = new TextDecoder();
  let text = "";
  for await (const chunk of request) {
    // With stream set, the decoder keeps the first bytes of a character that two chunks share
    // until the rest arrives.
    text += decoder.decode(chunk, { stream: true });
    // Leaving the loop ends the connection as well.
    if (text.length > MAX_BODY_LENGTH) throw new Error("Request body too large");
  }
  // Flushes the decoder: a character cut off at the very end becomes a replacement character
  // instead of vanishing.
  text += decoder.decode();
  // An empty body counts as an empty object, so a command without input needs no body.
  if (text.trim() === "") return {};
  try {
    return JSON.parse(text);
  } catch {
    throw new Error("Request body must be JSON");
  }
}

function ok(body: unknown): Answer {
  return { status: 200, body };
}

async function close(listener: Server): Promise<void> {
  await new Promise((resolve) => {
    // First no new connections, then the end of the open ones, which could otherwise delay the
    // callback. For a server that never listened, the callback gets an error; as it goes to
    // resolve, this function doesn't reject.
    listener.close(resolve);
    listener.closeAllConnections();
  });
}
