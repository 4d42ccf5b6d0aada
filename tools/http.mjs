// The common HTTP part of the development programs: a router, answers, and checks of requests.

export class HttpError extends Error {
  constructor(status, message, code) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** Returned by handlers whose answer is no plain 200 with JSON. */
export class Reply {
  constructor(status, body, headers = {}) {
    this.status = status;
    this.body = body;
    this.headers = headers;
  }
}

/** Returned by handlers that write the answer themselves, through `call.res`. */
export const STREAMING = Symbol("streaming");

/** Sends JSON. Bytes are sent unchanged, and so is text whose type the headers name. */
export function send(res, { status, body, headers }) {
  if (body === undefined) return res.writeHead(status, headers).end();
  const isRaw = Buffer.isBuffer(body) || (typeof body === "string" && headers["content-type"]);
  const data = Buffer.from(isRaw ? body : JSON.stringify(body));
  res
    .writeHead(status, { "content-type": "application/json", ...headers, "content-length": data.length })
    .end(data);
}

/**
 * Makes a router. `routes` maps "METHOD /path/:name" to a handler, which gets the call and the values of the names. The
 * first matching route wins. The method "ANY" matches every method.
 */
export function createRouter(routes, notFound) {
  const table = Object.entries(routes).map(([route, handler]) => {
    const [method, path] = route.split(" ");
    return { method, parts: toParts(path), handler };
  });
  return (call) => {
    const method = call.method === "HEAD" ? "GET" : call.method;
    const fits = (entry) => ["ANY", method].includes(entry.method) && matchPath(entry.parts, call.segments);
    const found = table.find(fits);
    if (!found) throw notFound;
    return found.handler(call, ...call.segments.filter((_, index) => found.parts[index]?.startsWith(":")));
  };
}

/** Whether the decoded path matches. "*" and ":name" stand for one segment, "**" at the end for any number. */
export function matchPath(parts, segments) {
  const isOpen = parts.at(-1) === "**";
  const fixed = isOpen ? parts.slice(0, -1) : parts;
  const fits = (part, index) => part === segments[index] || part === "*" || part.startsWith(":");
  return (isOpen ? segments.length >= fixed.length : segments.length === parts.length) && fixed.every(fits);
}

export const toParts = (path) => path.replace(/^\//, "").split("/");

/**
 * Checks a JSON body against {name: type}. A type is a result of `typeof`, or "array". With "?" at its end, the member
 * may be absent.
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

/** Returns null for a text that is no JSON. */
export function parseJson(text) {
  try {
    return text === "" ? undefined : JSON.parse(text);
  } catch {
    return null;
  }
}

/**
 * Whether the Host header names this computer. A foreign web page could otherwise reach the program by a name that
 * leads to loopback.
 */
export const namesLoopback = ({ host = "" }) => /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/.test(host);
