// The HTTP side shared by both generations: authorisation, router, answers and event streams.
import { createHash, timingSafeEqual } from "node:crypto";
import { createServer } from "node:http";
import { text as readText } from "node:stream/consumers";

const IDLE_CONNECTION_MS = 120_000;

export class HttpError extends Error {
  constructor(status, message) {
    super(message);
    this.status = status;
  }
}

/** What a handler returns when a plain 200 with JSON is not the answer. */
export class Reply {
  constructor(status, body, headers = {}) {
    Object.assign(this, { status, body, headers });
  }
}

/** A handler returns this when it answers through `call.res` itself. */
export const STREAMING = Symbol("streaming");

/**
 * `routes` maps "METHOD /path/:name" to a handler; the first that fits wins, and one that gives nothing
 * answers true. `scope` reads the directory that a call is about.
 */
export function createListener({ routes, scope, credentials, cors, control, engine }) {
  const table = Object.entries(routes).map(([route, handler]) => {
    const [method, path] = route.split(" ");
    return { method, parts: path.split("/").slice(1), handler };
  });

  async function answer(req, res) {
    const [path, ...query] = req.url.split("?");
    const segments = path.split("/").slice(1).map(decodeURIComponent);
    const call = { method: req.method, path, segments, query: new URLSearchParams(query.join("?")), res };
    const text = await readText(req);
    Object.assign(call, { headers: req.headers, body: parseJson(text) });
    const isControl = control && segments[0] === "__dev";
    const authorized = isAuthorized(req.headers, credentials);
    if (!isControl) control?.logCall(call, text, authorized);
    if (!authorized) throw new HttpError(401, "Unauthorized");
    if (!isControl && (await control?.intercept(call))) return STREAMING;
    call.directory = scope(call);
    return isControl ? control.handle(call, engine) : route(table, call);
  }

  const server = createServer(async (req, res) => {
    if (cors) allowOrigin(req, res, cors);
    if (req.method === "OPTIONS") return res.writeHead(204).end();
    try {
      const result = await answer(req, res);
      if (result !== STREAMING) send(res, result instanceof Reply ? result : new Reply(200, result ?? true));
    } catch (error) {
      const status = error instanceof URIError ? 400 : (error.status ?? 500);
      if (!res.headersSent) send(res, new Reply(status, { message: error.message }));
    }
  });
  server.keepAliveTimeout = IDLE_CONNECTION_MS;
  return server;
}

/** Sends JSON, or text as it is when the headers say so. */
export function send(res, { status, body, headers }) {
  if (body === undefined) return res.writeHead(status, headers).end();
  const type = headers["content-type"] ?? "application/json";
  const data = Buffer.from(type === "text/plain" ? body : JSON.stringify(body));
  res.writeHead(status, { ...headers, "content-type": type, "content-length": data.length }).end(data);
}

/**
 * Checks a JSON body against {name: type}, where a type is what `typeof` says or "array"; a "?" at its end
 * lets the member be absent.
 */
export function checked(body, shape) {
  const record = body === undefined ? {} : body;
  if (typeOf(record) !== "object") throw new HttpError(400, "The body must be a JSON object");
  for (const [name, type] of Object.entries(shape)) {
    const actual = Object.hasOwn(record, name) ? typeOf(record[name]) : "undefined";
    if (actual !== type.replace("?", "") && !(actual === "undefined" && type.endsWith("?"))) {
      throw new HttpError(400, `"${name}" must be of type ${type.replace("?", "")}`);
    }
  }
  return record;
}

const typeOf = (value) => (Array.isArray(value) ? "array" : value === null ? "null" : typeof value);

/** Does the decoded path fit? "*" and ":name" stand for one segment. */
export function matchPath(parts, segments) {
  const fits = (part, index) => part === segments[index] || part === "*" || part.startsWith(":");
  return parts.length === segments.length && parts.every(fits);
}

/** Open server-sent-event streams. Each brings its own form of an event; undefined leaves the event out. */
export class EventStreams {
  #streams = new Map();

  open({ res, method }, form) {
    res.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-cache" });
    res.flushHeaders();
    this.#streams.set(res, form);
    res.on("close", () => this.#streams.delete(res));
    if (method === "HEAD") res.end();
    return STREAMING;
  }

  /** A `raw` payload already has the form in which it goes out. */
  publish(directory, payload, raw = false) {
    for (const [res, form] of this.#streams) {
      const event = form(directory, payload, raw);
      if (event) res.write(`data: ${JSON.stringify(event)}\n\n`);
    }
  }

  writeRaw(text) {
    for (const res of this.#streams.keys()) res.write(text);
  }

  close() {
    for (const res of this.#streams.keys()) res.end();
  }
}

function route(table, call) {
  const method = call.method === "HEAD" ? "GET" : call.method;
  const found = table.find((entry) => entry.method === method && matchPath(entry.parts, call.segments));
  if (!found) throw new HttpError(404, "Not offered by the development engine");
  return found.handler(call, ...call.segments.filter((_, index) => found.parts[index].startsWith(":")));
}

function isAuthorized(headers, credentials) {
  // Without credentials a foreign web page must not reach the engine under a name that resolves to loopback.
  if (!credentials) return /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/.test(headers.host ?? "");
  const [, given = ""] = /^Basic +(\S+)$/i.exec(headers.authorization ?? "") ?? [];
  const digest = (text) => createHash("sha256").update(text).digest();
  return timingSafeEqual(digest(Buffer.from(given, "base64").toString()), digest(credentials));
}

function allowOrigin({ headers }, res, origin) {
  res.setHeader("access-control-allow-origin", origin);
  res.setHeader("access-control-allow-methods", "GET, HEAD, POST, PUT, PATCH, DELETE, OPTIONS");
  res.setHeader("access-control-allow-headers", headers["access-control-request-headers"] ?? "*");
  res.setHeader("access-control-expose-headers", "Link, X-Next-Cursor");
}

/** Null when the text is no JSON. */
function parseJson(text) {
  try {
    return text === "" ? undefined : JSON.parse(text);
  } catch {
    return null;
  }
}
