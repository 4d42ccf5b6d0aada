/*
 * Starts the control server on a fresh profile folder and sends it HTTP requests, as another
 * program on the computer would. The address and token come from the discovery file that the
 * server writes, so each request made this way also proves that file right. In most tests the page
 * is a plain object in which the server's scripts run through node:vm; the last test uses a real
 * window instead. The server must be stopped before the folder is removed, since its discovery
 * file lies there.
 */
import { EventEmitter, once } from "node:events";
import { mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createContext, runInContext } from "node:vm";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createWindow } from "../shell/index.ts";
import { testHost } from "../shell/shell.fixture.ts";
import { readUiControlBridgeInfo, uiControlDiscoveryPath } from "./ui-control-client.ts";
import { createUiControlServer, type UiControlOptions, type UiControlServer } from "./ui-control-server.ts";

let userData: string;
let server: UiControlServer;
/** The page's global scope; its scripts run here as they would in the page. */
let page: Record<string, unknown>;
/**
 * Holds one entry for each call of setEnabled, so its length shows which routes switch the page's
 * control surface on.
 */
let calls: unknown[];

beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), "tidewell-control-"));
  calls = [];
  page = {
    __tidewellControl: {
      setEnabled: (on: boolean) => calls.push(on),
      snapshot: () => ({ title: "Home" }),
      listActions: () => [{ id: "new" }],
      context: () => ({ route: "/" }),
      query: async (input: unknown) => ({ queried: input }),
      command: (input: unknown) => ({ commanded: input }),
      execute: (id: string, args: unknown) => ({ ok: true, id, args }),
    },
  };
  // The server sets this variable itself when it starts. Stubbing it first lets unstubAllEnvs put
  // the former value back.
  vi.stubEnv("TIDEWELL_UI_CONTROL_DISCOVERY", "");
});

afterEach(async () => {
  await server?.stop();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await rm(userData, { recursive: true, force: true });
});

async function start(options: Partial<UiControlOptions> = {}) {
  // The object itself becomes the scripts' global scope, so a global that a script sets shows up
  // as a property of page.
  const run = async (script: string) => runInContext(script, createContext(page));
  server = createUiControlServer({
    app: { userData },
    appName: "Velmora",
    appIdentifier: "test.app",
    getWindow: async () => ({ page: { run } }),
    ...options,
  });
  await server.start();
  const { baseUrl, token } = (await readUiControlBridgeInfo(userData)) ?? {};
  const authorization = `Bearer ${token}`;
  // A route such as "GET /health" is split into method and path. Passing {} as headers sends the
  // request without the token.
  const ask = async (route: string, body?: string, headers: Record<string, string> = { authorization }) => {
    const [method = "", path] = route.split(" ");
    const response = await fetch(`${baseUrl}${path}`, {
      method,
      headers,
      body,
    });
    return [response.status, await response.json()];
  };
  return { ask, authorization, baseUrl: String(baseUrl) };
}

describe("the control bridge", () => {
  it("announces itself in a private file while it listens", async () => {
    const path = uiControlDiscoveryPath(userData);
    // The mode of an existing file doesn't change when it is merely written to, so a left-over
    // file open to others puts the 0o600 check below to the test.
    await writeFile(path, "left over", { mode: 0o644 });
    const { baseUrl } = await start();
    const text = await readFile(path, "utf8");
    // A second start while the server listens changes nothing: the same text means the same
    // address and token.
    await server.start();
    expect(await readFile(path, "utf8")).toBe(text);
    expect(Object.keys(JSON.parse(text))).toEqual([
      ...["version", "app", "identifier", "platform", "baseUrl", "token"],
    ]);
    expect((await stat(path)).mode & 0o777).toBe(0o600);
    expect(process.env.TIDEWELL_UI_CONTROL_DISCOVERY).toBe(path);
    await server.stop();
    expect(await readUiControlBridgeInfo(userData)).toBeNull();
    await expect(fetch(`${baseUrl}/health`)).rejects.toThrow();
    // A server can start again. A stop in the middle of the start leaves nothing behind.
    void server.start();
    await server.stop();
    expect(await readUiControlBridgeInfo(userData)).toBeNull();
  });

  it("wants its token for all but the health check", async () => {
    const { ask, authorization } = await start();
    expect(await ask("GET /health", undefined, {})).toEqual([200, { ok: true, app: "Velmora", version: 2 }]);
    // No header at all, a token with one character too many, and the scheme in lower case.
    const wrong: Record<string, string>[] = [
      {},
      { authorization: `${authorization}0` },
      { authorization: authorization.replace("Bearer", "bearer") },
    ];
    for (const headers of wrong) {
      // Unknown routes get 401 too, so a caller without the token can't find out which routes
      // exist.
      for (const route of ["GET /snapshot", "POST /health", "GET /nowhere"]) {
        expect(await ask(route, undefined, headers)).toEqual([401, { ok: false, error: "Unauthorized" }]);
      }
    }
    for (const route of ["POST /health", "GET /query", "GET /nowhere"]) {
      expect(await ask(route)).toEqual([404, { ok: false, error: "Not found" }]);
    }
  });

  it("runs the page's commands, with whatever a request holds as data", async () => {
    const { ask } = await start();
    // If the id were pasted into a script as it is, it would close the string and set a global
    // named broken. The text adds a backtick, a line separator and a backslash.
    const hostile = { id: '"); globalThis.broken = 1; ("', text: "`\u2028\\" };
    expect(await ask("GET /snapshot?x=1")).toEqual([200, { ok: true, title: "Home" }]);
    expect(await ask("GET /actions")).toEqual([200, { ok: true, actions: [{ id: "new" }] }]);
    // One entry each for the snapshot and the list of actions.
    expect(calls).toEqual([true, true]);
    expect(await ask("GET /context")).toEqual([200, { ok: true, context: { route: "/" } }]);
    expect(await ask("POST /query", JSON.stringify(hostile))).toEqual([200, { queried: hostile }]);
    expect(await ask("POST /command", JSON.stringify(hostile))).toEqual([200, { commanded: hostile }]);
    expect(page.broken).toBeUndefined();
    // An empty body, null, a number and a blank id all end in the same answer, not in a failure.
    for (const body of ["", "null", "5", '{"id":" "}']) {
      expect(await ask("POST /query", body)).toEqual([
        200,
        { ok: false, error: "Missing Velmora affordance id." },
      ]);
    }
    expect(await ask("POST /execute", '{"actionId":"  "}')).toEqual([
      200,
      { ok: false, error: "Missing Velmora actionId." },
    ]);
    // Still two: neither context, query and command nor a refused execute has called setEnabled.
    expect(calls).toHaveLength(2);
    expect(await ask("POST /execute", '{"actionId":"new","args":null}')).toEqual([
      200,
      { ok: true, id: "new", args: {} },
    ]);
    expect(calls).toHaveLength(3);
    // Without the control surface its absence is reported first, even though the body lacks an
    // actionId as well.
    delete page.__tidewellControl;
    expect(await ask("POST /execute", "{}")).toEqual([
      200,
      { ok: false, error: "Velmora control surface is not available yet." },
    ]);
  });

  it("tells nothing of a failure but that there was one, and logs none of a website's text", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const secret = async () => {
      throw new Error("secret");
    };
    const { ask } = await start({ browserTask: secret });
    // Object() hands back the same object, so this replaces the command that the page's scripts
    // will call.
    Object.assign(Object(page.__tidewellControl), { command: secret });
    const failed = [500, { ok: false, error: "Velmora UI control request failed." }];
    expect(await ask("POST /command", '{"id":"x"}')).toEqual(failed);
    expect(log.mock.lastCall).toEqual(["[ui-control] request failed", expect.anything()]);
    expect(await ask("POST /query", "{")).toEqual(failed);
    expect(await ask("POST /browser/task", "{}")).toEqual(failed);
    // A failed browser task is logged without its error, whose message might hold a website's
    // text; the page's failure above was logged with it.
    expect(log.mock.lastCall).toEqual(["[ui-control] request failed"]);
  });

  it("reads bodies up to their limit, counted in characters", async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const { ask } = await start();
    // The JSON around the id takes 9 characters, so the body has exactly the given length. At
    // 128,000 characters it is 255,991 bytes, as each "ä" takes two, and it must still be
    // accepted.
    const body = (length: number) => `{"id":"${"ä".repeat(length - 9)}"}`;
    expect(await ask("POST /query", body(128_000))).toMatchObject([200, {}]);
    // The server may answer with 500 or end the connection while the body is still being sent, and
    // the test accepts either.
    const tooLong = await ask("POST /query", body(128_001)).catch(() => "connection ended");
    expect([500, "connection ended"]).toContain(Array.isArray(tooLong) ? tooLong[0] : tooLong);
  });

  it("hands on requests to the browser, until nobody waits for them", async () => {
    const browser = new EventEmitter();
    // Both waits begin before the request is made, so neither event can slip by.
    const asked = once(browser, "asked");
    const ended = once(browser, "ended");
    const { ask, baseUrl, authorization } = await start({
      browserTask: async (body, { signal }) => {
        browser.emit("asked", body);
        await once(signal, "abort");
        browser.emit("ended");
      },
      listWebMcpTools: async (body) => ({ ok: true, body }),
    });
    expect(await ask("POST /webmcp/tools", '{"tabId":"t"}')).toEqual([
      200,
      { ok: true, body: { tabId: "t" } },
    ]);
    // No handler for this route was given to start, hence the 503.
    expect(await ask("POST /webmcp/execute", "{}")).toEqual([
      503,
      { ok: false, error: "The built-in browser is not ready." },
    ]);
    // Invalid requests are passed on as they are: the browser refuses them.
    expect(await ask("POST /webmcp/tools", "[5]")).toEqual([200, { ok: true, body: [5] }]);
    // Unlike ask, this keeps hold of the request itself, so that the test can break it off
    // halfway.
    const client = request(`${baseUrl}/browser/task`, { method: "POST", headers: { authorization } });
    // Breaking off the request can raise an "error" event, which would be thrown if nobody
    // listened.
    client.on("error", () => {});
    client.end('{"sessionId":"s"}');
    expect(await asked).toEqual([{ sessionId: "s" }]);
    // The handler above waits until its signal aborts, so "ended" arrives only if the server
    // notices that the client has gone.
    client.destroy();
    await ended;
  });

  it("drives a real page", async () => {
    const host = await testHost();
    try {
      const window = await createWindow({ host, title: "App", width: 400, height: 300 });
      // The window's first page may still be on its way.
      await window.page.load("data:text/html,App");
      // The final 0 makes the script's result a plain number instead of the object that holds a
      // function.
      await window.page.run(
        "globalThis.__tidewellControl = { command: async (input) => ({ ok: true, active: navigator.userActivation.isActive, input }) }; 0",
      );
      const { ask } = await start({ getWindow: async () => window });
      const input = { id: "open", text: "</script>\u2029'" };
      // The value true for active shows that the page regards the command as following a person's
      // gesture.
      expect(await ask("POST /command", JSON.stringify(input))).toEqual([
        200,
        { ok: true, active: true, input },
      ]);
    } finally {
      await host.remove();
    }
  });
});
