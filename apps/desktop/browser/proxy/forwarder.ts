// A proxy on loopback that passes everything on to another proxy, and adds the login for it.
import { isFromOwnUser } from "@tidewell/base/connection-owner.ts";
import { Server } from "proxy-chain";
import type { Upstream } from "./settings.ts";

export interface Forwarder {
  port: number;
  close(): void;
}

export async function startForwarder({ scheme, host, port, credentials }: Upstream): Promise<Forwarder> {
  // With "socks5h", the other proxy looks up the names of hosts, as those of a company's network are known only there.
  const url = new URL(`${scheme === "http" ? "http" : "socks5h"}://${host}:${port}`);
  url.username = credentials?.username ?? "";
  url.password = credentials?.password ?? "";
  const upstream = { upstreamProxyUrl: url.href };
  const proxy = new Server({ host: "127.0.0.1", port: 0, prepareRequestFunction: () => upstream });
  // The login is this user's alone, but every user of the computer reaches the port.
  proxy.server.prependListener("connection", (socket) => void (isFromOwnUser(socket) || socket.destroy()));
  await proxy.listen();
  return { port: proxy.port, close: () => void proxy.close(true) };
}
