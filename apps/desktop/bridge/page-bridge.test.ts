import { EventEmitter, once } from "node:events";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { runInNewContext } from "node:vm";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { pageBridgeScript, pageLoadValues } from "../app/load-values.ts";
import { type AppWindow, type Bridge, createBridge, createWindow } from "../shell/index.ts";
import { type TestHost, testHost } from "../shell/shell.fixture.ts";

const distribution = {
  flavor: "public",
  appName: "Velmora",
  appIdentifier: "test.app",
  protocolScheme: "tidewell",
  requireSignin: false,
} as const;
const bootstrap = { baseUrl: "https://cloud.test", requireSignin: false, fromFile: false };
const workspaceStore = { readDesktopBootstrapConfigSync: () => bootstrap };

describe("the place of the built-in browser", () => {
  const box = { x: 1, y: 2, width: 300, height: 200 };

  /** Runs the script with a channel whose answers the test gives, in any order. */
  function load() {
    const sent: { name: string; args: unknown[]; answer(value: unknown): void; fail(): void }[] = [];
    const page = { zoom: 1, heard: 0 };
    const handlers = new Map<string, (value?: unknown) => void>();
    const events = new EventTarget();
    const scope: Record<string, unknown> = { window: events, CustomEvent };
    runInNewContext(
      `(${pageBridgeScript()})`,
      scope,
    )({
      call: (name: string, ...args: unknown[]) =>
        new Promise((answer, reject) => {
          sent.push({ name, args, answer, fail: () => reject(new Error("gone")) });
        }),
      on: (name: string, handler: () => void) => handlers.set(name, handler),
      values: pageLoadValues({ workspaceStore, distribution, env: {} }),
      zoomFactor: () => page.zoom,
    });
    const { browser } = Object(scope.__TIDEWELL_DESKTOP__);
    return { browser, sent, page, handlers, events };
  }

  it("is sent again only when it has changed", async () => {
    const { browser, sent, page } = load();
    void browser.show(box, "s");
    expect(await browser.setBounds({ ...box })).toBe(true);
    expect(sent.map(({ name, args }) => [name, ...args])).toEqual([
      ["tidewell:browser:show", { ...box, zoomFactor: 1 }, "s"],
    ]);
    void browser.show(box, "s");
    expect(sent).toHaveLength(2);
    page.zoom = 1.25;
    void browser.setBounds(box);
    expect(sent).toHaveLength(3);
    void browser.hide();
    void browser.setBounds(box);
    expect(sent).toHaveLength(5);
  });

  it("may be tried again after a refusal, which says nothing of a newer one", async () => {
    const { browser, sent } = load();
    const first = browser.setBounds(box);
    sent[0]?.answer(false);
    expect(await first).toBe(false);
    const second = browser.setBounds(box);
    sent[1]?.fail();
    await expect(second).rejects.toThrow("gone");
    const late = browser.setBounds(box);
    void browser.setBounds({ ...box, x: 9 });
    expect(sent).toHaveLength(4);
    sent[2]?.answer(false);
    await late;
    expect(await browser.setBounds({ ...box, x: 9 })).toBe(true);
  });

  it("is measured and sent anew once the page hears that it no longer holds", () => {
    const { browser, sent, handlers, events } = load();
    void browser.setBounds(box);
    events.addEventListener("tidewell:browser:bounds-invalidated", () => void browser.setBounds(box));
    handlers.get("tidewell:browser:bounds-invalidated")?.();
    expect(sent).toHaveLength(2);
  });
});

describe("the bridge in a page", () => {
  const body = `
    <main data-session-surface-id="s1">
      <a id=web href="HTTPS://Site.test/a?b#c">web</a>
      <a id=image href="https://site.test/"><img width=20 height=20 alt=""></a>
      <a id=download href="https://site.test/" download>file</a>
      <a id=edited href="https://site.test/" contenteditable>text</a>
    </main>
    <a id=outside href="https://site.test/">web</a> <a id=section href="#section">here</a>
    <p id=text>plain text</p> <input id=field> <p id=own data-native-context-menu-editable>editor</p>`;
  let host: TestHost;
  let window: AppWindow;
  let bridge: Bridge;
  /** What became of clicks: messages, what the page got to see, and what it left to the shell. */
  const outcomes = new EventEmitter();

  beforeAll(async () => {
    host = await testHost();
    const file = join(host.userData, "index.html");
    await writeFile(file, `<!doctype html><style>a, p { display: block }</style>${body}`);
    const home = pathToFileURL(file).href;
    window = await createWindow({ host, title: "App", width: 800, height: 600 });
    bridge = createBridge(window, { pages: [home], pageScript: pageBridgeScript() });
    bridge.setLoadValues(() => pageLoadValues({ workspaceStore, distribution, env: {} }));
    for (const name of ["link-route", "link-context-menu", "shortcut-focus"]) {
      bridge.handle(`tidewell:browser:${name}`, (_, value) => void outcomes.emit("one", name, value));
    }
    bridge.handle("tidewell:desktop:invoke", (_, type) => void outcomes.emit("one", `page ${type}`));
    window.page.on("context-menu", () => outcomes.emit("one", "native menu"));
    await window.page.load(home);
    await run(`addEventListener("click", (event) => {
      event.preventDefault();
      void __TIDEWELL_DESKTOP__.invokeDesktop("click");
    })`);
  });
  afterAll(() => host?.remove());

  const run = (script: string) => window.page.run(script);

  const place = async (selector: string) => {
    const [x, y] = Object(
      await run(
        `{ const { x, y } = document.querySelector("${selector}").getBoundingClientRect(); [x + 5, y + 5] }`,
      ),
    );
    return { x, y };
  };
  async function press(selector: string, button: "left" | "right", modifiers = 0) {
    const outcome = once(outcomes, "one");
    const point = await place(selector);
    for (const type of ["mousePressed", "mouseReleased"] as const) {
      await window.page.input.mouse({ type, ...point, button, clickCount: 1, modifiers });
    }
    return outcome;
  }

  it("offers every member in its order, and nothing that the page could change", async () => {
    expect(await run("Object.keys(__TIDEWELL_DESKTOP__).join(' ')")).toBe(
      "invokeDesktop automationRunner fileSystem shell system migration brandIcon dev nuke updater recovery browser " +
        "browserLogins terminal meta",
    );
    expect(await run("__TIDEWELL_DESKTOP__.meta")).toEqual({
      desktopBootstrap: bootstrap,
      distribution,
      initialDeepLinks: [],
      platform: "linux",
      version: process.versions.node,
      evalFatalBootstrapFailure: null,
    });
    expect(
      await run("__TIDEWELL_DESKTOP__.terminal.create = 1; typeof __TIDEWELL_DESKTOP__.terminal.create"),
    ).toBe("function");
    await expect(run("__TIDEWELL_DESKTOP__.updater.getChannel()")).rejects.toThrow("No handler registered");
  });

  it("sends clicks on links of the web to the browser, with their conversation", async () => {
    expect(await press("#web", "left")).toEqual([
      "link-route",
      { url: "https://site.test/a?b#c", sessionId: "s1" },
    ]);
    expect(await press("#outside", "left")).toEqual([
      "link-route",
      { url: "https://site.test/", sessionId: null },
    ]);
    for (const selector of ["#section", "#download", "#edited", "#text"]) {
      expect(await press(selector, "left")).toEqual(["page click"]);
    }
    const SHIFT = 8;
    expect(await press("#web", "left", SHIFT)).toEqual(["page click"]);
    const untrusted = once(outcomes, "one");
    await run("document.querySelector('#web').click()");
    expect(await untrusted).toEqual(["page click"]);
  });

  it("keeps right clicks on links, and leaves texts and images to the desktop's menu", async () => {
    await run("getSelection().removeAllRanges()");
    expect(await press("#web", "right")).toEqual([
      "link-context-menu",
      { url: "https://site.test/a?b#c", sessionId: "s1", point: await place("#web") },
    ]);
    await run(`addEventListener("contextmenu", (event) => {
      event.preventDefault();
      void __TIDEWELL_DESKTOP__.invokeDesktop("menu");
    })`);
    for (const selector of ["#image", "#field", "#edited"]) {
      expect(await press(selector, "right")).toEqual(["native menu"]);
    }
    for (const selector of ["#own", "#text"]) expect(await press(selector, "right")).toEqual(["page menu"]);
    await run("getSelection().selectAllChildren(document.querySelector('#text'))");
    expect(await press("#text", "right")).toEqual(["native menu"]);
  });

  it("tells which browser tab has the keyboard", async () => {
    const heard: unknown[] = [];
    outcomes.on("one", (...outcome) => heard.push(outcome));
    await run(`{
      const surface = document.createElement("section");
      surface.dataset.browserTabId = "t1";
      surface.innerHTML = "<input><input>";
      document.body.append(surface);
      const [one, two] = surface.children;
      for (const field of [one, two, document.querySelector("#field")]) field.focus();
      __TIDEWELL_DESKTOP__.invokeDesktop("end");
    }`);
    expect(heard).toEqual([["shortcut-focus", "t1"], ["shortcut-focus", null], ["page end"]]);
  });
});
