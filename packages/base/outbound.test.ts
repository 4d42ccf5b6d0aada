/*
 * Has a local proxy record the login sent with a plain request and with a tunnel. Both ways have
 * to send the same header. The proxy answers both itself, so the far host is never contacted.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, it, onTestFinished, vi } from "vitest";
import { openTunnel } from "./outbound.ts";
import { proxyFor } from "./proxy-settings.ts";
import { externalFetch } from "./transports.ts";

// `%40` is an escape and becomes `@`, while `%sa` is none and stays as it is. Without a password,
// the colon still follows the name.
it.each([
  ["anna:p%40ss", "anna:p@ss"],
  ["anna:100%safe", "anna:100%safe"],
  ["one-word", "one-word:"],
])("signs in at a proxy as %s, for what it passes on and for tunnels", async (login, expected) => {
  const heard: unknown[] = [];
  const proxy = createServer((request, response) => {
    heard.push(request.headers["proxy-authorization"]);
    response.end();
  });
  // Node reports CONNECT by this event and not to the request handler, so the header is recorded
  // here too.
  proxy.on("connect", (request, socket) => {
    heard.push(request.headers["proxy-authorization"]);
    socket.end("HTTP/1.1 200 OK\r\n\r\n");
  });
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    proxy.closeAllConnections();
    proxy.close();
  });
  const address = `http://${login}@127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  for (const name of ["http_proxy", "https_proxy"]) vi.stubEnv(name, address);
  for (const name of ["no_proxy", "NO_PROXY"]) vi.stubEnv(name, "");

  await externalFetch("http://far.example/");
  const way = proxyFor(new URL("https://far.example/"));
  if (!way) throw new Error("No proxy was found");
  const socket = await openTunnel(way, { host: "far.example", port: 443 }, AbortSignal.timeout(5_000));
  socket.destroy();
  const header = `Basic ${Buffer.from(expected).toString("base64")}`;
  expect(heard).toEqual([header, header]);
});
