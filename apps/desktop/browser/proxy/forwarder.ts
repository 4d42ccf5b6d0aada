// A proxy on loopback that passes everything on to another proxy, and adds the login for it.
import { once } from "node:events";
import { createServer, type IncomingMessage, request, type ServerResponse } from "node:http";
import { connect, type Socket } from "node:net";
import type { Duplex } from "node:stream";
import { isFromOwnUser } from "@tidewell/base/connection-owner.ts";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { readSome } from "./read-some.ts";
import type { Upstream } from "./settings.ts";
import { greetSocks } from "./socks.ts";

export interface Forwarder {
  port: number;
  close(): void;
}

const CONNECT_MS = 30_000;
const HOP_BY_HOP = /^(proxy-.*|connection|keep-alive)$/i;

export async function startForwarder(upstream: Upstream): Promise<Forwarder> {
  const server = createServer((incoming, response) => forward(upstream, incoming, response));
  server.on("connect", (incoming, client, head) => void tunnel(upstream, incoming, client, head));
  // The login is this user's alone, but every user of the computer reaches the port.
  server.on("connection", (socket) => void (isFromOwnUser(socket) || socket.destroy()));
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  if (address === null || typeof address === "string") throw new Error("The proxy has no port");
  return {
    port: address.port,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** Forwards an unencrypted request, whose address is complete. */
function forward(upstream: Upstream, incoming: IncomingMessage, response: ServerResponse): void {
  const fail = () => {
    if (!response.headersSent) response.writeHead(502);
    response.end();
  };
  if (!incoming.url || !URL.canParse(incoming.url)) {
    fail();
    return;
  }
  const url = new URL(incoming.url);
  const isHttp = upstream.scheme === "http";
  const headers = withoutHops(incoming.rawHeaders);
  if (isHttp) headers.push("Proxy-Authorization", basicLogin(upstream));
  const outgoing = request({
    method: incoming.method,
    headers: headers,
    ...(isHttp
      ? { host: upstream.host, port: upstream.port, path: url.href }
      : {
          path: url.pathname + url.search,
          createConnection: (_: unknown, done: (error: Error | null, socket: Duplex) => void) => {
            reach(upstream, url.hostname, Number(url.port) || 80).then((socket) => done(null, socket), fail);
            return undefined;
          },
        }),
  });
  outgoing.on("response", (answer) => {
    response.writeHead(answer.statusCode ?? 502, withoutHops(answer.rawHeaders));
    answer.pipe(response);
    answer.on("error", () => response.destroy());
  });
  outgoing.on("error", fail);
  response.on("close", () => outgoing.destroy());
  incoming.pipe(outgoing);
}

async function tunnel(
  upstream: Upstream,
  incoming: IncomingMessage,
  client: Duplex,
  head: Buffer,
): Promise<void> {
  client.on("error", () => {});
  const [, host = "", port = ""] = /^(.*):(\d+)$/.exec(incoming.url ?? "") ?? [];
  try {
    const socket = await reach(upstream, host, Number(port));
    // The client may have left while the connection was made; no further event will say so.
    if (client.destroyed) return void socket.destroy();
    client.write("HTTP/1.1 200 Connection Established\r\n\r\n");
    socket.write(head);
    socket.pipe(client).pipe(socket);
    socket.on("error", () => client.destroy());
    client.on("close", () => socket.destroy());
    socket.on("close", () => client.destroy());
  } catch {
    client.end("HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\n\r\n");
  }
}

/** Connects to a host through the other proxy. */
async function reach(upstream: Upstream, host: string, port: number): Promise<Socket> {
  const socket = connect(upstream.port, upstream.host);
  try {
    return await withDeadline(CONNECT_MS, async () => {
      await once(socket, "connect");
      if (upstream.scheme === "http") await askForTunnel(socket, upstream, `${host}:${port}`);
      else await greetSocks(socket, upstream.credentials, host.replace(/^\[|\]$/g, ""), port);
      return socket;
    });
  } catch (error) {
    socket.destroy();
    throw error;
  }
}

async function askForTunnel(socket: Socket, upstream: Upstream, target: string): Promise<void> {
  socket.write(
    `CONNECT ${target} HTTP/1.1\r\nHost: ${target}\r\nProxy-Authorization: ${basicLogin(upstream)}\r\n\r\n`,
  );
  let answer = Buffer.alloc(0);
  while (!answer.includes("\r\n\r\n")) {
    if (answer.length > 65_536) throw new Error("The proxy answers without end");
    answer = Buffer.concat([answer, await readSome(socket)]);
  }
  const end = answer.indexOf("\r\n\r\n") + 4;
  if (!/^HTTP\/1\.\d 2\d\d/.test(answer.toString("latin1"))) throw new Error("The proxy refused");
  if (end < answer.length) socket.unshift(answer.subarray(end));
}

function basicLogin({ credentials }: Upstream): string {
  const { username = "", password = "" } = credentials ?? {};
  return `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}`;
}

/** Removes headers that are meant for one hop only. The list holds names and values by turns. */
function withoutHops(rawHeaders: string[]): string[] {
  return rawHeaders.filter((_, index) => !HOP_BY_HOP.test(rawHeaders[index - (index % 2)] ?? ""));
}
