// The development cloud: one program that stands in for every party outside this computer. For tests, and for people
// without an account.
import { createHash } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import { createServer as createTlsServer } from "node:https";
import { buffer } from "node:stream/consumers";
import { RULE_SHAPES, Rules } from "../control.mjs";
import {
  checked,
  createRouter,
  HttpError,
  namesLoopback,
  parseJson,
  Reply,
  STREAMING,
  send,
} from "../http.mjs";
import { readCertificate } from "./certificate.mjs";
import { controlPlane, handover } from "./control-plane.mjs";
import { crashReportService } from "./crash-reports.mjs";
import { mcpServers } from "./mcp.mjs";
import { authorisationServer, revokeAll } from "./oauth.mjs";
import { outsideParties } from "./outside.mjs";
import { releaseHost } from "./releases.mjs";
import { offeredRuns } from "./runs.mjs";
import { initialState, merge } from "./state.mjs";

/**
 * Applies to posts under `/__dev` and is compared after the whole body has been read and decoded.
 */
const MAX_CONTROL_BODY = 4 * 1024 * 1024;

/**
 * The tables are spread into one object, so if two of them had the same key, the later handler
 * would replace the earlier one.
 */
const route = createRouter(
  {
    "GET /handover": handover,
    ...offeredRuns,
    ...controlPlane,
    ...mcpServers,
    ...authorisationServer,
    ...outsideParties,
    ...releaseHost,
    ...crashReportService,
  },
  new HttpError(404, undefined, "not_offered"),
);

/** Starts the cloud in a test's own process. */
export const startDevCloud = (options = {}) => openCloud({ ...options, control: true });

/** Starts the cloud. Without `control`, nothing is recorded and nothing can be changed. */
export async function openCloud({ port = 0, tls, state: given = {}, control: isControlled = false }) {
  // Both listeners share this object. `state` and `calls` are also handed to the caller, so they
  // must be changed in place and not be replaced by new objects.
  const cloud = { state: {}, calls: [], rules: new Rules(), isControlled, answered: 0, troubled: 0 };
  const listener = (req, res) => answer(cloud, req, res);
  const certificate = tls && readCertificate(tls.dir);
  const servers = [createServer(listener)];
  // The server must listen before the contents are made, because `initialState` needs the origin,
  // and with port 0 the system chooses the port only now.
  const origin = `http://127.0.0.1:${await listen(servers[0], port)}`;
  // The given state goes over the initial one first. The result is then merged into the object
  // that `cloud` already holds.
  merge(cloud.state, merge(initialState(origin), given));
  let tlsOrigin;
  if (tls) {
    // It has the same listener, so a call over https sees the same contents, rules and counters as
    // one over http.
    servers.push(createTlsServer(certificate, listener));
    tlsOrigin = `https://127.0.0.1:${await listen(servers[1], tls.port ?? 0)}`;
  }
  return {
    ...{ origin, tlsOrigin, state: cloud.state, calls: cloud.calls },
    // Skips HTTP, and with it the checks of method, content type and size in `answerControl`. The
    // check of the verb and its body in `control` still applies.
    control: (verb, body = {}) => control(cloud, verb, body),
    async close() {
      // The waiting for "close" starts before the connections are cut. Without
      // `closeAllConnections`, an answer that is held or a stream without an end would keep its
      // server from closing.
      const closed = servers.map((server) => once(server.close(), "close"));
      for (const server of servers) server.closeAllConnections();
      await Promise.all(closed);
    },
  };
}

async function listen(server, port) {
  // `once` rejects if the server emits "error" first, so a port that is taken makes `openCloud`
  // fail instead of waiting for ever.
  await once(server.listen(port, "127.0.0.1"), "listening");
  return server.address().port;
}

async function answer(cloud, req, res) {
  // Counted before anything can fail, so refused requests use up a number too. The first request
  // is `dev-1`.
  res.setHeader("x-request-id", `dev-${++cloud.answered}`);
  try {
    const result = await handle(cloud, req, res);
    if (result !== STREAMING) send(res, result instanceof Reply ? result : new Reply(200, result));
  } catch (error) {
    // A URIError comes from `decodeURIComponent` in `readCall`: a path such as `/%zz` gives 400
    // and "invalid_request". An error with neither status nor code gives 500 and "failed".
    const status = error instanceof URIError ? 400 : (error.status ?? 500);
    const code = error.code ?? (status === 500 ? "failed" : "invalid_request");
    const body = { error: code, ...(error.message && { message: error.message }) };
    // Once the headers are out, the status can't change any more, so a later error sends nothing.
    if (!res.headersSent) send(res, new Reply(status, body));
  }
}

async function handle(cloud, req, res) {
  if (!namesLoopback(req.headers)) throw new HttpError(403, "Only for this computer.", "forbidden");
  const call = await readCall(cloud, req, res);
  // Control requests leave here, before the recording, the rules and the trouble counter. A test
  // can thus release a held call whatever rules are in force, and `calls` holds only the program's
  // own requests.
  if (cloud.isControlled && call.segments[0] === "__dev") return answerControl(cloud, call);
  // Recorded before the rules apply, so that a test can see a call that is being held; its status
  // is null until then.
  if (cloud.isControlled) cloud.calls.push(await toRecord(call));
  if (await cloud.rules.intercept(call)) return STREAMING;
  const { troubleEvery } = cloud.state;
  // With `troubleEvery` at 3, the third, sixth and ninth call get 503. Calls that a rule has
  // intercepted don't count, and the count goes on across both listeners.
  if (troubleEvery && ++cloud.troubled % troubleEvery === 0) throw new HttpError(503, "Try again.", "busy");
  return route(call);
}

async function readCall({ state }, req, res) {
  const { method, headers } = req;
  // Built from the Host header, so the `origin` that handlers put into their answers is the
  // address that the client itself used.
  const url = new URL(`${req.socket.encrypted ? "https" : "http"}://${headers.host}${req.url}`);
  // Remove the prefix that the control plane's base URL may have.
  const path = url.pathname.replace(/^\/api\/orvik(?=\/)/, "");
  // Split first and decoded afterwards, so that an encoded slash stays inside its segment:
  // `/a%2Fb/c` gives "a/b" and "c".
  const segments = path.split("/").slice(1).map(decodeURIComponent);
  const bytes = await buffer(req);
  const text = bytes.toString();
  const type = headers["content-type"] ?? "";
  // Forms are parsed from the raw bytes, as decoding them to text would damage binary files.
  const isForm = type.startsWith("multipart/form-data");
  const form = isForm
    ? await new Response(bytes, { headers: { "content-type": type } }).formData()
    : undefined;
  const common = { state, req, res, method, headers, path, segments, text, form, body: parseJson(text) };
  // Routes match `path`, without the prefix, while the record for tests shows `sentPath`, as the
  // client sent it.
  return { ...common, sentPath: url.pathname, query: url.searchParams, origin: url.origin };
}

/** Returns a call in the form for tests. */
async function toRecord({ method, sentPath, query, headers, body, text, form, res }) {
  // If a field occurs twice, its last value stays.
  const isUrlEncoded = headers["content-type"]?.startsWith("application/x-www-form-urlencoded");
  const fields = isUrlEncoded ? Object.fromEntries(new URLSearchParams(text)) : undefined;
  return {
    ...{ at: Date.now(), method, path: sentPath, query: [...query], headers },
    body: form ? await Promise.all([...form].map(toPart)) : (fields ?? body ?? (text || null)),
    ...(typeof body?.method === "string" && { rpc: body.method }),
    // A getter, because the record is made before the answer. Copying the record with a spread
    // would freeze the status of that moment.
    get status() {
      return res.headersSent ? res.statusCode : null;
    },
  };
}

async function toPart([name, value]) {
  if (typeof value === "string") return { name, bytes: Buffer.byteLength(value), text: value };
  // A file is reduced to its size and digest, which keeps the record small and fit for JSON.
  const bytes = Buffer.from(await value.arrayBuffer());
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  return { name, filename: value.name, type: value.type, bytes: bytes.length, sha256 };
}

function answerControl(cloud, { method, segments, headers, text, body }) {
  const [, verb, ...rest] = segments;
  if (rest.length > 0) throw new HttpError(404, undefined, "not_offered");
  // These are the live objects, written out as they are at this moment.
  if (method === "GET" && ["state", "calls"].includes(verb)) return cloud[verb];
  // Only JSON, as a foreign web page can post other types without asking.
  if (method !== "POST" || !/^application\/json\b/.test(headers["content-type"] ?? ""))
    throw new HttpError(400, "Post application/json", "invalid_request");
  if (text.length > MAX_CONTROL_BODY) throw new HttpError(413, "At most 4 MiB", "too_large");
  return control(cloud, verb, body);
}

const VERBS = {
  ...RULE_SHAPES,
  set: {},
  forget: {},
  revoke: { access: "boolean?", refresh: "boolean?", clients: "boolean?" },
};

/** Carries out POST `/__dev/<verb>`. */
function control({ state, calls, rules }, verb, body) {
  // `hasOwn` keeps inherited names such as "constructor" out. A path without a verb ends here too.
  if (!Object.hasOwn(VERBS, verb)) throw new HttpError(404, "No such verb", "not_offered");
  checked(body, VERBS[verb]);
  if (verb === "set") merge(state, body);
  else if (verb === "forget") calls.length = 0;
  else if (verb === "revoke") revokeAll(state, body);
  else if (verb === "release") rules.release(body);
  else rules.add(verb, body);
  return { ok: true };
}
