/*
 * Drives the shell's pages and partitions through a running browser, with local servers as the
 * sites they visit. One host, one site and one partition are set up for the whole run, and a small
 * helper opens a page of that partition at a path of the site. What a test changes in the
 * partition, such as its zoom, proxy, certificate handler or cookies, lasts into later tests
 * unless it is undone, so their order matters. Tests that need other switches or another
 * environment make a host of their own. Waits for events begin before the action that causes them,
 * since an event that has passed isn't told again.
 */
import { readFile } from "node:fs/promises";
import { createServer } from "node:https";
import { type AddressInfo, createServer as createBus } from "node:net";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { cert, key } from "./certificate.fixture.ts";
import { openPartition } from "./open-partitions.ts";
import type { Page } from "./page.ts";
import type { Partition } from "./partition.ts";
import { type Site, startSite, type TestHost, testHost } from "./shell.fixture.ts";

let host: TestHost;
let site: Site;
let browser: Partition;

// The host comes first because the partition is kept under it. Opening the partition starts no
// browser yet; the first page does that.
beforeAll(async () => {
  host = await testHost();
  browser = openPartition("persist:tidewell-browser", host);
  // A string is served as the body of its path, while a function writes its own answer. `/outer`
  // has a frame of the same site and a sandboxed one, whose origin is opaque. `/away` redirects to
  // a scheme that the browser can't show. `/moved` puts `x-step` on the redirect alone, so a test
  // can tell its headers from those of `/other`.
  site = await startSite({
    "/": "<title>Home</title><a id=mail href='mailto:a@b.example'>mail</a>",
    "/other": "<title>Other</title>",
    "/outer": `<title>Outer</title><iframe src="/other"></iframe><iframe sandbox srcdoc="x"></iframe>`,
    "/away": (_request, response) => response.writeHead(302, { location: "tidewell://open/1" }).end(),
    "/moved": (_request, response) => response.writeHead(302, { location: "/other", "x-step": "1" }).end(),
    "/document.pdf": (_request, response) =>
      response.writeHead(200, { "content-type": "application/pdf" }).end(`%PDF-1.4
        1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
        2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
        3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 9 9]>> endobj
        trailer <</Root 1 0 R>>`),
    "/file": (_request, response) =>
      response.writeHead(200, { "content-disposition": "attachment; filename=notes.txt" }).end("notes"),
  });
});

afterAll(async () => {
  // Both may still be unset here if the setup failed halfway, hence the optional calls.
  site?.close();
  await host?.remove();
});

/**
 * Gives a new page of the shared partition, already loaded, and rejects if the load fails. The
 * path needs its leading slash, as `site.url` ends without one. Closing the page is up to the
 * caller.
 */
async function open(path: string): Promise<Page> {
  const page = await browser.createPage();
  await page.load(site.url + path);
  return page;
}

describe("a page of the built-in browser", () => {
  it("loads, runs scripts, steps through its history", async () => {
    const page = await open("/");
    // The promise is awaited before its value is returned. `toEqual` takes an undefined property
    // for an absent one, so this holds whether or not `empty` comes through.
    expect(await page.run("Promise.resolve({ title: document.title, empty: undefined })")).toEqual({
      title: "Home",
    });
    await expect(page.run("missing.thing")).rejects.toThrow("missing is not defined");
    await page.load(`${site.url}/other`);
    expect(await page.history()).toEqual({ canGoBack: true, canGoForward: false });
    const back = page.next("navigated");
    expect(await page.go(-1)).toBe(true);
    expect(await back).toEqual({ url: `${site.url}/`, inPlace: false });
    // The step before has led back to the first entry of the history, so there is nothing further
    // back.
    expect(await page.go(-1)).toBe(false);
    // Only the prefix of the error is checked, so the test doesn't depend on which network error
    // the browser picks for this port.
    await expect(page.load("http://127.0.0.1:1/")).rejects.toThrow("net::ERR");
    await page.close();
    expect(page.destroyed).toBe(true);
  });

  it("tells of addresses for other programs, and stays where it is", async () => {
    const page = await open("/");
    for (const [script, url] of [
      ["document.querySelector('#mail').click()", "mailto:a@b.example"],
      ["location.href = 'tidewell://open/2'", "tidewell://open/2"],
      ["location.href = '/away'", "tidewell://open/1"],
    ] as const) {
      const asked = new Promise((resolve) => {
        const off = page.on("will-navigate", (navigation) => {
          if (navigation.url !== url) return;
          off();
          resolve(url);
        });
      });
      await page.run(script, { userGesture: true });
      await asked;
      // The title shows that the document has stayed, which the next round needs too, as it starts
      // from the same page.
      expect(await page.run("document.title")).toBe("Home");
    }
    await page.close();
  });

  it("keeps its frames, runs scripts apart in each, and knows who speaks", async () => {
    const elsewhere = site.url.replace("127.0.0.1", "localhost");
    const page = await browser.createPage({
      scripts: {
        probe: {
          world: "probe",
          source: `shell.on("where", () => location.href); shell.send("here", location.href); globalThis.seen = 1`,
        },
      },
    });
    const heard: string[] = [];
    page.on("message", ({ frame, world, name, value }) => {
      // Keeps a message only if the address that the script sent is that of the frame named as its
      // sender. A message credited to the wrong frame would thus be missing below.
      if (frame.url === value) heard.push(`${world} ${name} ${value}`);
    });
    await page.load(`${site.url}/outer`);
    // The promise settles with the load event of the frame. The empty `then` drops that event,
    // which is of no use as plain data.
    await page.run(`new Promise((loaded) => {
      const frame = document.createElement("iframe");
      frame.src = "${elsewhere}/other";
      frame.onload = loaded;
      document.body.append(frame);
    }).then(() => {})`);
    const [main, same, sandboxed, foreign] = page.frames;
    expect(page.frames.map(({ url, origin }) => [url, origin])).toEqual([
      [`${site.url}/outer`, site.url],
      [`${site.url}/other`, site.url],
      ["about:srcdoc", "null"],
      [`${elsewhere}/other`, elsewhere],
    ]);
    if (!main || !same || !sandboxed || !foreign) throw new Error("A frame is missing");
    expect(main.children).toEqual([same, sandboxed, foreign]);
    // The probe has set `seen` and used `shell` in this very frame, but in its own world. The
    // page's world must see neither.
    expect(await page.runInFrame(foreign, "[location.origin, typeof shell, typeof seen]")).toEqual([
      elsewhere,
      "undefined",
      "undefined",
    ]);
    expect(await page.tell("probe", "where", null, foreign)).toBe(foreign.url);
    expect(heard).toContain(`probe here ${foreign.url}`);
    // The main frame isn't among the `iframe` elements, so index 2 here is `page.frames[3]`, the
    // foreign one. Three of the four frames remain.
    await page.run("document.querySelectorAll('iframe')[2].remove()");
    expect([foreign.detached, page.frames.length]).toEqual([true, 3]);
    await expect(page.runInFrame(foreign, "1")).rejects.toThrow("The frame is gone");
    await page.close();
  });

  it("gives up what it asked of a frame whose outer frame goes", async () => {
    const page = await open("/");
    const addFrame = (host: string) => `new Promise((loaded) => {
      const frame = document.createElement("iframe");
      frame.src = "${site.url.replace("127.0.0.1", host)}/other";
      frame.onload = loaded;
      document.body.append(frame);
    }).then(() => {})`;
    await page.run(addFrame("localhost"));
    await page.runInFrame(page.frames[1] ?? page.mainFrame, addFrame("inner.localhost"));
    const [, , innermost] = page.frames;
    expect(innermost?.url).toContain("inner.localhost");
    // This promise never settles by itself, so the answer can end only by the loss of the frame.
    const answer = page.runInFrame(innermost ?? page.mainFrame, "new Promise(() => {})");
    // The expectation is attached before the page leaves. Otherwise the rejection could arrive
    // with no handler and count as an unhandled error of the run.
    const isGivenUp = expect(answer).rejects.toThrow("the page is gone");
    await page.load(`${site.url}/other`);
    await isGivenUp;
    await page.close();
  });

  it("has a zoom that outlives a reload", async () => {
    const page = await open("/");
    // The zoom belongs to the whole partition and isn't set back, so pages of later tests have it
    // as well.
    await page.setZoom(1.5);
    expect(await page.run("devicePixelRatio")).toBe(1.5);
    const loaded = page.next("loaded");
    await page.reload();
    await loaded;
    // Polls because the zoom may reach the new document a little after `loaded`.
    await expect.poll(() => page.run("devicePixelRatio")).toBe(1.5);
    await page.close();
  });

  it("answers a site's questions even when nobody listens, and hands them on when someone does", async () => {
    const page = await open("/");
    expect(await page.run("[confirm('Sure?'), prompt('Name?')]")).toEqual([false, null]);
    // These features are switched off, as their questions would open where nobody sees them.
    const asking = [
      "PublicKeyCredential",
      "IdentityCredential",
      "DigitalCredential",
      "EyeDropper",
      "showOpenFilePicker",
    ];
    // In an insecure context the value would be `false` and fail the comparison. The empty list
    // therefore can't come from features that are missing merely for want of a secure context.
    expect(
      await page.run(`isSecureContext && ${JSON.stringify(asking)}.filter((name) => name in globalThis)`),
    ).toEqual([]);
    expect(await page.run("'getDisplayMedia' in navigator.mediaDevices")).toBe(false);
    // The text matters to the prompt alone: it returns "prompt x", while the confirm returns true.
    // `answer` is called apart from its dialog, so it must work without `this`.
    page.on("dialog", ({ kind, defaultText, answer }) => answer(true, `${kind} ${defaultText}`));
    expect(await page.run("[confirm('Sure?'), prompt('Name?', 'x')]")).toEqual([true, "prompt x"]);
    await page.close();
  });

  it("offers no print of a document, and keeps it when it is to be printed all the same", async () => {
    const page = await open("/document.pdf");
    // `Object` turns a frame that isn't there yet into an empty object and leaves a real one as it
    // is. The polls below catch the failure that follows and try again.
    const inFrame = (at: number, script: string) => page.runInFrame(Object(page.frames[at]), script);
    // Walks down through nested shadow roots: from the document to `pdf-viewer`, from its shadow
    // root to `viewer-toolbar`, and from that one's to `#print`. The document has no shadow root,
    // so it is searched itself.
    const button = `["pdf-viewer", "viewer-toolbar", "#print"].reduce(
      (part, name) => (part.shadowRoot ?? part).querySelector(name), document)`;
    const isThere = () => inFrame(2, "document.querySelector('embed') !== null").catch(() => false);
    await expect.poll(isThere).toBe(true);
    await expect.poll(() => inFrame(1, `getComputedStyle(${button}).display`).catch(() => "")).toBe("none");
    // A click from a script also reaches a button that isn't displayed, so this asks for the print
    // despite the hidden button.
    await inFrame(1, `${button}.click()`);
    // Taking pictures gives the browser time to begin printing.
    for (let picture = 0; picture < 5; picture++) await page.send("Page.captureScreenshot");
    expect(await isThere()).toBe(true);
    await page.close();
  });

  it("tells of a crash and lives again after a reload", async () => {
    const page = await open("/");
    const crashed = page.next("crashed");
    // Not awaited, since a page that crashes may never answer the command. A rejection is dropped,
    // as the event is what counts.
    void page.send("Page.crash").catch(() => {});
    expect(await crashed).toEqual({ reason: "crashed" });
    const loaded = page.next("loaded");
    await page.reload();
    await loaded;
    expect(await page.run("document.title")).toBe("Home");
    await page.close();
  });

  it("runs a script in the document that it is meant for, or not at all", async () => {
    const page = await open("/");
    // Asked in the very moment of the event, as the new document's context may arrive together with it.
    let late: Promise<unknown> | undefined;
    page.on("navigated", () => {
      // `??=` asks at the first navigation alone. Making the expectation right here gives the
      // rejection a handler while the load is still under way.
      late ??= expect(page.runInFrame(page.mainFrame, "1 + 1", { sameDocument: true })).rejects.toThrow(
        "not found",
      );
    });
    await page.load(`${site.url}/other`);
    // Without this check, a `navigated` event that never came would go unnoticed, as awaiting
    // undefined succeeds.
    expect(late).toBeDefined();
    await late;
    expect(await page.runInFrame(page.mainFrame, "1 + 1", { sameDocument: true })).toBe(2);
    await page.close();
  });

  it("opens the windows that its user asks for as pages of their own", async () => {
    const page = await open("/");
    const opened = browser.next("page-opened");
    // `void` keeps the new window object out of the script's value. The user gesture makes this a
    // window that the user asked for, not one that the page opens by itself.
    await page.run("void open('/other')", { userGesture: true });
    const { page: popup, opener } = await opened;
    expect(opener).toBe(page);
    await expect.poll(() => popup.title).toBe("Other");
    await popup.close();
    expect(await page.run("1 + 1")).toBe(2);
    await page.close();
  });
});

describe("a partition", () => {
  it("hears the headers of every document, redirects and repeated ones included", async () => {
    const seen: unknown[] = [];
    const off = browser.onResponseHeaders(({ page, url, status, headers }) => {
      // The page is optional in what the handler gets, so its id is read with care. The fourth
      // value is undefined when a response lacks `x-step`.
      seen.push([page?.id, url, status, headers.find(({ name }) => name === "x-step")?.value]);
    });
    const page = await open("/moved");
    off();
    expect(seen).toEqual([
      [page.id, `${site.url}/moved`, 302, "1"],
      [page.id, `${site.url}/other`, 200, undefined],
    ]);
    await page.close();
  });

  it("keeps cookies until they are removed", async () => {
    const { cookies } = browser;
    // The expiry is in seconds, hence the division: 1000 seconds from now. The first cookie takes
    // its host from `url`, the second names its domain, so the site's `document.cookie` shows `a`
    // alone. The exact lists below also need a partition in which earlier tests left no cookies.
    await cookies.set([
      { name: "a", value: "1", url: site.url, expires: Date.now() / 1000 + 1000 },
      { name: "b", value: "2", domain: ".shop.example", path: "/", secure: true },
    ]);
    const page = await open("/");
    expect(await page.run("document.cookie")).toBe("a=1");
    await cookies.remove({ name: "b", domain: ".shop.example", path: "/" });
    expect((await cookies.all()).map(({ name }) => name)).toEqual(["a"]);
    await page.run("localStorage.kept = 1");
    await browser.clear();
    expect([await cookies.all(), await page.run("localStorage.length")]).toEqual([[], 0]);
    await page.close();
  });

  it("hands downloads over, and refuses them when nobody wants any", async () => {
    const page = await open("/");
    // Nobody listens for downloads yet, so this one is refused. The page must survive that and ask
    // again below.
    await page.run("void (location.href = '/file')");
    // The handler looks up `arrived` when a download comes, not now. By then the promise below has
    // put its `resolve` there, as a promise's function runs at once.
    const off = browser.on("download", ({ suggestedName, finished }) => arrived({ suggestedName, finished }));
    let arrived = (_download: { suggestedName: string; finished: Promise<string> }) => {};
    const download = new Promise<{ suggestedName: string; finished: Promise<string> }>((resolve) => {
      arrived = resolve;
    });
    await page.run("void (location.href = '/file')");
    // `finished` travels inside an object, so awaiting the download doesn't wait for its end. It
    // gives the path of the stored file.
    const { suggestedName, finished } = await download;
    off();
    expect(suggestedName).toBe("notes.txt");
    expect(await readFile(await finished, "utf8")).toBe("notes");
    await page.close();
  });

  it("reaches sites through the proxy that it is given", async () => {
    // A browser sends a proxy the full address in the request, so the route is named by that and
    // not by a path.
    const proxy = await startSite({ "http://shop.example/": "<title>Through the proxy</title>" });
    await browser.setProxy({ scheme: "http", host: "127.0.0.1", port: Number(new URL(proxy.url).port) });
    const page = await browser.createPage();
    await page.load("http://shop.example/");
    expect(await page.run("document.title")).toBe("Through the proxy");
    // The shared partition must lose the proxy before later tests. The failed lookup then proves
    // that the name was reachable through the proxy alone.
    await browser.setProxy(null);
    await expect(page.load("http://shop.example/")).rejects.toThrow("net::ERR_NAME_NOT_RESOLVED");
    proxy.close();
    await page.close();
  });

  it("refuses certificates that nobody vouches for, but those that the app accepts", async () => {
    const server = createServer({ key, cert }, (_request, response) => response.end("<title>Secure</title>"));
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const { port } = server.address() as AddressInfo;
    const unasked = await browser.createPage();
    // Tried before any handler is set, to see what the browser does by default.
    await expect(unasked.load(`https://localhost:${port}/`)).rejects.toThrow("ERR_CERT_AUTHORITY_INVALID");
    await unasked.close();
    browser.onCertificate(async ({ url }) => new URL(url).hostname === "localhost");
    const page = await browser.createPage();
    await page.load(`https://localhost:${port}/`);
    await expect(page.load(`https://127.0.0.1:${port}/`)).rejects.toThrow("net::ERR");
    await page.close();
    // Connections that the browser keeps open would hold up the server's close, so they are ended
    // first.
    server.closeAllConnections();
    server.close();
  });

  it("does without its DevTools port when another program has taken that", async () => {
    const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
    // The site is listening on this port, so it is certain to be taken.
    const crowded = await testHost({ "remote-debugging-port": new URL(site.url).port });
    const page = await openPartition("other", crowded).createPage();
    expect(await page.run("1 + 1")).toBe(2);
    expect(warned).toHaveBeenCalledOnce();
    await crowded.remove();
  });

  it("works out of a screen reader's sight, which would take it for the window in front", async () => {
    const hidden = await testHost();
    let calls = 0;
    // Stands in for the accessibility bus: it counts whoever connects and hangs up. Any call at
    // all makes the test fail.
    const bus = createBus((socket) => {
      calls++;
      socket.destroy();
    }).listen(`${hidden.userData}/bus`);
    // Set before the page is made, as that starts the browser, and a process gets its environment
    // when it starts.
    vi.stubEnv("GNOME_ACCESSIBILITY", "1");
    vi.stubEnv("AT_SPI_BUS_ADDRESS", `unix:path=${hidden.userData}/bus`);
    const page = await openPartition("other", hidden).createPage();
    await page.load(`${site.url}/outer`);
    // By then, it would have called.
    await page.send("Accessibility.getFullAXTree");
    // Undone at once, so that browsers started by later tests don't inherit these settings.
    vi.unstubAllEnvs();
    await hidden.remove();
    bus.close();
    expect(calls).toBe(0);
  });

  it("keeps a person signed in when the last page closes", async () => {
    // The cookie has no expiry, so it belongs to the browser's session and would be lost if the
    // browser ended with its last page.
    await open("/").then((page) => page.run("document.cookie = 'visit=1'"));
    for (const page of browser.pages) await page.close();
    // Clearing another site's data must leave this cookie alone.
    await browser.clear("https://other.example");
    expect(await open("/").then((page) => page.run("document.cookie"))).toContain("visit=1");
  });

  it("ends and starts again on need, with what was stored", async () => {
    const page = await open("/");
    await page.run("localStorage.kept = 'yes'");
    await browser.close();
    expect(page.destroyed).toBe(true);
    // `wasStarted` stays true after the close, while a partition that was merely opened has
    // started nothing.
    expect([browser.wasStarted, openPartition("unused", host).wasStarted]).toEqual([true, false]);
    // The closed partition can still be used: making a page starts its browser again, and the
    // stored value must be there.
    const again = await open("/");
    expect(await again.run("localStorage.kept")).toBe("yes");
    expect(openPartition("persist:tidewell-browser", host)).toBe(browser);
  });
});
