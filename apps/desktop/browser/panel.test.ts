/*
 * Runs the browser panel against a live Chromium and a small local site, and checks what a person,
 * an agent and a web page each get to see and do. The site and one window host are started once; a
 * test then either borrows the shared browser through `share` or gets its own through `start`, and
 * both undo themselves when the test finishes. A test acts through the panel, through `ask` for
 * the agent, or through the page's own input and scripts. As effects arrive from other processes,
 * results are mostly polled for, and a request that waits for an answer is kept as a promise until
 * the card is answered.
 */
import { once } from "node:events";
import { readdir, readFile } from "node:fs/promises";
import { createServer } from "node:https";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import * as certificate from "../shell/certificate.fixture.ts";
import { type Site, startSite, type TestHost, testHost } from "../shell/shell.fixture.ts";
import { answerCard, BOUNDS, startBrowser, type TestBrowser } from "./browser.fixture.ts";
import type { BrowserPanelOptions } from "./panel.ts";
import type { BrowserTab } from "./tabs.ts";

let site: Site;
/**
 * Counts the POST requests to /order over the whole run, with no reset between tests. The test
 * about sending a form again expects exactly 1 after its first submission, so another test that
 * posts there would break it.
 */
let orders = 0;
/** The windows of all browsers share one Chromium. */
let windowHost: TestHost;
/** For the tests that leave nothing behind in Chromium. The others have a browser of their own. */
let shared: TestBrowser;

// The window host comes first because the shared browser is started inside it. A site path maps to
// fixed markup or to a handler; handlers serve the pages that need headers, a status or the
// request itself.
beforeAll(async () => {
  windowHost = await testHost();
  site = await startSite({
    ...Object.fromEntries(
      Array.from({ length: 5 }, (_, at) => [
        `/${at}`,
        `<title>Page ${at}</title><body style="height:5000px">${at}`,
      ]),
    ),
    "/trouble": `<title>Trouble</title><body style="height:100px" onclick="for (let i = 0; i < 500; i++) window.open('/1')">`,
    "/opener": `<title>Opener</title><a href="/file" target="_blank">File</a>`,
    "/private": ({ headers }, response) => {
      // The password holds a colon and ends in a space. Splitting the login at its last colon, or
      // trimming it, would therefore give another header and the title "Refused".
      const isKnown = headers.authorization === `Basic ${Buffer.from("mira:a:b ").toString("base64")}`;
      const head = { "content-type": "text/html", "www-authenticate": 'Basic realm="Box"' };
      response.writeHead(isKnown ? 200 : 401, head).end(`<title>${isKnown ? "Inside" : "Refused"}</title>`);
    },
    "/silent": () => {},
    "/framed": `<title>Framed</title><iframe src="/write" style="position: absolute; inset: 0">`,
    "/write": `<title>Write</title><input autofocus style="position: absolute; inset: 0">`,
    "/mail": `<title>Mail</title><input autofocus style="position: absolute; inset: 0">
      <script>onbeforeunload = () => document.querySelector("input").value && "Not saved"</script>`,
    "/order": ({ method }, response) => {
      if (method === "POST") orders++;
      response
        .writeHead(200, { "content-type": "text/html" })
        .end(`<title>${method}</title><form method="post">`);
    },
    "/app": `<title>App</title><button>Settings</button>`,
    "/fields": `<title>Fields</title><h1>Prices of tea</h1><input aria-label="Choose one" list="teas">
      <datalist id="teas"><option>Green<option>Black</datalist>
      <input aria-label="Code" value="1234" style="-webkit-text-security: disc">`,
    "/file": (_, response) =>
      response.writeHead(200, { "content-disposition": "attachment; filename=note.txt" }).end("text"),
    "/giving": `<title>Giving</title><script>onload = () => { location.href = "/file"; }</script>`,
    "/cookie": (_, response) =>
      response
        .writeHead(200, { "set-cookie": "login=ada; Max-Age=9999", "content-type": "text/html" })
        .end("in"),
  });
  shared = await startBrowser({ windowHost });
});
// Takes things down in the reverse order of their use: the shared browser has its windows in the
// host, so it goes before the host does.
afterAll(async () => {
  site.close();
  await shared.remove();
  await windowHost.remove();
});

/**
 * Options are spread last, so a test may replace even the window host. Removal is registered as
 * soon as the browser stands, so it also happens when the test fails later. `remove` is handed
 * over without its object and must work that way.
 */
async function start(options: Partial<BrowserPanelOptions> = {}): Promise<TestBrowser> {
  const started = await startBrowser({ windowHost, ...options });
  onTestFinished(started.remove);
  return started;
}

/** Gives the shared browser as a new window finds it: without tabs, and with the conversation "one" on screen. */
function share(): TestBrowser {
  // The panel is destroyed after the test while the browser lives on, so `destroy` has to leave a
  // panel that the next `show` can use again.
  const { panel } = shared;
  panel.show(BOUNDS, "one");
  onTestFinished(() => panel.destroy());
  return shared;
}

/** Writes into the field that fills the page. */
async function writeIn({ page, entries }: BrowserTab): Promise<void> {
  // A real click gives the field the keyboard, also where it lies inside the frame of /framed.
  // Text sent without it would depend on autofocus.
  for (const type of ["mousePressed", "mouseReleased"] as const)
    await page?.input.mouse({ type, x: 20, y: 20, button: "left", clickCount: 1 });
  await page?.input.text("Dear Ada");
  // The panel hears of the entry some time after the text is sent. Waiting here lets callers close
  // or suspend the tab straight away and rely on the entry being known. It expects exactly one, so
  // the tab must not hold others already.
  await expect.poll(() => entries.size).toBe(1);
}

it("keeps only so many pages, and brings the others back as they were", async () => {
  const { panel } = await start({ tabLimit: 3 });
  const open = async (at: number) => {
    const tab = await panel.createTab(`${site.url}/${at}`, "one");
    await expect.poll(() => tab.title).toBe(`Page ${at}`);
    return tab;
  };
  // The first page is scrolled to 1234, which its 5000px body allows, and four more are opened.
  // With a limit of 3, pages 0 and 1 give way and pages 2 to 4 stay live, while the list still
  // shows five tabs with their titles.
  const first = await open(0);
  await first.page?.run("scrollTo(0, 1234)");
  for (const at of [1, 2, 3, 4]) await open(at);
  await expect.poll(() => panel.tabs.live.length).toBe(3);
  expect(panel.state.tabs.map(({ title, isSuspended }) => [title, isSuspended])).toEqual([
    ["Page 0", true],
    ["Page 1", true],
    ["Page 2", false],
    ["Page 3", false],
    ["Page 4", false],
  ]);
  // Selecting a suspended tab loads its page anew and restores the scroll position. A script may
  // fail while that is under way, so the error becomes an empty list and the poll tries again.
  await panel.selectTab(first);
  await expect
    .poll(() => first.page?.run("[document.title, scrollY]").catch(() => []))
    .toEqual(["Page 0", 1234]);
  await expect.poll(() => panel.tabs.live.length).toBe(3);
  // Four tabs created at once must not slip past the limit together, so the count of live pages
  // has to come back to 3.
  await Promise.all([1, 2, 3, 4].map((at) => panel.createTab(`${site.url}/${at}`, "one")));
  await expect.poll(() => panel.tabs.live.length).toBe(3);

  // Stepping between tabs wraps round at both ends: from the first tab, -1 leads to the last of
  // the nine, and +1 from there leads back to the first.
  const last = panel.tabs.all.at(-1);
  await panel.selectTab(first);
  await panel.selectBeside(-1);
  expect(panel.front).toBe(last);
  await panel.selectBeside(1);
  expect(panel.front).toBe(first);
});

it("never takes a page by itself in which something stands that was entered there", async () => {
  const { panel, ask } = await start({ tabLimit: 3 });
  const open = async (path: string, session = "one") => {
    const tab = await panel.createTab(`${site.url}${path}`, session);
    await expect.poll(() => tab.isLoading).toBe(false);
    return tab;
  };
  const written = [await open("/write"), await open("/framed")];
  for (const tab of written) await writeIn(tab);
  // The limit of 3 applies to the pages without entries: of these four, one is suspended and three
  // stay. Together with the two written ones that makes five live pages.
  for (const at of [0, 1, 2, 3]) await ask("open", { url: `${site.url}/${at}` });
  // What the person has written in takes no room from the others.
  await expect.poll(() => panel.tabs.live.length).toBe(5);
  expect(panel.tabs.live.slice(0, 2)).toEqual(written);

  // The site holds something that no field shows.
  const drawing = await open("/1");
  // Chromium heeds a beforeunload handler only once the page has had a user gesture, hence the
  // flag. The trailing 0 keeps the function from being the script's result.
  await drawing.page?.run("onbeforeunload = () => 'Not saved'; 0", { userGesture: true });
  for (const at of [2, 3, 4]) await open(`/${at}`);
  // This tab has no field with text, yet it gains an entry once its page objects to being left.
  // That takes it out of the limit as well: two written tabs, this one and the three newest make
  // six.
  await expect.poll(() => drawing.entries.size).toBe(1);
  await expect.poll(() => panel.tabs.live.length).toBe(6);
  expect(panel.tabs.live).toContain(drawing);
});

it("asks before it closes a page with unsaved words, and answers whoever else asks about the tab", async () => {
  const { panel, ask } = share();
  const tab = await panel.createTab(`${site.url}/mail`, "one");
  await expect.poll(() => [tab.title, tab.isLoading]).toEqual(["Mail", false]);
  expect(await panel.unsavedPages()).toEqual([]);
  await writeIn(tab);
  expect(await panel.unsavedPages()).toEqual(["Mail"]);

  await panel.createTab(`${site.url}/1`, "one");
  // The agent's request settles only when its question is answered or withdrawn, so it is held as
  // a promise. Its tab is behind another one at this point, and the question is looked for after
  // the tab has been selected.
  const pressing = ask("press", { key: "x", tabId: tab.tabId });
  await panel.selectTab(tab);
  await expect.poll(() => tab.approval?.title).toBe("Allow this key?");
  await panel.selectBeside(1);
  // Closing the tab does two things before it waits for the person: it denies the agent's pending
  // key, and it brings the tab to the front with the question about leaving.
  const closing = panel.closeTab(tab);
  expect(await pressing).toMatchObject({ code: "denied" });
  await expect.poll(() => tab.approval?.title).toBe("Leave this page?");
  expect(panel.front).toBe(tab);
  // The page isn't held up meanwhile.
  expect(await ask("observe", { tabId: tab.tabId })).toMatchObject({ ok: true, title: "Mail" });
  await answerCard(panel, false);
  await closing;
  expect(await tab.page?.run("document.querySelector('input').value")).toBe("Dear Ada");

  // Its conversation is deleted while another is on screen.
  panel.setVisibleSession("two");
  await panel.closeSessionTabs("one");
  // `closeSessionTabs` returns while the tab still stands, because the unsaved words need an
  // answer first. The tab comes to the front although conversation "two" was made visible, and
  // goes only after the yes.
  expect(panel.tabs.all).toEqual([tab]);
  await expect.poll(() => panel.front).toBe(tab);
  expect(await answerCard(panel, true)).toMatchObject({ title: "Leave this page?" });
  await expect.poll(() => panel.tabs.all).toEqual([]);
});

it("loses a tab that hangs, crashes or asks without end, and nothing else", async () => {
  const { panel, ask } = await start();
  const good = await panel.createTab(`${site.url}/1`, "one");
  const bad = await panel.createTab(`${site.url}/trouble`, "one");
  await expect.poll(() => bad.title).toBe("Trouble");
  const { page } = bad;
  await page?.input.mouse({ type: "mousePressed", x: 50, y: 50, button: "left", clickCount: 1 });
  await page?.input.mouse({ type: "mouseReleased", x: 50, y: 50, button: "left", clickCount: 1 });
  // A click allows one window, so only one has opened.
  await expect.poll(() => panel.tabs.all.length).toBe(3);
  // A window that a page opens belongs to the same conversation as the tab it came from.
  expect(panel.state.tabs.at(-1)).toMatchObject({ ownerSessionId: "one" });

  await panel.selectTab(bad);
  // The page asks 500 times in a row, but only ten questions reach the person. Each yes counts as
  // true and the remaining 490 come back false, so the script's result is 10.
  const answers = page?.run("Array.from({ length: 500 }, () => confirm('Really?')).filter(Boolean).length");
  for (let count = 0; count < 10; count++) expect((await answerCard(panel, true)).detail).toBe("Really?");
  expect(await answers).toBe(10);

  // This loop doesn't end, so awaiting it would hang the test; the catch takes the rejection when
  // the page goes. Closing the tab must then succeed without any reply from the page.
  page?.run("for (;;);").catch(() => {});
  await panel.closeTab(bad);
  expect(panel.tabs.get(bad.tabId)).toBeUndefined();
  await panel.selectTab(good);
  const pressing = ask("press", { key: "x", tabId: good.tabId });
  await expect.poll(() => good.approval).not.toBeNull();
  // The page crashes while the agent's key still waits for permission. The request has to end with
  // "crashed" and report that nothing was dispatched, rather than wait for an answer to a question
  // whose page is gone.
  good.page?.send("Page.crash").catch(() => {});
  expect(await pressing).toMatchObject({ code: "crashed", dispatched: false });
  expect(await ask("observe", { tabId: good.tabId })).toMatchObject({ code: "crashed" });
  await panel.reload(good);
  await expect.poll(() => good.page?.run("document.title").catch(() => "")).toBe("Page 1");
  // The good tab and the window opened by the bad one remain; only the bad tab is lost.
  expect((await ask("tabs")).tabs).toHaveLength(2);
});

it("leaves a page that hangs, on reload and for another address", async () => {
  const { panel } = await start();
  const tab = await panel.createTab(`${site.url}/write`, "one");
  // Waits until the page has loaded, leaves an entry in it and then blocks its script thread.
  // Leaving must therefore work although the page has something entered and can't reply. The first
  // wait also tells when the reload has brought a fresh page.
  const hang = async () => {
    const state = () => tab.page?.run("document.title + ' ' + document.readyState").catch(() => "");
    await expect.poll(state).toBe("Write complete");
    await writeIn(tab);
    tab.page?.run("for (;;);").catch(() => {});
  };
  await hang();
  await panel.reload(tab);
  await hang();
  panel.navigate(`${site.url}/2`);
  await expect.poll(() => tab.title).toBe("Page 2");
  expect(panel.tabs.all).toEqual([tab]);
  // What was entered has gone with the page.
  expect(tab.entries.size).toBe(0);
});

it("goes back from a window to the tab that opened it, and tells there what it has saved", async () => {
  const { panel } = share();
  const opener = await panel.createTab(`${site.url}/opener`, "one");
  await panel.createTab(`${site.url}/1`, "one");
  await expect.poll(() => opener.title).toBe("Opener");
  // The window is kept in a global so that the opener can close it later on. The gesture gets it
  // past the popup blocker, and the 0 avoids returning a window object, which can't be passed out
  // of the page.
  await opener.page?.run("globalThis.opened = open('/2'); 0", { userGesture: true });
  await expect.poll(() => panel.front?.title).toBe("Page 2");
  // The poll before has already found a tab in front, so the default serves the type only.
  const { front: window = opener } = panel;
  // Whichever of the two is in front is drawn, and can have the keyboard.
  for (const tab of [opener, window, opener, window]) {
    await panel.selectTab(tab);
    await expect
      .poll(() => tab.page?.run("[document.visibilityState, document.hasFocus()]"))
      .toEqual(["visible", true]);
  }
  await opener.page?.run("opened.close()");
  await expect.poll(() => panel.front?.title).toBe("Opener");
  // The link asks for a new window but its answer is an attachment, so that window has no page to
  // show. The download is therefore reported on the tab that held the link.
  await opener.page?.run("document.querySelector('a').click()", { userGesture: true });
  await expect.poll(() => opener.download).toMatchObject({ name: "note.txt", state: "saved" });
});

it("asks for the name and password that a site wants, and shows neither", async () => {
  const { panel, ask } = await start();
  const tab = await panel.createTab(`${site.url}/private`, "one");
  // Approves only when a login question is there, and polls until `approve` returns true. A wrong
  // password makes the site refuse again, which brings up a new question, so the next call waits
  // for that one by itself.
  const answer = (isAllowed: boolean, text?: string) =>
    expect
      .poll(() => tab.approval?.wantsLogin && panel.approve(tab, tab.approval.id, isAllowed, text))
      .toBe(true);
  // Without a login the browser shows the body that came with the 401, hence the title "Refused".
  // The reload then asks anew.
  await answer(false);
  await expect.poll(() => tab.title).toBe("Refused");
  await panel.reload(tab);
  await answer(true, "mira:wrong");
  await answer(true, "mira:a:b ");
  await expect.poll(() => tab.title).toBe("Inside");
  await tab.page?.load(`${site.url}/1`);
  // The same login written into the address: %3A and %20 decode to the colon and the space.
  // Neither the agent's view nor the panel's state may contain the name afterwards, although it
  // stood in the address.
  panel.navigate(`${site.url.replace("//", "//mira:a%3Ab%20@")}/private`);
  await expect.poll(() => tab.title).toBe("Inside");
  expect(JSON.stringify([await ask("observe"), panel.state])).not.toContain("mira");
});

it("is empty where the browser would show a page of its own", async () => {
  const { panel, ask } = share();
  const tab = await panel.createTab(`${site.url}/1`, "one");
  await expect.poll(() => tab.title).toBe("Page 1");
  // The page is kept in a variable because the tab lets go of it: the old page is destroyed and
  // the tab is like a new one, with no way back.
  const { page } = tab;
  page?.load("chrome://version").catch(() => {});
  await expect.poll(() => page?.destroyed).toBe(true);
  expect(await ask("observe")).toMatchObject({ url: "about:blank", title: "" });
  expect(tab).toMatchObject({ isNew: true, canGoBack: false });
});

it("doesn't call a site secure that the person opens in spite of its certificate", async () => {
  // Port 0 lets the system choose a free port, which can be read only once the server is
  // listening.
  const server = createServer(certificate, (_request, response) =>
    response.writeHead(200, { "content-type": "text/html" }).end("<title>Doubtful</title>"),
  ).listen(0, "127.0.0.1");
  // Closing a server waits for its open connections, and the browser may keep some alive, so they
  // are cut as well.
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, "listening");
  const { panel } = share();
  const tab = await panel.createTab(`https://localhost:${Object(server.address()).port}`, "one");
  await expect.poll(() => tab.title).toBe("Privacy error");
  // Presses the link on Chromium's own warning page by which a person goes on in spite of the
  // certificate. The mark must appear on the tab then and go again with the next site.
  await tab.page?.run(`document.querySelector("#proceed-link").click()`);
  await expect.poll(() => tab.title).toBe("Doubtful");
  const isDoubtful = () => panel.state.tabs.map((one) => one.hasBadCertificate);
  await expect.poll(isDoubtful).toEqual([true]);
  panel.navigate(`${site.url}/1`);
  await expect.poll(isDoubtful).toEqual([false]);
});

it("takes a question away with the page that asked it", async () => {
  const { panel, ask } = share();
  const tab = await panel.createTab(`${site.url}/private`, "one");
  await expect.poll(() => tab.approval?.wantsLogin).toBe(true);
  panel.navigate(`${site.url}/1`);
  await expect.poll(() => tab.title).toBe("Page 1");
  expect(tab.approval).toBeNull();
  const pressing = ask("press", { key: "x" });
  await expect.poll(() => tab.approval).not.toBeNull();
  // The key was meant for the page that was there when the agent asked. Once another page takes
  // its place, the request ends as stale without the key being sent, and its question disappears.
  panel.navigate(`${site.url}/2`);
  expect(await pressing).toMatchObject({ code: "stale_observation", dispatched: false });
  expect(tab.approval).toBeNull();
});

it("shows a site's own question after that of the agent, and answers neither by itself", async () => {
  const { panel, ask } = share();
  const tab = await panel.createTab(`${site.url}/write`, "one");
  await expect.poll(() => [tab.title, tab.isLoading]).toEqual(["Write", false]);
  const pressing = ask("press", { key: "x" });
  await expect.poll(() => tab.approval?.title).toBe("Allow this key?");
  // The listener must be in place before the script runs, or the dialog could open unnoticed. The
  // script itself isn't awaited, since `confirm` blocks it until the person has answered.
  const isAsked = tab.page?.next("dialog");
  void tab.page?.run("document.title = confirm('Stay signed in?'); 0");
  await isAsked;
  // The first yes goes to the agent's key, the second to the site's question. The title "true"
  // then shows that the site got the person's answer.
  await answerCard(panel, true);
  expect(await answerCard(panel, true)).toMatchObject({ detail: "Stay signed in?" });
  await expect.poll(() => tab.title).toBe("true");
  await pressing;
});

it("leaves the tab in which the person writes, and gives nothing of it to another that the agent opens", async () => {
  const { panel, ask, window } = await start();
  await window.page.load(`${site.url}/app`);
  const own = await panel.createTab(`${site.url}/write`, "one");
  // Input goes through the window's page, as a person's would, and not straight to the tab. The
  // click lands 9 pixels inside the area where the tab is drawn; without a click, the key goes
  // wherever the keyboard is at that moment.
  const write = async (key: string, isPressed: boolean) => {
    const at = { x: BOUNDS.x + 9, y: BOUNDS.y + 9, button: "left", clickCount: 1 } as const;
    if (isPressed)
      for (const type of ["mousePressed", "mouseReleased"] as const)
        await window.page.input.mouse({ type, ...at });
    await window.page.input.key({ type: "keyDown", key, text: key });
  };
  const written = (tab: BrowserTab | undefined) => tab?.page?.run("document.querySelector('input')?.value");
  await expect.poll(() => window.page.run("document.querySelector('tidewell-tab') !== null")).toBe(true);
  await expect.poll(() => written(own)).toBe("");
  await write("a", true);
  await expect.poll(() => written(own)).toBe("a");
  const closing = ask("close", { tabId: own.tabId });
  await answerCard(panel, false);
  expect(await closing).toMatchObject({ code: "denied", dispatched: false });
  const { tabId } = await ask("open", { url: `${site.url}/write` });
  // The new tab doesn't take the keyboard by itself, so "b" doesn't reach its field. After the
  // click "c" does, and the field holds "c" rather than "bc".
  await write("b", false);
  await write("c", true);
  await expect.poll(() => written(panel.tabs.get(tabId))).toBe("c");

  // Long after, the words are still there. A question in another tab doesn't wait for that.
  await panel.selectTab(own);
  // Moves the clock on by a minute and holds it there, so leaving the written tab can't pass
  // merely because time has gone by.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 60_000);
  onTestFinished(() => clock.mockRestore());
  const leaving = ask("navigate", { url: `${site.url}/1` });
  await answerCard(panel, false);
  expect(await leaving).toMatchObject({ code: "denied", dispatched: false });
  const pressing = ask("press", { key: "Enter", tabId });
  await expect.poll(() => panel.front?.tabId).toBe(tabId);
  await answerCard(panel, false);
  await pressing;
});

it("sends no form again by a reload unless the person wants it", async () => {
  const { panel, ask } = share();
  const tab = await panel.createTab(`${site.url}/order`, "one");
  await expect.poll(() => [tab.title, tab.isLoading]).toEqual(["GET", false]);
  // Listening starts before the reload so that its end can't be missed. A page that came by GET is
  // reloaded without a question.
  const isLoaded = tab.page?.next("loaded");
  await panel.reload(tab);
  await isLoaded;
  await tab.page?.run("document.forms[0].submit()");
  await expect.poll(() => tab.title).toBe("POST");
  // The agent can't repeat a form at all: its reload is turned down as invalid, with no card for
  // the person.
  expect(await ask("navigate", { to: "reload" })).toMatchObject({
    code: "invalid_request",
    dispatched: false,
  });
  // The count is 1 at the start of both rounds: the first submission made it 1 and the refused
  // reload adds nothing. Only the approved one takes it to 2.
  for (const isWanted of [false, true]) {
    expect(orders).toBe(1);
    const reloading = panel.reload(tab);
    expect(await answerCard(panel, isWanted)).toMatchObject({ title: "Send the form again?" });
    await reloading;
  }
  await expect.poll(() => orders).toBe(2);
});

it("goes to the address that was typed last, also while the tab is on its way", async () => {
  const { panel } = share();
  const opening = panel.createTab(`${site.url}/0`, "one");
  // The tab is still being created here, so this address has to replace the first one instead of
  // being overtaken by it.
  panel.navigate(`${site.url}/1`);
  const { page } = await opening;
  await page?.next("loaded");
  // By the time that another tab is there, the first address would have come, too.
  await (await panel.createTab(`${site.url}/2`, "one")).page?.next("loaded");
  expect(page?.url).toBe(`${site.url}/1`);
});

it("closes a tab for good while its page arrives", async () => {
  const { panel } = share();
  const first = await panel.createTab(`${site.url}/0`, "one");
  // Closes the tab at different points of a page's arrival. The later moment is repeated because
  // the outcome depends on timing.
  for (const moment of ["navigation-started", "navigated", "navigated", "navigated"] as const) {
    const tab = await panel.createTab(`${site.url}/1`, "one");
    await tab.page?.next(moment);
    await panel.closeTab(tab);
  }
  // Asks Chromium itself for its pages, since a page left over without a tab wouldn't show in the
  // panel's own list. Only the first tab's page may remain.
  const { targetInfos } = Object(await first.page?.send("Target.getTargets"));
  const pages = targetInfos.filter(({ url }: { url: string }) => url.startsWith(site.url));
  expect(pages.map(({ url }: { url: string }) => url)).toEqual([`${site.url}/0`]);
});

it("can be read again after a site that doesn't answer, once the person gives it back", async () => {
  const { panel, ask } = share();
  const tab = await panel.createTab(`${site.url}/1`, "one");
  await expect.poll(() => tab.title).toBe("Page 1");
  const waiting = ask("navigate", { url: `${site.url}/silent` });
  // The request must have reached the site before the pause, so that the pause cuts off a
  // navigation under way. As the site sends nothing, the old page is still there to be read
  // afterwards.
  await expect.poll(() => site.hits).toContain("/silent");
  panel.control.pause("one");
  expect(await waiting).toMatchObject({ code: "paused" });
  panel.control.resume("one");
  expect(await ask("observe")).toMatchObject({ ok: true, title: "Page 1" });

  panel.control.pause("one");
  await panel.closeAllTabs();
  // With the last tab the button has gone that would let the agent go on, so the agent isn't paused any more.
  expect(await ask("open", { url: `${site.url}/2` })).toMatchObject({ ok: true, title: "Page 2" });
});

it("tells its page of changes, whatever becomes of the clock", async () => {
  const { panel } = share();
  const told: unknown[] = [];
  // `push` returns the new length, so `emit` records the name and returns true.
  panel.connect({ handle: () => {}, emit: (name) => told.push(name) > 0, setLoadValues: () => {} });
  const change = async () => {
    const before = told.length;
    panel.setVisibleSession("one");
    await expect.poll(() => told.length).toBeGreaterThan(before);
  };
  await change();
  // The clock falls back to 0 and then stands still. The first change after that meets a time
  // earlier than the last one, the second meets the same time, and both must still be told.
  vi.spyOn(Date, "now").mockReturnValue(0);
  onTestFinished(() => void vi.restoreAllMocks());
  await change();
  await change();
});

it("goes on showing the same picture when its conversation gets a name, as the person may be writing", async () => {
  const { panel, window } = await start();
  await window.page.load(`${site.url}/app`);
  panel.show(BOUNDS, "new");
  const tab = await panel.createTab(`${site.url}/write`, "new");
  await expect.poll(() => tab.title).toBe("Write");
  // Keeps the element in a global of the window's page. The last check then finds out whether that
  // very element is still attached and focused, which a replacement would fail.
  const isShown = () => window.page.run("(shown = document.querySelector('tidewell-tab')) !== null");
  await expect.poll(isShown).toBe(true);
  panel.setVisibleSession("one", "new");
  expect(panel.front).toBe(tab);
  // The window's page is told in this order, so what would hide the picture has come before.
  await panel.focus();
  expect(await window.page.run("shown.isConnected && document.activeElement === shown")).toBe(true);
});

it("is drawn in no page that hasn't asked for it", async () => {
  const { panel, window } = await start();
  panel.follow(window);
  const tab = await panel.createTab(`${site.url}/1`, "one");
  await expect.poll(() => tab.title).toBe("Page 1");
  // The window's page gives way to another document, which hasn't asked for the panel, so no tab
  // counts as being in front any more.
  await window.page.load(`${site.url}/2`);
  expect(panel.front).toBeUndefined();
});

it("is heard by a screen reader, left with Tab, and shows what its fields suggest", async () => {
  const labels: string[] = [];
  const { panel, window } = await start({
    // Stands in for the native menu: it notes the labels and picks "1", which is the second entry
    // as counting starts at 0. That is why the field ends up with "Black".
    showNativeContextMenu: async ({ items }) => {
      labels.push(...items.flatMap((item) => (item.type === "item" ? item.label : [])));
      return "1";
    },
  });
  await window.page.load(`${site.url}/app`);
  panel.show({ x: 100, y: 50, width: 600, height: 500 }, "one");
  const tab = await panel.createTab(`${site.url}/fields`, "one");
  // Reads the accessibility tree of the window's page, not of the tab, so the tab's text is found
  // only if it has been carried over to where a screen reader looks.
  const heard = async () => {
    const { nodes } = await window.page.send("Accessibility.getFullAXTree");
    return JSON.stringify(nodes);
  };
  await expect.poll(heard).toContain("Prices of tea");
  expect(await heard()).toContain("Choose one");

  const press = async (key: string, windowsVirtualKeyCode: number) => {
    await window.page.input.key({ type: "rawKeyDown", key, code: key, windowsVirtualKeyCode });
    await window.page.input.key({ type: "keyUp", key, code: key, windowsVirtualKeyCode });
  };
  const focused = () => window.page.run("document.activeElement.localName");
  await window.page.run("document.querySelector('tidewell-tab').focus()");
  await press("Tab", 9);
  await expect.poll(() => tab.page?.run("document.activeElement.ariaLabel")).toBe("Choose one");
  await expect.poll(heard).toContain("Choose one, combobox");
  await press("ArrowDown", 40);
  await expect.poll(() => tab.page?.run("document.activeElement.value")).toBe("Black");
  expect(labels).toEqual(["Green", "Black"]);
  expect(await focused()).toBe("tidewell-tab");
  await press("Tab", 9);
  // Nothing follows: the site hides what is written there.
  await expect.poll(heard).toContain('"Code, textbox"');
  await press("Tab", 9);
  // The tab has no third field, so Tab goes on to the button of the window's page instead of
  // starting over.
  await expect.poll(focused).toBe("button");
});

it("still knows a login after a restart, and its tabs after a fall of the browser", async () => {
  const { host, panel } = await start();
  const cookie = (tab: BrowserTab) => tab.page?.run("document.cookie").catch(() => "");
  const before = await panel.createTab(`${site.url}/cookie`, "one");
  await expect.poll(() => cookie(before)).toBe("login=ada");
  await panel.session.ensureBrowserSession().close();

  // Uses the first browser's host again and so finds its stored data. The cookie has a Max-Age;
  // without one it would end with the browser session.
  const next = await startBrowser({ host });
  const tab = await next.panel.createTab(`${site.url}/1`, "one");
  await expect.poll(() => cookie(tab)).toBe("login=ada");
  await expect.poll(() => tab.title).toBe("Page 1");
  const pressing = next.ask("press", { key: "x" });
  await expect.poll(() => tab.approval).not.toBeNull();
  // This brings down the whole browser and not just one page. The tab outlives it without a page
  // but with its title, the agent's request ends as crashed, and a reload starts a browser that
  // still has the login.
  tab.page?.send("Browser.crash").catch(() => {});
  await expect.poll(() => tab).toMatchObject({ page: undefined, isCrashed: true, title: "Page 1" });
  await expect.poll(() => tab.approval).toBeNull();
  expect(await pressing).toMatchObject({ code: "crashed" });
  await next.panel.reload(tab);
  await expect.poll(() => cookie(tab)).toBe("login=ada");
});

it("saves a file beside one of the same name, and asks about those that nobody has asked for", async () => {
  const { host, panel } = await start();
  const folder = join(host.userData, "Downloads");
  let handedOver = 0;
  panel.session.on("download", () => handedOver++);
  const tab = await panel.createTab(`${site.url}/1`, "one");
  await expect.poll(() => tab.title).toBe("Page 1");
  const handOver = () => tab.page?.run("location.href = '/file'");
  const isSaved = (name: string) =>
    expect.poll(() => readFile(join(folder, name), "utf8").catch(() => "")).toBe("text");
  // An address the person enters counts as asking for the file, so it is saved without a question.
  // The page's own attempt afterwards needs a yes.
  panel.navigate(`${site.url}/file`);
  await isSaved("note.txt");
  await handOver();
  expect((await answerCard(panel, true)).detail).toBe("note.txt");
  await isSaved("note (1).txt");
  await handOver();
  await answerCard(panel, false);
  await expect.poll(() => tab.approval).toBeNull();
  await handOver();
  // After the refusal the page's next attempt is handed over as the fourth download but leaves no
  // file. A mouse press then counts as the person's wish, and the fifth is saved unasked: five
  // attempts, three files.
  await expect.poll(() => handedOver).toBe(4);
  await tab.page?.input.mouse({ type: "mousePressed", x: 1, y: 1, button: "left" });
  await handOver();
  await isSaved("note (2).txt");
  await expect.poll(() => tab.download).toMatchObject({ name: "note (2).txt", state: "saved" });
  expect(await readdir(folder)).toHaveLength(3);
});

it("lets no page save what was allowed to another by a press", async () => {
  const { panel } = share();
  await panel.createTab(`${site.url}/giving`, "one");
  const isAsked = async () => expect((await answerCard(panel, false)).title).toBe("Save a file?");
  await isAsked();
  // A press on this page would allow it a download. The three ways on from here, back in the
  // history, to a new address and through a window it opens, must not carry that over to /giving,
  // which has to ask each time.
  const openAndPress = async () => {
    panel.navigate(`${site.url}/1`);
    await expect.poll(() => panel.front?.title).toBe("Page 1");
    await panel.front?.page?.input.mouse({ type: "mousePressed", x: 1, y: 1, button: "left" });
  };
  await openAndPress();
  await panel.front?.page?.go(-1);
  await isAsked();
  await openAndPress();
  panel.navigate(`${site.url}/giving`);
  await isAsked();
  await openAndPress();
  await panel.front?.page?.run("void open('/2')", { userGesture: true });
  await expect.poll(() => panel.front?.title).toBe("Page 2");
  panel.navigate(`${site.url}/giving`);
  await isAsked();
});

it("hands links over to other programs only after a click and a yes, and the app's own to the app", async () => {
  const { panel, opened } = share();
  const tab = await panel.createTab(`${site.url}/1`, "one");
  await expect.poll(() => tab.title).toBe("Page 1");
  const go = (url: string, userGesture: boolean) =>
    tab.page?.run(`location.href = "${url}"`, { userGesture });
  // Without a gesture the link is dropped and no card appears. The next card names the second
  // address, which shows that the first isn't waiting in front of it.
  await go("mailto:nobody@site.test", false);
  await go("mailto:ada@site.test", true);
  expect((await answerCard(panel, false)).detail).toBe("mailto:ada@site.test");
  await expect.poll(() => tab.approval).toBeNull();
  await go("mailto:eve@site.test", true);
  await answerCard(panel, true);
  await expect.poll(() => opened).toEqual(["mailto:eve@site.test"]);
  const unseen = await panel.createTab(`${site.url}/2`, "two");
  await expect.poll(() => unseen.title).toBe("Page 2");
  // After a gesture the app's own link is passed on without a question, even from a conversation
  // that isn't on screen, and the tab in front stays where it is.
  await unseen.page?.run(`location.href = "tidewell://open/0"`, { userGesture: true });
  await expect.poll(() => opened[1]).toBe("tidewell://open/0");
  expect(panel.front).toBe(tab);
  const unclicked = await panel.createTab(`${site.url}/3`, "one");
  await expect.poll(() => unclicked.title).toBe("Page 3");
  // Without a gesture the app's link needs a yes. The first round asks for open/1 and refuses, the
  // second asks for open/2 and allows it, so past the two entries already noted only open/2 is
  // added.
  for (const [index, isAllowed] of [false, true].entries()) {
    await unclicked.page?.run(`location.href = "tidewell://open/${index + 1}"`);
    expect((await answerCard(panel, isAllowed)).detail).toBe(`tidewell://open/${index + 1}`);
    await expect.poll(() => unclicked.approval).toBeNull();
  }
  await expect.poll(() => opened.slice(2)).toEqual(["tidewell://open/2"]);
  await expect.poll(() => unclicked.page?.url).toBe("about:blank");
  expect(panel.front).toBeUndefined();
});
