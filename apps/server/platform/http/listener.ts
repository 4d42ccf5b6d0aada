// The server's one HTTP listener: node:http on the outside, web requests and responses on the inside. The package
// @hono/node-server would not do. It takes a request's address from the Host header, lets TRACE and absolute targets
// through, leaves answers open after a failure, and makes a proxied read three times as slow.
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import type { Duplex } from "node:stream";
import { errorCode } from "@tidewell/base/errors.ts";
import { serverUrl } from "@tidewell/base/http-url.ts";
import { compressedFor } from "./compression.ts";
import { IncomingRequest } from "./incoming-request.ts";
import { isWritable, isWriteAfterEnd, writeWebResponse } from "./response-writer.ts";

export { writeWebResponse };

export type FetchHandler = (request: Request) => Response | Promise<Response>;

export interface ListenOptions {
  hostname: string;
  /** The port; with 0 the system chooses one. */
  port: number;
  fetch: FetchHandler;
  /** How long an idle connection is kept, in seconds. */
  idleTimeout?: number;
}

export interface ListenerHandle {
  /** The port that the listener has got. */
  port: number;
  /** Closes the listener and every connection. Further calls return the same promise. */
  stop(): Promise<void>;
}

const HEADERS_TIMEOUT_MS = 60_000;
const LAST_RESORT_BODY = JSON.stringify({ error: "internal_error" });

export async function serve(options: ListenOptions): Promise<ListenerHandle> {
  let origin = "";
  const server = createServer((incoming, outgoing) => void answer(options.fetch, incoming, outgoing, origin));
  // Only the headers have a time limit. A slow upload may take as long as it needs.
  server.requestTimeout = 0;
  server.headersTimeout = HEADERS_TIMEOUT_MS;
  server.on("connect", refuseTunnel);
  if (options.idleTimeout) server.keepAliveTimeout = options.idleTimeout * 1000;
  const port = await bind(server, options.hostname, options.port);
  origin = serverUrl(options.hostname, port);
  let stopping: Promise<void> | undefined;
  return {
    port,
    stop() {
      stopping ??= close(server);
      return stopping;
    },
  };
}

/**
 * Binds the port. One that was free a moment ago may still be held by a listener that has just stopped. Then the system
 * chooses another port.
 */
function bind(server: Server, hostname: string, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    let retried = false;
    // This handler stays for good: without one, a failure after the start would end the process.
    server.on("error", (error) => {
      if (errorCode(error) !== "EADDRINUSE" || retried) return reject(error);
      retried = true;
      server.listen(0, hostname);
    });
    server.on("listening", () => {
      const address = server.address();
      resolve(typeof address === "object" && address ? address.port : port);
    });
    server.listen(port, hostname);
  });
}

function close(server: Server): Promise<void> {
  return new Promise((resolve, reject) => {
    server.close((error) => {
      if (error && errorCode(error) !== "ERR_SERVER_NOT_RUNNING") reject(error);
      else resolve();
    });
    server.closeAllConnections();
  });
}

/** Refuses CONNECT requests. They arrive as bare sockets, and get the answer of every request that can't be handled. */
function refuseTunnel(_incoming: IncomingMessage, socket: Duplex): void {
  console.error("[serve-http] Unhandled error:", new TypeError("The method CONNECT is not supported"));
  const headers = `Content-Type: application/json\r\nContent-Length: ${LAST_RESORT_BODY.length}\r\nConnection: close`;
  socket.on("error", () => {});
  socket.end(`HTTP/1.1 500 Internal Server Error\r\n${headers}\r\n\r\n${LAST_RESORT_BODY}`, () =>
    socket.destroy(),
  );
}

async function answer(
  fetch: FetchHandler,
  incoming: IncomingMessage,
  outgoing: ServerResponse,
  origin: string,
): Promise<void> {
  outgoing.on("error", reportStreamError);
  if (!outgoing.socket) endWithConnection(outgoing, incoming.socket);
  let request: IncomingRequest | undefined;
  try {
    request = new IncomingRequest(incoming, origin);
    await writeWebResponse(compressedFor(incoming, await fetch(request)), outgoing);
  } catch (failure) {
    answerFailure(failure, outgoing);
  } finally {
    request?.markAnswered();
  }
}

/**
 * Tells an answer that its connection has closed. An answer that waits behind others on the connection would never hear
 * of that.
 */
function endWithConnection(outgoing: ServerResponse, connection: Socket): void {
  const onClose = () => {
    if (outgoing.socket || outgoing.destroyed) return;
    outgoing.destroy();
    outgoing.emit("close");
  };
  connection.once("close", onClose);
  outgoing.once("close", () => connection.off("close", onClose));
}

function reportStreamError(failure: Error): void {
  if (isWriteAfterEnd(failure)) console.warn("[serve-http] Ignored response write after end");
  else console.error("[serve-http] Response stream error:", failure);
}

function answerFailure(failure: unknown, outgoing: ServerResponse): void {
  if (isExpectedConnectionAbort(failure)) {
    if (isWritable(outgoing) && !outgoing.headersSent) outgoing.destroy();
    return;
  }
  console.error("[serve-http] Unhandled error:", failure);
  if (!isWritable(outgoing)) return;
  if (!outgoing.headersSent) {
    outgoing.statusCode = 500;
    outgoing.setHeader("Content-Type", "application/json");
  }
  outgoing.end(LAST_RESORT_BODY);
}

/** Whether the failure only means that one side of a relayed stream has gone. */
function isExpectedConnectionAbort(failure: unknown): boolean {
  if (!(failure instanceof Error)) return false;
  if (failure.name === "AbortError" || failure.message === "terminated") return true;
  const code = errorCode(failure);
  return code === "ECONNRESET" || code === "UND_ERR_SOCKET" || errorCode(failure.cause) === "UND_ERR_SOCKET";
}
