import { createHash } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, it, onTestFinished } from "vitest";
import { startSite } from "../shell/shell.fixture.ts";
import { startBrowser } from "./browser.fixture.ts";

/** Stands for a listener of the app, and writes down every request. */
async function startOwnListener() {
  const hits: string[] = [];
  const server = createServer((request, response) => {
    hits.push(request.url ?? "");
    response.writeHead(200, { "access-control-allow-origin": "*" }).end("token");
  });
  server.on("upgrade", (request, socket) => {
    hits.push(request.url ?? "");
    socket.destroy();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  return { hits, port };
}

it("no site reaches the app's own ports, by no name and on no way", async () => {
  const { hits, port } = await startOwnListener();
  const site = await startSite({
    "/": "<title>Site</title><body>",
    "/away": (_, response) => response.writeHead(302, { location: `http://localhost:${port}/away` }).end(),
    "/worker.js": (_, response) =>
      response.writeHead(200, { "content-type": "text/javascript" }).end(`
        onmessage = ({ source }) =>
          fetch("http://127.0.0.1:${port}/worker").then(() => source.postMessage("got"), () => source.postMessage("no"));`),
  });
  const { remove, panel, ownPorts } = await startBrowser();
  onTestFinished(async () => {
    site.close();
    await remove();
  });
  ownPorts.set(port);
  const tab = await panel.createTab(site.url, "one");
  await expect.poll(() => tab.title).toBe("Site");
  const run = (script: string) => tab.page?.run(script);
  const asked = (address: string) => run(`fetch("${address}").then((answer) => answer.text(), () => "no")`);
  for (const name of ["127.0.0.1", "localhost", "any.localhost", "[::ffff:127.0.0.1]", "0.0.0.0"]) {
    expect(await asked(`http://${name}:${port}/`)).toBe("no");
  }
  expect(await asked("/away")).toBe("no");
  expect(
    await run(`new Promise((resolve) => {
      const socket = new WebSocket("ws://127.0.0.1:${port}/socket");
      socket.onopen = () => resolve("open");
      socket.onerror = () => resolve("no");
    })`),
  ).toBe("no");
  await run(`new Promise((resolve) => {
    const frame = document.createElement("iframe");
    frame.onload = resolve;
    frame.src = "/away";
    document.body.append(frame);
  })`);
  expect(
    await run(`new Promise(async (resolve) => {
      navigator.serviceWorker.onmessage = ({ data }) => resolve(data);
      const { active, installing } = await navigator.serviceWorker.register("/worker.js");
      await navigator.serviceWorker.ready;
      (active ?? installing).postMessage("");
    })`),
  ).toBe("no");
  panel.navigate(`http://localhost:${port}/page`);
  await expect.poll(() => tab.page?.url).toContain("chrome-error:");
  expect(hits).toEqual([]);
  // The port is blocked only while it belongs to the app.
  ownPorts.set(port + 1);
  // The window learns only after a moment that the port is free.
  await expect
    .poll(() => {
      panel.navigate(`http://localhost:${port}/page`);
      return hits;
    })
    .toContain("/page");
});

it("asks the organisation about everything that a page sends, where that is enforced", async () => {
  const WORKER = `onmessage = async ({ data }) => {
    const answered = await fetch(data.fetched).then((answer) => answer.text(), () => "refused");
    const socket = new WebSocket(data.socket);
    socket.onerror = () => postMessage([answered, "refused"]);
  }`;
  const site = await startSite({
    "/": "<title>Shop</title><body>",
    "/allowed": "yes",
    "/blocked": "no",
    "/worker.js": (_, response) => response.writeHead(200, { "content-type": "text/javascript" }).end(WORKER),
  });
  const sockets = await startSocketServer();
  const asked: unknown[] = [];
  const { remove, panel } = await startBrowser({
    isPolicyEnforced: true,
    checkPolicy: async ({ url, method, hasUpload }) => {
      asked.push([url.replace(site.url, "").replace(sockets.url, "ws:"), method, hasUpload]);
      if (url.includes("/blocked")) throw new Error("denied");
    },
  });
  onTestFinished(async () => {
    site.close();
    await remove();
  });
  const tab = await panel.createTab(site.url, "one");
  await expect.poll(() => tab.title).toBe("Shop");
  const run = (script: string) => tab.page?.run(script);
  const post = (path: string) =>
    run(`fetch("${path}", { method: "POST", body: "a" }).then((answer) => answer.text(), () => "refused")`);
  expect([await post("/allowed"), await post("/blocked")]).toEqual(["yes", "refused"]);
  const connect = (path: string) =>
    run(`new Promise((resolve) => {
      const socket = new WebSocket("${sockets.url}${path}");
      socket.onopen = () => resolve("open");
      socket.onerror = () => resolve("refused");
    })`);
  expect(await Promise.all([connect("/allowed"), connect("/blocked")])).toEqual(["open", "refused"]);
  const fromWorker = { fetched: `${site.url}/blocked-worker`, socket: `${sockets.url}/blocked-worker` };
  expect(
    await run(`new Promise((resolve) => {
      const worker = new Worker("/worker.js");
      worker.onmessage = ({ data }) => resolve(data);
      worker.postMessage(${JSON.stringify(fromWorker)});
    })`),
  ).toEqual(["refused", "refused"]);
  panel.navigate(`${site.url}/blocked`);
  await expect.poll(() => tab.page?.url).toContain("chrome-error:");
  expect(asked).toEqual(
    expect.arrayContaining([
      ["/", "GET", false],
      ["/blocked", "POST", true],
      ["ws:/allowed", "GET", false],
    ]),
  );
  expect(site.hits).not.toContain("/blocked");
  expect(site.hits).not.toContain("/blocked-worker");
  expect(sockets.hits).toEqual(["/allowed"]);
});

async function startSocketServer() {
  const hits: string[] = [];
  const server = createServer();
  server.on("upgrade", (request, socket) => {
    hits.push(request.url ?? "");
    const key = `${request.headers["sec-websocket-key"]}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`;
    const accept = createHash("sha1").update(key).digest("base64");
    const head = ["HTTP/1.1 101 -", "Connection: Upgrade", "Upgrade: websocket"];
    socket.on("error", () => {});
    socket.write([...head, `Sec-WebSocket-Accept: ${accept}`, "", ""].join("\r\n"));
    onTestFinished(() => void socket.destroy());
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  return { hits, url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}` };
}
