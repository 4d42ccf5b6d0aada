// The common HTTP part of both generations: authorisation and event streams.
import { createHash, timingSafeEqual } from "node:crypto";
import { createServer } from "node:http";
import { text as readText } from "node:stream/consumers";
import { createRouter, HttpError, namesLoopback, parseJson, Reply, STREAMING, send } from "../http.mjs";
import { bodyOf } from "./errors.mjs";

const IDLE_CONNECTION_MS = 120_000;

/**
 * Makes the listener. If a handler returns nothing, the answer is true. `scope` finds the directory that a call is
 * about.
 */
export function createListener({ routes, scope, credentials, cors, control, engine }) {
  const route = createRouter(routes, new HttpError(404, "Not offered by the development engine"));

  async function answer(req, res) {
    const [path, ...query] = req.url.split("?");
    const segments = path.split("/").slice(1).map(decodeURIComponent);
    const call = { method: req.method, path, segments, query: new URLSearchParams(query.join("?")), res };
    const text = await readText(req);
    Object.assign(call, { headers: req.headers, body: parseJson(text) });
    const isControl = control && segments[0] === "__dev";
    const authorized = isAuthorized(req.headers, credentials, cors);
    if (!isControl) control?.logCall(call, text, authorized);
    if (!authorized) throw new HttpError(401, "Unauthorized");
    if (!isControl && (await control?.intercept(call))) return STREAMING;
    call.directory = scope(call);
    return isControl ? control.handle(call, engine) : route(call);
  }

  const server = createServer(async (req, res) => {
    if (cors) allowOrigin(req, res, cors);
    if (req.method === "OPTIONS") return void res.writeHead(204).end();
    try {
      const result = await answer(req, res);
      if (result !== STREAMING) send(res, result instanceof Reply ? result : new Reply(200, result ?? true));
    } catch (error) {
      const status = error instanceof URIError ? 400 : (error.status ?? 500);
      if (!res.headersSent) send(res, new Reply(status, bodyOf(error)));
    }
  });
  server.keepAliveTimeout = IDLE_CONNECTION_MS;
  return server;
}

/** Open server-sent-event streams. */
export class EventStreams {
  #streams = new Map();

  /** Opens a stream for one `directory`, or for all. `first` is sent at once. `form` converts each event. */
  open({ res, method }, { directory = "", first = undefined, form }) {
    res.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-cache" });
    res.flushHeaders();
    if (first) res.write(frame(first));
    this.#streams.set(res, { only: directory, form });
    res.on("close", () => this.#streams.delete(res));
    if (method === "HEAD") res.end();
    return STREAMING;
  }

  /** Sends an event. A `raw` payload is already in its final form. */
  publish(directory, payload, raw = false) {
    for (const [res, { only, form }] of this.#streams)
      if (!only || only === directory) res.write(frame(form(directory, payload, raw)));
  }

  /** Ends the streams that are for this directory only. */
  close(directory) {
    for (const [res, { only }] of this.#streams) if (only === directory) this.#streams.delete(res.end());
  }
}

const frame = (event) => `data: ${JSON.stringify(event)}\n\n`;

function isAuthorized(headers, credentials, cors) {
  // Without credentials, check where the request comes from. A foreign web page can post without asking, and an MCP
  // entry would start a program.
  if (!credentials)
    return namesLoopback(headers) && [undefined, `http://${headers.host}`, cors].includes(headers.origin);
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
