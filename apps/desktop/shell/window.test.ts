/*
 * Drives real windows of the app through their page, their input and the DevTools protocol, and
 * checks what window and page report back. Most tests share one window, which shows a local file
 * whose links lead to a small site. Titles, shortcuts, scripts and listeners that a test leaves
 * behind therefore stay for the next ones. Tests that close a window make their own. Those that
 * expect no hits on the site rely on no earlier test having fetched from it, so the order matters.
 */
import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from "vitest";
import { type Site, startSite, type TestHost, testHost } from "./shell.fixture.ts";
import { type AppWindow, createWindow } from "./window.ts";

let host: TestHost;
let site: Site;
let window: AppWindow;

beforeAll(async () => {
  // Port 0 lets the system pick a free port, so parallel runs don't collide. The last test reads
  // the chosen one from a file.
  host = await testHost({ "remote-debugging-port": "0" });
  site = await startSite({ "/next": "<title>Next</title>" });
  const home = join(host.userData, "index.html");
  const page = `<title>Page's own</title><body>
    <a id=blank target=_blank href="${site.url}/popup">new</a> <a id=plain href="${site.url}/away">away</a>
    <a id=mail href="mailto:a@b.example">mail</a> <input id=field value=word>`;
  await writeFile(home, page);
  window = await createWindow({ host, title: "Velmora", width: 900, height: 650 });
  await window.page.load(pathToFileURL(home).href);
  await window.show();
});

afterAll(async () => {
  // If `beforeAll` failed early, these are still undefined. Without the question marks a second
  // error would hide the first.
  site?.close();
  await host?.remove();
});

/**
 * Runs a script as if the user had just clicked, which Chromium wants before it lets a page open
 * windows.
 */
const run = (script: string) => window.page.run(script, { userGesture: true });

/**
 * The default code fits letters only: "b" gives "KeyB". For another key, pass the code, as "+"
 * does with "Equal". `modifiers` is the protocol's bit mask, where 2 is Ctrl and 8 is Shift.
 */
async function press(key: string, modifiers: number, code = `Key${key.toUpperCase()}`): Promise<void> {
  await window.page.input.key({ type: "rawKeyDown", key, code, modifiers });
  await window.page.input.key({ type: "keyUp", key, code, modifiers });
}

describe("an app window", () => {
  it("has the app's size and title, whatever the page says", async () => {
    expect(await run("[innerWidth, innerHeight]")).toEqual([900, 650]);
    await run("document.title = 'Mine'");
    await expect.poll(() => run("document.title")).toBe("Velmora");
    window.setTitle("Acme");
    // `setTitle` returns before the page has been told, so the title is polled.
    await expect.poll(() => run("document.title")).toBe("Acme");
    // Documents return titles without repeated blanks.
    window.setTitle("Acme  Work\nday");
    await expect.poll(() => run("document.title")).toBe("Acme Work day");
  });

  it("minimises, fills the screen and restores", async () => {
    await window.minimize();
    expect(await window.state()).toBe("minimized");
    // Goes from minimized to maximized, which `setState` can only do by way of "normal".
    await window.setState("maximized");
    expect(await window.state()).toBe("maximized");
    await window.restore();
    expect(await window.state()).toBe("normal");
  });

  it("tells of the user's wish to close it, and takes neither a reload nor the app's own closing for one", async () => {
    const other = await createWindow({ host, title: "Other", width: 500, height: 400 });
    await other.page.load(window.page.url);
    const wishes: string[] = [];
    // The handler changes what closing means: without one, `closeByUser` would close the window at
    // once.
    other.on("close-wish", () => wishes.push("close"));
    // Chromium asks the page before a reload as it does before a close. Both kinds of reload, from
    // outside and by the page, must get through without counting as a wish.
    for (const reload of [() => other.page.reload(), () => other.page.run("location.reload()")]) {
      // Listen before the reload starts, or its event could be missed.
      const loaded = other.page.next("loaded");
      await reload();
      await loaded;
    }
    expect(wishes).toEqual([]);
    // What the window's own button does. Nobody has clicked into the window yet.
    await other.page.send("Page.close");
    await expect.poll(() => wishes).toEqual(["close"]);
    // Emits the wish directly, without asking Chromium. It is the second one, and the window still
    // stands.
    await other.closeByUser();
    expect([wishes.length, other.destroyed]).toEqual([2, false]);
    // `close` marks the window as closing first, so the page's question is answered with yes and
    // the count stays at 2.
    await other.close();
    expect([wishes.length, other.destroyed]).toEqual([2, true]);
  });

  it("keeps its page when a navigation is refused, and nothing reaches the site", async () => {
    const asked: string[] = [];
    const off = window.page.on("will-navigate", ({ url, refuse }) => {
      asked.push(url);
      refuse();
    });
    // A new document would not have this variable. Finding it at the end proves that the first one
    // was never replaced.
    await run("globalThis.alive = true");
    // The address of each way differs from the one before, so the poll can't be satisfied by an
    // old entry. A form sent by GET without fields ends in "?", and a blob's address is random
    // after its scheme.
    const ways: [string, string][] = [
      ["document.querySelector('#plain').click()", `${site.url}/away`],
      [`location.href = "${site.url}/script"`, `${site.url}/script`],
      [
        `Object.assign(document.body.appendChild(document.createElement("form")), { action: "${site.url}/form" }).submit()`,
        `${site.url}/form?`,
      ],
      ["document.querySelector('#mail').click()", "mailto:a@b.example"],
      ["location.href = URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))", "blob:"],
    ];
    for (const [script, url] of ways) {
      // `void 0` makes the result undefined, so that nothing the script yields has to be passed
      // back.
      await run(`${script}; void 0`);
      await expect.poll(() => asked.at(-1)).toContain(url);
    }
    // Otherwise this listener would go on refusing navigations in later tests.
    off();
    expect(await run("alive")).toBe(true);
    expect(site.hits).toEqual([]);
  });

  it("asks about a navigation also while its page still loads", async () => {
    // The image is never answered, so the document is parsed but doesn't finish loading.
    const slow = await startSite({ "/": "<p id=shown>Here</p><img src=/never>", "/never": () => {} });
    const other = await createWindow({ host, title: "Other", width: 400, height: 300 });
    const asked: string[] = [];
    other.page.on("will-navigate", ({ url, refuse }) => {
      asked.push(url);
      refuse();
    });
    // Not awaited here, as the load can't finish. The handler is attached at once because closing
    // the window may make it fail.
    const loading = other.page.load(slow.url).catch(() => {});
    await expect.poll(() => other.page.run("document.querySelector('#shown') !== null")).toBe(true);
    await other.page.run(`location.href = "${slow.url}/away"; void 0`, { userGesture: true });
    await expect.poll(() => asked).toEqual([`${slow.url}/away`]);
    await other.close();
    slow.close();
    await loading;
  });

  it("opens no windows for its page, tells what was wanted, and the page lives on", async () => {
    const ways = [
      `open("${site.url}/popup")`,
      "document.querySelector('#blank').click()",
      `document.querySelector('#plain').dispatchEvent(new MouseEvent("click", { ctrlKey: true, bubbles: true, cancelable: true }))`,
    ];
    for (const script of ways) {
      const wanted = window.page.next("new-window");
      await run(`${script}; void 0`);
      expect((await wanted).url).toMatch(/\/(popup|away)$/);
      expect(await run("1 + 1")).toBe(2);
    }
    expect(site.hits).toEqual([]);
  });

  it("takes its shortcuts and the browser's from the page only when the page leaves them", async () => {
    window.setShortcuts({ sidebar: "CommandOrControl+B", "zoom-in": "CommandOrControl+Plus" });
    const heard: string[] = [];
    window.on("shortcut", (name) => heard.push(name));
    await run(`globalThis.keys = []; addEventListener("keydown", (event) => {
      keys.push(event.key);
      if (event.key === "b" && globalThis.busy) event.preventDefault();
    })`);
    await press("b", 2);
    // 2 | 8 is Ctrl with Shift, as "+" needs Shift on a US keyboard. The shortcut must match
    // although its accelerator doesn't name Shift.
    await press("+", 2 | 8, "Equal");
    await press("n", 2);
    await run("globalThis.busy = true");
    await press("b", 2);
    // The page sees all four presses. Ctrl+N is none of the app's shortcuts, and the second Ctrl+B
    // was prevented by the page, so only two names are heard.
    expect(await run("keys")).toEqual(["b", "+", "n", "b"]);
    expect(heard).toEqual(["sidebar", "zoom-in"]);
  });

  it("tells of right clicks that the page leaves alone", async () => {
    const click = async (selector: string) => {
      // The point lies 3 pixels inside the element's corner. `Object` only loosens the type of the
      // result.
      const { x, y } = Object(
        await run(
          `(({ x, y }) => ({ x: x + 3, y: y + 3 }))(document.querySelector("${selector}").getBoundingClientRect())`,
        ),
      );
      await window.page.input.mouse({ type: "mousePressed", x, y, button: "right", clickCount: 1 });
      await window.page.input.mouse({ type: "mouseReleased", x, y, button: "right", clickCount: 1 });
    };
    await run(
      `document.querySelector("#mail").addEventListener("contextmenu", (event) => event.preventDefault())`,
    );
    // One promise spans both clicks and takes the first event. If the prevented click on the mail
    // link were told, its link address would fail the match below.
    const told = window.page.next("context-menu");
    await click("#mail");
    await click("#field");
    expect(await told).toMatchObject({ isEditable: true, linkUrl: "", editFlags: { canPaste: true } });
    const link = window.page.next("context-menu");
    await click("#plain");
    expect(await link).toMatchObject({ isEditable: false, linkUrl: `${site.url}/away` });
  });

  it("hears of right clicks before its page does, also after its shortcuts have changed", async () => {
    const source = `addEventListener("contextmenu", (event) => event.stopImmediatePropagation(), true)`;
    // Stops the event in the capture phase, so a listener that is added to the window later never
    // hears it. Changing shortcuts replaces the window's script, which must keep its place before
    // this one.
    window.page.setScript("page's own", { world: "page", source });
    window.setShortcuts({ other: "CommandOrControl+J" });
    // `load` waits until the browser has the scripts.
    await window.page.load(window.page.url);
    const told = window.page.next("context-menu");
    for (const type of ["mousePressed", "mouseReleased"] as const)
      await window.page.input.mouse({ type, x: 5, y: 5, button: "right", clickCount: 1 });
    // There is no assertion: if the event never comes, the test times out.
    await told;
  });

  it("takes no wish for a window from what is embedded in its page, and gives that no way around its policy", async () => {
    const wanted: string[] = [];
    window.page.on("new-window", ({ url }) => wanted.push(url));
    await run(`new Promise((loaded) => {
      const frame = document.createElement("iframe");
      frame.src = "${site.url}/next";
      frame.onload = () => loaded();
      document.body.append(frame);
    })`);
    // The fallback can't hide a missing frame: the main frame's `open` calls would raise the count
    // of wishes above 1.
    const frame = window.page.frames.find(({ url }) => url.endsWith("/next")) ?? window.page.mainFrame;
    // Counts bare TCP connections, as a preconnect opens a socket without sending a request.
    let connections = 0;
    const other = createServer(() => connections++).listen(0, "127.0.0.1");
    onTestFinished(() => void other.close());
    await once(other, "listening");
    const address = JSON.stringify(`http://127.0.0.1:${Object(other.address()).port}`);
    await window.page.runInFrame(
      frame,
      `document.head.append(Object.assign(document.createElement("link"), { rel: "preconnect", href: ${address} }))`,
    );
    // The script's result is its last expression, "undefined" where the frame has no WebRTC.
    const open = `open("${site.url}/popup"); open("mailto:a@b.example"); typeof RTCPeerConnection`;
    expect(await window.page.runInFrame(frame, open, { userGesture: true })).toBe("undefined");
    // This wish of the page itself must arrive. Waiting for it gives wrongly passed wishes of the
    // frame time to show up in the count.
    await run(`open("${site.url}/own"); void 0`);
    await expect.poll(() => wanted).toContain(`${site.url}/own`);
    expect([wanted.length, connections]).toEqual([1, 0]);
  });

  it("stands beside others, and can be found through the DevTools port that a test asks for", async () => {
    const second = await createWindow({ host, title: "Second", width: 300, height: 200 });
    await second.page.load(`${site.url}/next`);
    // Chromium writes the port on the first line of this file.
    const [port] = (await readFile(join(host.userData, "web/app/DevToolsActivePort"), "utf8")).split("\n");
    const targets = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json();
    expect(targets).toContainEqual(expect.objectContaining({ type: "page", url: `${site.url}/next` }));
    const closed = second.next("closed");
    await second.close();
    await closed;
    // Closing one window must leave the other alone, though both belong to the same host.
    expect([second.destroyed, window.destroyed]).toEqual([true, false]);
  });
});
