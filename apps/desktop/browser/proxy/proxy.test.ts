import { once } from "node:events";
import { createServer, request } from "node:http";
import {
  type AddressInfo,
  connect,
  createServer as createSocketServer,
  type Server,
  type Socket,
} from "node:net";
import { expect, it, onTestFinished } from "vitest";
import { startSite } from "../../shell/shell.fixture.ts";
import { ProxyControl } from "./proxy-control.ts";

async function listen(server: Server): Promise<number> {
  const sockets = new Set<Socket>();
  server.on("connection", (socket) => sockets.add(socket));
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy();
    server.close();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return (server.address() as AddressInfo).port;
}

/** A proxy that passes on only requests with the right login. */
function httpProxy(): Server {
  const login = `Basic ${Buffer.from("ada:s:cret").toString("base64")}`;
  const server = createServer((incoming, response) => {
    if (incoming.headers["proxy-authorization"] !== login) return response.writeHead(407).end();
    return request(incoming.url ?? "", (answer) => answer.pipe(response)).end();
  });
  server.on("connect", (incoming, client) => {
    if (incoming.headers["proxy-authorization"] !== login) return client.end("HTTP/1.1 407 No\r\n\r\n");
    const [host, port] = String(incoming.url).split(":");
    const socket = connect(Number(port), host, () => client.write("HTTP/1.1 200 OK\r\n\r\n"));
    return socket.pipe(client).pipe(socket);
  });
  return server;
}

function socksProxy(): Server {
  return createSocketServer(async (client) => {
    const read = async () => new Promise<Buffer>((resolve) => client.once("data", resolve));
    await read();
    client.write(Buffer.from([5, 2]));
    const login = await read();
    client.write(Buffer.from([1, login.equals(Buffer.from("\u0001\u0003ada\u0006s:cret")) ? 0 : 1]));
    const wanted = await read();
    const host = wanted.subarray(5, 5 + (wanted[4] ?? 0)).toString();
    const socket = connect(wanted.readUInt16BE(wanted.length - 2), host, () => {
      client.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]));
      socket.pipe(client).pipe(socket);
    });
  });
}

it.each([
  ["http", httpProxy],
  ["socks5", socksProxy],
])("gives an %s proxy the login, and nobody else", async (scheme, start) => {
  const site = await startSite({ "/a?b": "hello" });
  onTestFinished(site.close);
  // The name must reach the other proxy, as only that may know it.
  const url = site.url.replace("127.0.0.1", "localhost");
  const port = await listen(start());
  let given: { host: string; port: number } | null = null;
  const env = { TIDEWELL_BROWSER_PROXY_OFFICE_EAST: `${scheme}://ada:s%3Acret@127.0.0.1:${port}` };
  const proxy = new ProxyControl(
    () => ({
      setProxy: async (server) => {
        given = server;
      },
    }),
    env,
  );
  const shown = { server: `${scheme}://127.0.0.1:${port}`, bypass: [] };
  expect(await proxy.set({ name: "office east" })).toEqual(shown);
  expect(proxy.current).toEqual(shown);
  const forwarder = Object(given);
  expect(forwarder).toMatchObject({ scheme: "http", host: "127.0.0.1" });
  expect(forwarder.port).not.toBe(port);

  const plain = await new Promise<string>((resolve, reject) => {
    const options = {
      host: "127.0.0.1",
      port: forwarder.port,
      path: `${url}/a?b`,
      headers: { host: "x" },
    };
    request(options, async (answer) => resolve(Buffer.concat(await answer.toArray()).toString()))
      .on("error", reject)
      .end();
  });
  expect(plain).toBe("hello");
  const target = new URL(url).host;
  const tunnelled = await new Promise<string>((resolve, reject) => {
    request({ host: "127.0.0.1", port: forwarder.port, method: "CONNECT", path: target })
      .on("connect", (_, socket) => {
        socket.once("data", (data: Buffer) => resolve(data.toString()));
        socket.write(`GET /a?b HTTP/1.1\r\nHost: ${target}\r\n\r\n`);
      })
      .on("error", reject)
      .end();
  });
  expect(tunnelled).toContain("200 OK");

  expect(await proxy.set(null)).toBeNull();
  expect(given).toBeNull();
  await expect(proxy.set({ server: "ftp://a" })).rejects.toThrow("A proxy is");
  await expect(proxy.set({ name: "none" })).rejects.toThrow('no proxy named "none"');
});

it("ends its own way to a proxy that the browser didn't take", async () => {
  let port = 0;
  const setProxy = async (server: { port: number } | null) => {
    port = server?.port ?? 0;
    throw new Error("refused");
  };
  const proxy = new ProxyControl(() => ({ setProxy }));
  await expect(proxy.set({ server: "http://ada:secret@127.0.0.1:9" })).rejects.toThrow("refused");
  expect(proxy.current).toBeNull();
  await expect(once(connect(port, "127.0.0.1"), "connect")).rejects.toMatchObject({
    code: "ECONNREFUSED",
  });
});
