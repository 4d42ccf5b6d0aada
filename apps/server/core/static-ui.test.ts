/*
 * Calls `serveStaticUi` directly with requests built by hand, and checks which file, headers and
 * token come back. The files lie in a temporary web root that is made once and shared, while the
 * environment is set anew for each test. Most tests go through `visit`, which builds a request on
 * a suitable connection and flattens the answer into plain values. The later tables vary the Host
 * header, the peer's address and the proxy headers separately, because the token depends on all of
 * them.
 */
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { IncomingMessage } from "node:http";
import { connect, createServer, Socket } from "node:net";
import { networkInterfaces, tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { IncomingRequest } from "../platform/http/incoming-request.ts";
import { testConfig } from "../platform/model/config.fixture.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { serveStaticUi } from "./static-ui.ts";

/**
 * The byte 0xff can't occur in UTF-8, so a server that passed this file through a string would
 * change it and fail the comparison.
 */
const ICON = Buffer.from([0x89, 0x50, 0xff, 0x00]);
const IMMUTABLE = "public, max-age=31536000, immutable";
/**
 * Stays empty until `beforeAll` runs, so it must not be read while the tests are being collected.
 */
let root = "";

beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), "web-root-"));
  mkdirSync(join(root, "assets"));
  // The upper-case HEAD checks that the end of the head is found whatever its case.
  writeFileSync(join(root, "index.html"), "<html><HEAD><title>App</title></HEAD><body></body></html>");
  // Has a head too, but is not the index page, so it must come back without the token.
  writeFileSync(join(root, "overlay.html"), "<head></head>overlay");
  writeFileSync(join(root, "assets/app.123.js"), "run()");
  writeFileSync(join(root, "data.json"), "{}");
  writeFileSync(join(root, "icon.png"), ICON);
});
afterAll(() => rmSync(root, { recursive: true }));
// Runs before each test, since `afterEach` removes the stubs. A test may therefore set the
// variable to something else without affecting the next.
beforeEach(() => {
  vi.stubEnv("TIDEWELL_WEB_ROOT", root);
});
afterEach(() => {
  vi.unstubAllEnvs();
});

interface Asked {
  method?: string;
  /**
   * The Host header, which is independent of where the connection comes from.
   */
  host?: string;
  /** The address that the connection comes from. */
  from?: string;
  headers?: Record<string, string>;
}

interface Visit extends Asked {
  config?: Partial<ServerConfig>;
}

async function requestOf(path: string, asked: Asked) {
  const { method = "GET", host = "127.0.0.1:8787", from = "127.0.0.1", headers } = asked;
  const incoming = new IncomingMessage(await connectionFrom(from));
  // The given headers are spread last, so a test can replace the default `connection` header.
  Object.assign(incoming, { method, url: path, headers: { host, connection: "keep-alive", ...headers } });
  return new IncomingRequest(incoming, "http://127.0.0.1:8787");
}

/** Returns the server's end of a connection, which is real if it comes from this computer. */
async function connectionFrom(address: string): Promise<Socket> {
  if (address.includes("192.0.2.7"))
    return Object.defineProperty(new Socket(), "remoteAddress", { value: address });
  // Port 0 lets the system choose a free port.
  const server = createServer().listen(0, address);
  await once(server, "listening");
  const client = connect(Object(server.address()).port, address);
  // The listener is added in the same turn as `connect`, before the event can fire, so the
  // connection isn't missed.
  const [socket]: [Socket] = await Reflect.apply(once, undefined, [server, "connection"]);
  // Both ends are destroyed because a server finishes closing only once its connections have
  // ended.
  onTestFinished(() => {
    for (const one of [socket, client]) one.destroy();
    server.close();
  });
  return socket;
}

async function visit(path: string, { config, ...asked }: Visit = {}) {
  // The spaces around the token show that it is trimmed before it enters the page. A test's own
  // settings come last and win.
  const settings = testConfig({ port: 8787, token: " client-token ", corsOrigins: ["*"], ...config });
  const answer = await serveStaticUi(await requestOf(path, asked), settings);
  if (!answer) return undefined;
  const { status, headers } = answer.response;
  // A body can be read only once, so the text and the raw bytes both come from this buffer.
  const body = Buffer.from(await answer.response.arrayBuffer());
  return {
    status,
    type: headers.get("content-type"),
    cache: headers.get("cache-control"),
    policy: headers.get("content-security-policy"),
    text: body.toString(),
    body,
    private: answer.private,
  };
}

test("files come with the type of their extension and the cache policy of their path", async () => {
  expect(await visit("/assets/app.123.js")).toMatchObject({
    status: 200,
    type: "text/javascript; charset=utf-8",
    cache: IMMUTABLE,
    text: "run()",
    private: false,
  });
  expect(await visit("/data.json")).toMatchObject({
    type: "application/json; charset=utf-8",
    cache: "no-cache",
  });
  expect((await visit("/icon.png"))?.body).toEqual(ICON);
  expect(await visit("/overlay.html")).toMatchObject({ text: "<head></head>overlay", private: false });
  const head = await visit("/assets/app.123.js", { method: "HEAD" });
  expect(head).toMatchObject({ status: 200, cache: IMMUTABLE, text: "" });
});

test("routes of the app get the index page with the token before the end of its head", async () => {
  // No file has this path, so the answer falls back to the index page.
  const page = await visit("/settings/general");
  expect(page).toMatchObject({
    status: 200,
    type: "text/html; charset=utf-8",
    cache: "no-cache",
    policy: "frame-ancestors 'none'",
    private: true,
  });
  expect(page?.text).toBe(
    '<html><HEAD><title>App</title><script>window.__TIDEWELL_BOOTSTRAP__ = {"token":"client-token"}</script></HEAD><body></body></html>',
  );
  const odd = await visit("/", { config: { token: "</script>&\u2028$&" } });
  expect(odd?.text).toContain('{"token":"\\u003c/script\\u003e\\u0026\\u2028$\\u0026"}');
});

test("the token is left out when there is none or the operator says so", async () => {
  // A blank token is empty after trimming, so the page still comes, but unchanged and not private.
  expect(await visit("/", { config: { token: " " } })).toMatchObject({ status: 200, private: false });
  vi.stubEnv("TIDEWELL_WEB_BOOTSTRAP_TOKEN", " FALSE ");
  expect((await visit("/"))?.text).not.toContain("__TIDEWELL_BOOTSTRAP__");
});

// Each row rules out the page that carries the token without a code: the first by the setting, the
// second by the peer's address. Only the code is left to give it out.
test.each([
  ["on this computer, where the page doesn't carry it", "0", "127.0.0.1"],
  ["on another computer", "1", "192.0.2.7"],
])("%s a code in the address gives the token out once, under no foreign name", async (_, setting, from) => {
  vi.stubEnv("TIDEWELL_WEB_BOOTSTRAP_TOKEN", setting);
  // All calls share this configuration, as the test is about using the same code twice.
  const config = testConfig({ port: 8787, token: "client-token", webSignInCode: "the-code" });
  const open = async (path: string, host = "127.0.0.1:8787") => {
    const answer = await serveStaticUi(await requestOf(path, { host, from }), config);
    const text = await answer?.response.text();
    return [text?.includes("client-token"), answer?.response.headers.get("cache-control")];
  };
  // The order counts. The wrong code and the foreign name come first and must not use up the code,
  // or the third call would fail. The fourth repeats the third and gets nothing.
  expect(await open("/?code=the-cod")).toEqual([false, "no-cache"]);
  expect(await open("/?code=the-code", "rebound.example:8787")).toEqual([false, "no-cache"]);
  expect(await open("/?code=the-code")).toEqual([true, "no-store"]);
  expect(await open("/?code=the-code")).toEqual([false, "no-cache"]);
  expect(await open("/?code=")).toEqual([false, "no-cache"]);
});

/**
 * Undefined on a computer without an outside IPv4 address; the tables then use a reserved address
 * instead.
 */
const ownAddress = Object.values(networkInterfaces())
  .flatMap((entries) => entries ?? [])
  .find((entry) => !entry.internal && entry.family === "IPv4")?.address;

test.each<[string, string, boolean]>([
  ["localhost:8787", "127.0.0.1", true],
  ["127.8.9.1", "127.0.0.1", true],
  ["[::1]:8787", "127.0.0.1", true],
  ["tidewell.lan:8787", "Tidewell.LAN", true],
  ["rebound.example:8787", "127.0.0.1", false],
  ["rebound.example:8787", "0.0.0.0", false],
  ["127.0.0.1.rebound.example", "::", false],
  ["localhost@rebound.example", "127.0.0.1", false],
  ["203.0.113.9", "0.0.0.0", false],
  [ownAddress ?? "203.0.113.9", "127.0.0.1", false],
])("a page asked for as %s from a server on %s: token %s", async (host, configured, expected) => {
  const page = await visit("/", { host, config: { host: configured } });
  expect(page?.private).toBe(expected);
  expect(page?.text.includes("client-token")).toBe(expected);
});

/** Many containers have no addresses of the sixth version. */
const own = networkInterfaces().lo?.some(({ address }) => address === "::1") ? "::1" : "127.0.0.1";

// Unless a row says otherwise, the request has a local Host header, a local peer and a kept
// connection. Each refused row changes just one of these or adds a proxy header.
test.each<[string, Asked, boolean]>([
  ["this computer", { from: "::ffff:127.0.0.1" }, true],
  ["this computer by its other protocol", { from: own }, true],
  ["another computer", { from: "192.0.2.7" }, false],
  ["another computer by the other protocol", { from: "::ffff:192.0.2.7" }, false],
  ["another computer, through a proxy here", { headers: { "x-forwarded-for": "192.0.2.7" } }, false],
  ["another computer, through a proxy that doesn't say so", { headers: { connection: "close" } }, false],
  ["another computer, through a port that is passed on", { host: ownAddress ?? "192.0.2.1" }, false],
])("a page asked for by %s", async (_, asked, expected) => {
  const page = await visit("/", { ...asked, config: { host: "0.0.0.0" } });
  // The status is checked too: a refused visitor still gets the page, only without the token.
  expect([page?.status, page?.text.includes("client-token")]).toEqual([200, expected]);
});

test("paths that are malformed or leave the web root are refused", async () => {
  // The encoded slashes keep the URL parser from resolving the dots. Only decoding yields
  // "../../etc/passwd", which then fails the check against the root.
  expect(await visit("/..%2f..%2fetc%2fpasswd")).toMatchObject({
    status: 400,
    type: "application/json",
    text: '{"code":"path_escape","message":"Path escapes workspace root"}',
  });
  expect(await visit("/%zz")).toMatchObject({
    status: 400,
    text: '{"code":"invalid_path","message":"Invalid URL path"}',
  });
});

test("what is not for the app is declined, and everything without a web root", async () => {
  // A missing asset is declined and doesn't get the index page, which a browser would try to run
  // as a script.
  expect(await visit("/assets/gone.js")).toBeUndefined();
  expect(await visit("/w/some/page")).toBeUndefined();
  expect(await visit("/", { method: "POST" })).toBeUndefined();
  vi.stubEnv("TIDEWELL_WEB_ROOT", " ");
  expect(await visit("/")).toBeUndefined();
  // A folder that doesn't exist is declined like an unset one, and causes no error.
  vi.stubEnv("TIDEWELL_WEB_ROOT", join(root, "missing"));
  expect(await visit("/")).toBeUndefined();
});
