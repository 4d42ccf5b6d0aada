import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { type Bridge, createBridge, type Sender } from "./bridge.ts";
import { type Site, startSite, type TestHost, testHost } from "./shell.fixture.ts";
import { type AppWindow, createWindow } from "./window.ts";

// Exposes the channel itself, for the tests to use. An app would build its own object here.
const pageScript = `(road) => { globalThis.road = road; }`;

let host: TestHost;
let site: Site;
let home: string;
let window: AppWindow;
let bridge: Bridge;
let loads = 0;

beforeAll(async () => {
  host = await testHost();
  site = await startSite({ "/": "<title>Elsewhere</title>", "/frame": "in a frame" });
  const file = join(host.userData, "index.html");
  await writeFile(
    file,
    `<title>Page</title><input type=file><iframe src="${site.url}/frame"></iframe><iframe></iframe>`,
  );
  home = pathToFileURL(file).href;
  window = await createWindow({ host, title: "App", width: 800, height: 600 });
  bridge = createBridge(window, { pages: [home], pageScript });
  bridge.setLoadValues(() => ({ loads: ++loads }));
  bridge.handle("echo", (_sender: Sender, ...args) => args);
  bridge.handle("fail", () => {
    throw new TypeError("not today");
  });
  await window.page.load(`${home}#start`);
});

afterAll(async () => {
  site?.close();
  await host?.remove();
});

const run = (script: string) => window.page.run(script);

describe("the bridge", () => {
  it("tells the page's zoom, also on another display", async () => {
    await window.page.setSize(900, 600, 2);
    expect(await run("devicePixelRatio")).toBe(2);
    await expect.poll(() => run("road.zoomFactor()")).toBe(1);
    await window.page.setZoom(1.5);
    await expect.poll(() => run("road.zoomFactor()")).toBe(1.5);
    await window.page.setZoom(1);
  });

  it("carries calls, whatever their size, and events until they are unsubscribed", async () => {
    expect(
      await run(`(async () => {
        const [bytes, date, nothing] = await road.call("echo", new Uint8Array(3e6).fill(7), new Date(5), undefined);
        return [bytes.length, bytes.every((byte) => byte === 7), date.getTime(), nothing === undefined];
      })()`),
    ).toEqual([3e6, true, 5, true]);
    await run(
      "globalThis.heard = []; globalThis.off = road.on('news', (value) => heard.push(value)); void 0",
    );
    bridge.emit("news", { n: 1 });
    await run("road.call('echo')");
    await run("off()");
    bridge.emit("news", { n: 2 });
    await run("road.call('echo')");
    expect(await run("heard")).toEqual([{ n: 1 }]);
  });

  it("hands on the message of a failure, and names what nobody handles", async () => {
    await expect(run("road.call('fail')")).rejects.toThrow(/^not today$/);
    await expect(run("road.call('constructor')")).rejects.toThrow('No handler registered for "constructor"');
    await expect(run("road.call('echo', () => 1)")).rejects.toThrow("An argument could not be copied.");
  });

  it("tells who asks", async () => {
    const asked = new Promise<Sender>((resolve) => bridge.handle("who", resolve));
    await run("road.call('who')");
    expect(await asked).toMatchObject({ window, frame: { url: `${home}#start` } });
  });

  it("gives every document fresh values, also when the page loads itself again", async () => {
    for (let round = 0; round < 5; round++) {
      const loaded = window.page.next("loaded");
      await run("void setTimeout(() => location.reload())");
      await loaded;
      expect(await run("road.values")).toEqual({ loads });
    }
  });

  it("knows the path of a chosen file while the page's script goes on", async () => {
    const path = join(host.userData, "chosen.txt");
    await writeFile(path, "x");
    const { result } = await window.page.send("Runtime.evaluate", {
      expression: "document.querySelector('input')",
    });
    await window.page.send("DOM.setFileInputFiles", {
      files: [path],
      objectId: Reflect.get(Object(result), "objectId"),
    });
    expect(
      await run("[road.pathOf(document.querySelector('input').files[0]), road.pathOf(new File([], 'x'))]"),
    ).toEqual([path, ""]);
  });

  it("is not there for frames, nor for other pages in the window", async () => {
    const traces = `Object.getOwnPropertyNames(globalThis).filter((name) => /^(tw[0-9a-f]{24}|road|toShell|shell)$/.test(name))`;
    expect(await run(traces)).toEqual(["road"]);
    const frames = window.page.frames.slice(1);
    expect(frames).toHaveLength(2);
    for (const frame of frames) expect(await window.page.runInFrame(frame, traces)).toEqual([]);
    await window.page.load(`${site.url}/`);
    expect([await run(traces), bridge.emit("news")]).toEqual([[], false]);
    await window.page.load(home);
    expect([await run(traces), bridge.emit("news")]).toEqual([["road"], true]);
  });

  it("hears nobody but the app's page, even with its function stolen", async () => {
    const thief = await createWindow({ host, title: "Thief", width: 400, height: 300 });
    const steal = `{
      const mark = Object.getOwnPropertyNames(globalThis).find((name) => /^tw\\w{24}$/.test(name));
      const send = globalThis[mark];
      globalThis.use = (id) => {
        console.debug(mark, () => {});
        send(id + ' 0 {"name":"secret","args":[]}');
      };
    }`;
    thief.page.setScript("thief", { world: "page", source: steal });
    const heard: unknown[] = [];
    createBridge(thief, { pages: [home], pageScript }).handle("secret", ({ page }) => heard.push(page.url));
    await thief.page.load(home);
    await thief.page.run("use(1000)");
    // A frame that shows the app's page is refused all the same.
    await thief.page.run(`new Promise((loaded) => {
      document.body.append(Object.assign(document.createElement("iframe"), { src: "?inner", onload: () => loaded() }));
    })`);
    const frame = thief.page.frames.find(({ url }) => url === `${home}?inner`);
    if (!frame) throw new Error("No frame");
    await thief.page.runInFrame(frame, "use(999)");
    await thief.page.load(`${site.url}/`);
    await thief.page.run("use(1001)");
    expect(heard).toEqual([home]);
    await thief.close();
  });
});
