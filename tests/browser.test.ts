// The built-in browser in the whole app: a person at it with clicks and keys, and the agent through its endpoint.
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { createServer as createHttpServer } from "node:http";
import { join, resolve } from "node:path";
import { text } from "node:stream/consumers";
import { WebSocket } from "undici";
import { expect, onTestFinished, test } from "vitest";
import { startSites } from "../tools/dev-sites/sites.mjs";
import { type BrowserPage, createProtocol, drivePage } from "./support/browser.ts";
import { type Desktop, type DesktopOptions, invoke, startDesktop } from "./support/desktop.ts";
import { freePort } from "./support/free-port.ts";
import { click, clickElement } from "./support/page.ts";
import { until } from "./support/until.ts";

/**
 * Starts the sites and the app, and returns once the app says that it is ready. The debugging port
 * is picked beforehand, because the app learns it from its environment. A test's own variables
 * come last and so add to or replace the one set here.
 */
async function openApp({ env, ...options }: DesktopOptions = {}) {
  const sites = await startSites();
  onTestFinished(sites.close);
  const port = await freePort();
  const desktop = await startDesktop({
    ...options,
    env: { TIDEWELL_DESKTOP_REMOTE_DEBUG_PORT: String(port), ...env },
  });
  const page = await desktop.page();
  await until(() => page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'));
  return { site: sites.url, port, desktop, page };
}

/**
 * A piece of code to be evaluated in the window's page, where this element marks the place of the
 * tab. The website's own document is reached through tabPage instead.
 */
const WEBSITE = `document.querySelector("tidewell-tab")`;

/** Returns the browser's answer to tools, once it listens. */
const greeting = (port: number) =>
  until(() =>
    fetch(`http://127.0.0.1:${port}/json/version`).then(
      (answer) => answer.json(),
      () => undefined,
    ),
  );

/** Drives the page of the tab itself, through the endpoint for tools. */
async function tabPage(port: number): Promise<BrowserPage> {
  const { webSocketDebuggerUrl } = Object(await greeting(port));
  const socket = new WebSocket(webSocketDebuggerUrl);
  onTestFinished(() => socket.close());
  // Sending on a socket that is still connecting throws, so wait for it to open.
  await new Promise((open) => {
    socket.onopen = open;
  });
  const { send, receive } = createProtocol((message) => socket.send(message));
  // Answers must be received before drivePage sends its first command, or it would wait for one
  // that nobody has read.
  socket.onmessage = ({ data }) => receive(String(data));
  const page = await drivePage(send);
  // Ignore failures: a page that is loading another document can't answer.
  return { ...page, evaluate: (expression) => page.evaluate(expression).catch(() => undefined) };
}

/** Returns the middle of the element with this name, once it is there and can be pressed. */
async function middle(page: BrowserPage, selector: string, name: string): Promise<[number, number]> {
  // The name may be the label, the visible text or the name attribute, and the first match counts.
  // A disabled element, one in a part marked as unread and one without width are treated as not
  // there yet, so the wait goes on. A box at x 100 with width 40 gives 120.
  const place = await until(() =>
    page.evaluate(`(() => {
      const isCalled = (one) => [one.ariaLabel, one.innerText?.trim(), one.name].includes(${JSON.stringify(name)});
      const found = [...document.querySelectorAll(${JSON.stringify(selector)})].find(isCalled);
      const isUsable = found && !found.disabled && !found.closest("[data-unread]");
      const box = isUsable && found.getBoundingClientRect();
      return box?.width ? [box.x + box.width / 2, box.y + box.height / 2] : undefined;
    })()`),
  );
  if (!Array.isArray(place)) throw new Error(`No place for ${name}`);
  return [Number(place[0]), Number(place[1])];
}

/** Clicks in a tab by way of the app's window, which shows the tab's picture. */
async function clickInTab(
  page: BrowserPage,
  tab: BrowserPage,
  selector: string,
  name: string,
): Promise<void> {
  // Wait until the tab keeps its size. A panel that closes beside the tab makes it larger, and moves its content.
  await until(async () => {
    const place = await page.evaluate(`(() => {
      const box = document.querySelector("tidewell-tab")?.getBoundingClientRect();
      return box && [box.width, box.height].map(Math.round).join();
    })()`);
    // Compares two texts such as "800,600": the size of the element in the window and the size
    // that the website itself sees. They differ as long as the tab has not taken over a new size.
    return place && place === (await tab.evaluate("[innerWidth, innerHeight].join()"));
  });
  // Wait until the page is drawn, as a click hits the page as it was last drawn.
  await tab.evaluate("delete globalThis.isDrawn");
  // The frame callback runs just before drawing and the timeout after it, so the mark is set once
  // a frame is done. It has to be deleted before, as the mark of an earlier click would still be
  // there.
  const draw = "requestAnimationFrame(() => setTimeout(() => { isDrawn = true; }))";
  // While the mark is missing, each try asks for a frame and yields undefined, which keeps the
  // wait going. So it also works when another document has replaced the page in between.
  await until(() => tab.evaluate(`globalThis.isDrawn ?? void ${draw}`));
  const [x, y] = await middle(tab, selector, name);
  const corner = await until(() =>
    page.evaluate(`(() => {
      const box = document.querySelector("tidewell-tab")?.getBoundingClientRect();
      return box && [box.x, box.y];
    })()`),
  );
  const [left, top] = Array.isArray(corner) ? corner.map(Number) : [];
  // The place is relative to the website, so the corner of the tab is added: 50, 20 in a tab at
  // 600, 80 is clicked at 650, 100.
  await page.click(x + (left ?? 0), y + (top ?? 0));
}

const shows = (page: BrowserPage, text: string) =>
  until(() => page.evaluate(`document.body?.innerText.includes(${JSON.stringify(text)})`));

/**
 * Types as a hand does: the window's page learns of each key before it becomes a letter, and whatever has the focus gets
 * it. `type` also writes into the last field when a button has the focus.
 */
async function typeKeys(page: BrowserPage, text: string): Promise<void> {
  // The key-down carries the text and thereby enters the letter. The key-up has none.
  for (const key of text)
    for (const type of ["keyDown", "keyUp"])
      await page.command("Input.dispatchKeyEvent", { type, key, ...(type === "keyDown" && { text: key }) });
}

/**
 * In the DevTools protocol, the modifier 2 is the Ctrl key.
 */
const CTRL_W = { key: "w", code: "KeyW", windowsVirtualKeyCode: 87, modifiers: 2 };

/**
 * A raw key-down enters no letter, as is right for a shortcut. It goes to whatever has the focus,
 * so the caller must have put that where it is needed.
 */
async function closeTabByKey(page: BrowserPage): Promise<void> {
  for (const type of ["rawKeyDown", "keyUp"])
    await page.command("Input.dispatchKeyEvent", { type, ...CTRL_W });
}

test("a person opens a shop, fills in its form, gets a file and goes back", async () => {
  const { site, port, desktop, page } = await openApp();
  // Tools may connect before there is a tab.
  await greeting(port);
  await click(page, "Browser");
  await until(() => page.evaluate('document.activeElement?.ariaLabel === "Address"'));
  await page.type("no address");
  await page.press("Enter");
  await shows(page, "That is no address.");
  // Escape has to clear away the wrong address. Otherwise the next one would be typed behind it.
  await page.press("Escape");
  await page.type(site.replace("http://", ""));
  await page.press("Enter");
  const tab = await tabPage(port);
  await clickInTab(page, tab, "a", "Order something");
  await clickInTab(page, tab, "input", "name");
  // The keys go to the app's window, which passes them on to the website. Wait for the website's
  // own focus, as a key that came earlier would miss the field.
  await until(() => tab.evaluate('document.activeElement?.name === "name"'));
  await page.type("Ada");
  // Sending the form before the last letter has arrived would order for a shorter name.
  await until(() => tab.evaluate('document.activeElement?.value === "Ada"'));
  await page.press("Enter");
  await shows(tab, "Thank you, Ada");
  await clickInTab(page, tab, "a", "Download the receipt");
  await shows(page, "Saved receipt.txt");
  expect(await readFile(join(desktop.home, "Downloads/receipt.txt"), "utf8")).toContain("Green tea");
  // What is typed while a new tab comes is its address.
  await page.evaluate(`document.querySelector("[aria-label='New tab']").click()`);
  await page.type(`${site.replace("http://", "")}/receipt-list`);
  await page.press("Enter");
  // Gives the title of each tab and whether it is in front. The mark counts by being there,
  // whatever its value.
  const fronts = `[...document.querySelectorAll(".browser-tab")].map((one) => [one.title, "front" in one.dataset])`;
  await until(async () => JSON.stringify(await page.evaluate(fronts)).includes("receipt-list"));
  expect(await page.evaluate(fronts)).toHaveLength(2);
  await page.evaluate(`document.querySelector("[data-front] [aria-label^=Close]").click()`);
  await until(async () => Object(await page.evaluate(fronts)).length === 1);
  // This still drives the first document. Its page must have stayed as it was while the second tab
  // lay in front of it.
  await shows(tab, "Thank you, Ada");

  await click(page, "Back");
  await shows(tab, "Send the order");

  // Ctrl+W closes a tab while one has the keyboard, and afterwards the window.
  const press = () => void desktop.command("Input.dispatchKeyEvent", { type: "rawKeyDown", ...CTRL_W });
  const hasTabs = (count: number) =>
    until(() => page.evaluate(`document.querySelectorAll(".browser-tab").length === ${count}`));
  const hasKeyboard = () =>
    until(() => page.evaluate('document.activeElement?.localName === "tidewell-tab"'));
  // The ", 0" makes a plain number the value of the expression, in place of what createTab
  // returns.
  await page.evaluate(`__TIDEWELL_DESKTOP__.browser.createTab("${site}"), 0`);
  await page.evaluate(`__TIDEWELL_DESKTOP__.browser.createTab("${site}trouble"), 0`);
  await hasTabs(3);
  // The tabs move while their titles come.
  await until(() => page.evaluate(`!document.querySelector(".browser-tab .working-dot")`));
  await click(page, "Close Trouble");
  await hasTabs(2);
  // The keyboard must move on, as the pressed button has disappeared with its tab.
  await hasKeyboard();
  press();
  await hasTabs(1);
  // Press "Back" until it is disabled.
  await until(() =>
    page.evaluate(`(() => {
      const back = document.querySelector("[aria-label=Back]");
      back.focus();
      back.click();
      return back.disabled;
    })()`),
  );
  // The button that had the focus is disabled now, so again the keyboard has to move to the tab
  // before Ctrl+W can close it.
  await hasKeyboard();
  press();
  await hasTabs(0);
  // Closing the last tab must leave the window open. It is the next Ctrl+W that ends the app.
  expect(await page.evaluate("__tidewellControl.snapshot().phase")).toBe("ready");
  // The app may be gone before it can answer this command, so a failure is ignored and the exit
  // code decides.
  desktop.command("Input.dispatchKeyEvent", { type: "rawKeyDown", ...CTRL_W }).catch(() => {});
  expect(await desktop.exit).toBe(0);
});

/**
 * The word lies 3000 pixels below the form, so that finding it has to scroll the page.
 */
const UPLOAD = `<title>Upload</title><form method="post" enctype="multipart/form-data">
  <input type="file" name="file"><button>Send</button></form><p style="margin-top: 3000px">one needle</p>`;

test("a person gives a site a file, finds a word, and goes on through a proxy with a login", async () => {
  const requests: string[] = [];
  // One server is both the site and the proxy to all others.
  const server = createHttpServer(async (request, response) => {
    const { method, url, headers } = request;
    requests.push(`${method} ${url} ${headers["proxy-authorization"]}`);
    response.writeHead(200, { "content-type": "text/html" });
    // After this tag, the browser shows everything as it stands. The sent file can thus be read
    // from the page as text.
    response.end(method === "POST" ? `<plaintext>${await text(request)}` : UPLOAD);
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, "listening");
  const address = `127.0.0.1:${Object(server.address()).port}`;
  // The file dialog is answered with this project's package.json, whose name is looked for after
  // the upload. The ending of the variable, WORK, is the name "work" by which the proxy is chosen
  // later.
  const { port, page } = await openApp({
    answers: [{ kind: "open-dialog", answer: [resolve("package.json")] }],
    env: { TIDEWELL_BROWSER_PROXY_WORK: `http://ada:secret@${address}` },
  });
  await click(page, "Browser");
  await until(() => page.evaluate('document.activeElement?.ariaLabel === "Address"'));
  await page.type(address);
  await page.press("Enter");
  const tab = await tabPage(port);
  await clickInTab(page, tab, "input", "file");
  await until(() => tab.evaluate('document.querySelector("input").files.length'));

  const find = { type: "rawKeyDown", key: "f", code: "KeyF", windowsVirtualKeyCode: 70, modifiers: 2 };
  const isAt = (selector: string) =>
    until(() => page.evaluate(`document.activeElement?.matches("${selector}")`));
  for (const word of ["nowhere", "needle"]) {
    // Repeat the key: until the app knows that it has the focus, the site gets it.
    let pressedAt = 0;
    await until(() => {
      // The clock counts from the start of the process and not from the test, so with 0 as the
      // last press the key is normally sent on the first try. After that, at least three seconds
      // lie between two presses.
      if (performance.now() - pressedAt > 3000) {
        void page.command("Input.dispatchKeyEvent", find);
        pressedAt = performance.now();
      }
      return page.evaluate('document.activeElement?.matches("[aria-label^=Find]")');
    });
    await page.type(word);
    await page.press("Enter");
    if (word === "nowhere") await shows(page, "Not found");
    else await until(() => tab.evaluate("scrollY > 1000 && String(getSelection()) === 'needle'"));
    // Escape closes the search and must give the keyboard back to the website, from where the next
    // round starts.
    await page.press("Escape");
    await isAt("tidewell-tab");
  }

  // The search has scrolled the form out of sight, and a click needs a place that is visible.
  await tab.evaluate("scrollTo(0, 0)");
  await clickInTab(page, tab, "button", "Send");
  await shows(tab, '"name": "tidewell"');
  // After opening a site by its address, the person can scroll it by keys.
  await page.command("Input.dispatchKeyEvent", {
    ...find,
    key: "l",
    code: "KeyL",
    windowsVirtualKeyCode: 76,
  });
  await isAt("[aria-label=Address]");
  await page.type(address);
  await page.press("Enter");
  await isAt("tidewell-tab");
  // Waits for the proxy before it goes to the site. No real server has a name under ".example", so
  // the request can arrive here through the proxy alone.
  await page.evaluate(`{
    const { browser } = __TIDEWELL_DESKTOP__;
    void browser.setProxy({ name: "work" }).then(() => browser.navigate("http://shop.example/"));
  }`);
  // The server never asks for a login, so the app has to send the one from the variable without
  // being asked.
  const login = Buffer.from("ada:secret").toString("base64");
  await until(() => requests.includes(`GET http://shop.example/ Basic ${login}`));
});

test("the agent finds a price, and for every click and text it asks", async () => {
  const { site, port, desktop, page } = await openApp();
  await page.type("Good morning");
  await page.press("Enter");
  await shows(page, "You wrote: Good morning");
  // Each call of the agent names its conversation, so one must have begun before there can be an
  // agent.
  const sessionId = await until(() => page.evaluate("__tidewellControl.snapshot().conversation?.id"));
  const ask = await agentOf(desktop, sessionId);

  const shop = await ask("open", { url: site });
  expect(shop).toMatchObject({ ok: true, title: "Corner Shop", trust: "untrusted-site-content" });
  expect(shop.text).toContain("4.20 €");
  // The panel has opened by itself, but the keyboard stays in the message field.
  await middle(page, "button", "New tab");
  expect(await page.evaluate("document.activeElement.localName")).toBe("textarea");

  const order = await ask("navigate", { url: `${site}order` });
  // The agent gets a page as text in which elements carry marks: from 'textbox "Name" [e1]' this
  // takes "e1". It finds the first element of the role, or undefined if there is none.
  const refOf = ({ text }: { text: string }, role: string) =>
    new RegExp(`${role} ".*?" \\[(e\\d+)\\]`).exec(text)?.[1];
  const field = { observation: order.observation, ref: refOf(order, "textbox") };
  // The text ends with a backspace and an escape character. Pressed as keys, the first would leave
  // "Ad", but "Ada" must arrive. The call isn't awaited yet, because it answers after the person
  // has decided.
  const typing = ask("type", { ...field, text: "Ada\u0008\u001b" });
  await shows(page, "Type this text into a field");
  // This question counts like all others, and is found from the conversation.
  await click(page, "Hide the browser");
  await shows(page, "Needs you");
  await click(page, "Show it");
  await click(page, "Allow once");
  const typed = await typing;
  expect(typed.text).toContain('textbox "Name" [e1]: Ada');

  // The mark and the observation both come from the latest answer, as the two are sent together to
  // say which element is meant.
  const send = { observation: typed.observation, ref: refOf(typed, "button") };
  const clicking = ask("click", send);
  await shows(page, "Send the order");
  // What the person types next may be a password for the page, and becomes no message.
  const focused = () => page.evaluate("document.activeElement.localName");
  const turnToTab = () => clickElement(page, "its tab", `document.querySelector(".browser-tab-name")`);
  await turnToTab();
  // While the question takes the website's place, this element holds the focus. Typed letters end
  // there instead of in the message.
  expect(await focused()).toBe("tidewell-absent-site");
  await click(page, "Take over");
  // Taking over settles the open question as well: the agent hears that it is paused and that its
  // click was not carried out.
  expect(await clicking).toMatchObject({ ok: false, code: "paused", dispatched: false });
  await until("the website has the keys", async () => (await focused()) === "tidewell-tab");
  // The second half of a double click changes nothing.
  await click(page, "Let the agent go on", 2);
  expect(await focused()).toBe("tidewell-tab");
  expect(await ask("observe")).toMatchObject({ code: "paused" });
  await click(page, "Let the agent go on");
  // Wait until the app has handled the click. Before that, the agent would still be told to wait.
  await until(() => page.evaluate('!document.body.innerText.includes("Let the agent go on")'));
  expect(await page.evaluate("document.activeElement.localName")).toBe("textarea");
  // The observation from before the pause still serves, as the person has changed nothing on the
  // page.
  const again = ask("click", send);
  await click(page, "Allow once");
  expect((await again).text).toContain("Thank you, Ada");

  // The tabs belong to a conversation. Another one is told that it has no tab, and doesn't get to
  // see this one's page.
  expect((await agentOf(desktop, "another").then((other) => other("observe"))).code).toBe("tab_closed");
  // This port is the app's own debugging endpoint, through which a page could be driven without
  // any question, so the agent is kept from it.
  expect(await ask("open", { url: `http://localhost:${port}/json` })).toMatchObject({
    code: "website_blocked",
  });

  // The button moves while the person reads the question. The agent must still click the same button.
  const trouble = await ask("navigate", { url: `${site}trouble` });
  const ref = /button "Runs away" \[(e\d+)\]/.exec(trouble.text)?.[1];
  const chasing = ask("click", { observation: trouble.observation, ref });
  await click(page, "Allow once");
  const caught = await chasing;
  expect(caught).toMatchObject({ ok: true, title: "Caught" });

  // Whoever only looks at the agent's work writes nowhere, and sees what it opens next. Ctrl+W closes that, not the window.
  const last = ask("click", { observation: caught.observation, ref });
  await shows(page, "Allow once");
  await turnToTab();
  await typeKeys(page, "Ada");
  await page.press("Tab");
  await click(page, "Deny");
  expect(await last).toMatchObject({ code: "denied" });
  expect(await ask("open", { url: site })).toMatchObject({ ok: true });
  // The title is missing while no tab is in front, which the waits below treat as not yet.
  const front = () => page.evaluate(`document.querySelector("[data-front] .title")?.innerText`);
  await until("the new tab is in front", async () => (await front()) === "Corner Shop");
  await closeTabByKey(page);
  await until("the old one is in front", async () => (await front()) === "Caught");
});

test("whatever opens, the person goes on writing, and the site covers nothing", async () => {
  const { site, desktop, page } = await openApp();
  await page.type("Good morning");
  await page.press("Enter");
  const sessionId = await until(() => page.evaluate("__tidewellControl.snapshot().conversation?.id"));
  const ask = await agentOf(desktop, sessionId);
  /** Waits until the tab fills its place, and the message field is completely visible. */
  const isInPlace = () =>
    until(() =>
      page.evaluate(`(() => {
        const box = (selector) => document.querySelector(selector)?.getBoundingClientRect();
        const [tab, place, field] = ["tidewell-tab", ".browser-place", ".composer"].map(box);
        const isSame = tab && place && ["x", "y", "width", "height"].every((side) => Math.abs(tab[side] - place[side]) < 1);
        const isApart = isSame && (field.right <= tab.left || field.top >= tab.bottom);
        return isApart && field.left >= 0 && field.right <= innerWidth && field.bottom <= innerHeight;
      })()`),
    );
  // Runs the same steps at three widths, so that the browser is checked both beside and above or
  // below the message field, whichever the app chooses. The scale 0 leaves that of the screen as
  // it is.
  for (const width of [1180, 900, 640]) {
    const size = { width, height: 600, deviceScaleFactor: 0, mobile: false };
    await page.command("Emulation.setDeviceMetricsOverride", size);
    await until(() => page.evaluate(`innerWidth === ${width}`));
    // The sentence is begun before the agent opens the site and finished after it. If the focus
    // had moved in between, "word" would be missing from the field.
    await page.type("half a ");
    expect(await ask("open", { url: site })).toMatchObject({ ok: true });
    await isInPlace();
    await page.type("word");
    // Bound to the end of the text alone, as the field may still hold the words of an earlier
    // round.
    expect(await page.evaluate("document.activeElement.value")).toMatch(/half a word$/);
    // The tab outlives the window's page. After loading again, the page must find it and give it
    // its place once more.
    await page.reload();
    await isInPlace();
    await page.evaluate("__TIDEWELL_DESKTOP__.browser.closeAllTabs(), 0");
    await until(() => page.evaluate('!document.querySelector("tidewell-tab, .browser")'));
    await until(() => page.evaluate('document.activeElement?.ariaLabel === "Message"'));
  }
});

test("whatever covers the conversation in a small window, answers are heard and questions seen", async () => {
  const { site, desktop, page } = await openApp();
  // As with a large zoom.
  const size = { width: 640, height: 350, deviceScaleFactor: 0, mobile: false };
  await page.command("Emulation.setDeviceMetricsOverride", size);
  await page.type("Good morning");
  await page.press("Enter");
  await shows(page, "You wrote: Good morning");
  /** Screen readers read all that is new to them, also what was only hidden. */
  const isHeard = async () => {
    // What is hidden or inert is missing from this tree. The log would be missing too if it lay in
    // such a part, and would be read aloud anew on its return.
    const { nodes } = await page.command("Accessibility.getFullAXTree", {});
    return nodes.some((one: { role?: { value: string } }) => one.role?.value === "log");
  };
  await page.press("Ctrl+,");
  await until(() => page.evaluate(`Boolean(document.querySelector(".settings"))`));
  expect(await isHeard()).toBe(true);
  await page.press("Escape");
  await click(page, "Show or hide the sidebar");
  // The message field can't be used under the sidebar, yet the log has to stay in the tree. The
  // two can therefore not depend on the same inert part.
  await until(() => page.evaluate(`document.querySelector(".composer").closest("[inert]") !== null`));
  expect(await isHeard()).toBe(true);
  await click(page, "Show or hide the sidebar");

  const sessionId = await until(() => page.evaluate("__tidewellControl.snapshot().conversation?.id"));
  const ask = await agentOf(desktop, sessionId);
  await ask("open", { url: site });
  const { observation, text } = await ask("navigate", { url: `${site}order` });
  const ref = /textbox ".*?" \[(e\d+)\]/.exec(text)?.[1];
  let seen = observation;
  // The click on an answer scrolls to it, and the next question has to show its beginning again.
  for (const text of ["Ada", "Bob"]) {
    const typing = ask("type", { observation: seen, ref, text });
    // The heading must start inside the panel and the name below it must end there, while the
    // message field still fits into the low window.
    await until("the question and the message field are seen", () =>
      page.evaluate(`(() => {
        const box = (selector) => document.querySelector(selector)?.getBoundingClientRect();
        const [card, name, panel, field] = [".browser-card h2", ".browser-card bdi", ".browser", ".composer"].map(box);
        return name && card.top >= panel.top && name.bottom <= panel.bottom && field.bottom <= innerHeight;
      })()`),
    );
    expect(await isHeard()).toBe(true);
    await click(page, "Allow once");
    const typed = await typing;
    expect(typed).toMatchObject({ ok: true });
    // The next action has to name the newest observation. The mark of the field stays the same
    // throughout.
    seen = typed.observation;
  }
});

test("what is typed in the browser reaches neither the agent nor another page when its tab goes", async () => {
  const { site, desktop, page } = await openApp();
  await page.type("Good morning");
  await page.press("Enter");
  await shows(page, "You wrote: Good morning");
  const sessionId = await until(() => page.evaluate("__tidewellControl.snapshot().conversation?.id"));
  const ask = await agentOf(desktop, sessionId);
  const type = (text: string) => typeKeys(page, text);
  const message = () => page.evaluate(`document.querySelector(".composer textarea").value`);
  const shownTab = () => page.evaluate(`document.querySelector("tidewell-tab")?.dataset.browserTabId`);
  const shown = (tabId: unknown) => until("the tab is shown", async () => (await shownTab()) === tabId);
  const address = `document.querySelector(".browser .address input")`;
  const hasKeys = () => page.evaluate(`document.activeElement.matches(".composer textarea")`);

  const first = await ask("open", { url: site });
  await shown(first.tabId);
  await clickElement(page, "the website", WEBSITE);
  await type("pass");
  const second = await ask("open", { url: site });
  await type("word");
  // The word was cut in two by the agent's call. Its second half must not have ended in the
  // message, and the person's tab must still be the one in front.
  expect([await shownTab(), await message()]).toEqual([first.tabId, ""]);
  await page.evaluate(`__TIDEWELL_DESKTOP__.browser.selectTab("${second.tabId}"), 0`);
  await shown(second.tabId);

  await clickElement(page, "the address", address);
  await type("half an");
  await ask("close", { tabId: second.tabId });
  await shown(first.tabId);
  // An address that starts with "http" is the one of the first tab. Until then the field might
  // still show what was typed for the closed one.
  await until("the typed address is gone", () => page.evaluate(`${address}?.value.startsWith("http")`));
  expect(await hasKeys()).toBe(false);
  await type("address");
  // The field in which the person was writing has gone with its tab. The rest of the text is
  // dropped, because nobody has turned to the message.
  expect(await message()).toBe("");

  await clickElement(page, "the message", `document.querySelector(".composer textarea")`);
  await type("Thanks");
  expect(await message()).toBe("Thanks");

  // A question beside the message doesn't take the keys, nor does the page that it is about.
  const { observation, text } = await ask("observe");
  // Takes the first mark of the page, whatever element it stands for. What matters is that the
  // agent's click raises a question.
  const clicking = ask("click", { observation, ref: /\[(e\d+)\]/.exec(text)?.[1] });
  await click(page, "Allow once");
  expect(await clicking).toMatchObject({ ok: true });
  await shown(first.tabId);
  await type(" a lot");
  expect(await message()).toBe("Thanks a lot");

  // Whoever leaves the settings writes a message, although the website comes back beside it.
  await page.press("Ctrl+,");
  // The element is taken out of the page while the settings are open, so there is no identifier to
  // read.
  await until("the settings cover the website", async () => (await shownTab()) === undefined);
  await page.press("Escape");
  await shown(first.tabId);
  await type("!");
  expect(await message()).toBe("Thanks a lot!");

  const isClosed = () => until("no tab is left", async () => (await shownTab()) === undefined);
  await clickElement(page, "the website", WEBSITE);
  await type("pass");
  await ask("close", { tabId: first.tabId });
  await isClosed();
  await type("word");
  // Here the agent has closed the tab, so the rest of the password goes nowhere. The next steps
  // show the contrast, where the person closes it.
  expect(await message()).toBe("Thanks a lot!");
  // The person's own key says that they are done there.
  for (const [place, text] of [
    [WEBSITE, " And"],
    [address, " then?"],
  ] as const) {
    // Goes through it once with the focus in the website and once in the address field. Both times
    // the keys must move on to the message, so that both parts of the sentence arrive.
    await shown((await ask("open", { url: site })).tabId);
    await clickElement(page, "the browser", place);
    await closeTabByKey(page);
    await isClosed();
    await until("the message has the keys", hasKeys);
    await type(text);
  }
  expect(await message()).toBe("Thanks a lot! And then?");
});

/** Asks after each question mark, and twice after "!". Shows in its title what has been typed. */
const ASKING = `<input aria-label="Name" style="position: fixed; inset: 0; width: 100%; height: 100%"
  oninput="document.title = value; if (value.endsWith('?')) setTimeout(() => confirm('Sure?'));
  if (value.endsWith('!')) setTimeout(() => { document.title = prompt('Who?') + prompt('Secret?'); })">`;

/**
 * Serves one and the same page under every path, on a port that the system picks, and returns its
 * address.
 */
async function startAsking(site = ASKING): Promise<string> {
  const server = createHttpServer((_request, response) => {
    response.writeHead(200, { "content-type": "text/html" }).end(site);
  }).listen(0, "127.0.0.1");
  // Open connections would keep the server from closing, so they are cut right after it stops
  // listening.
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, "listening");
  return `http://127.0.0.1:${Object(server.address()).port}`;
}

async function openSite(page: BrowserPage, url: string): Promise<void> {
  // Returns when the tab has its element and no tab shows the dot of a page that is still loading.
  await page.evaluate(`__TIDEWELL_DESKTOP__.browser.openUrl("${url}"), 0`);
  await until("the site is loaded", () =>
    page.evaluate(`${WEBSITE} !== null && document.querySelector(".browser-tab .working-dot") === null`),
  );
}

test("what a person writes in the browser arrives whole while the agent opens other pages", async () => {
  const asking = await startAsking();
  const { site, desktop, page } = await openApp();
  // This leaves a step of a tool in the conversation. Its button is what the person presses at the
  // end of the test.
  await page.type(`/run echo ${site}`);
  await page.press("Enter");
  await shows(page, "The tool answered: http");
  const ask = await agentOf(desktop, await page.evaluate("__tidewellControl.snapshot().conversation.id"));
  const text = "This sentence stays whole, whatever the agent opens while somebody is writing it";
  const isWhole = (what: string, value: string) =>
    until(`${what} has the whole text`, async () => (await page.evaluate(value)) === text);
  // Cuts the sentence at 20 and at 60 letters: the first part comes before the agent's call, the
  // second while it runs, and the last after the agent has gone to another page. A change of focus
  // at any of these moments would leave a gap.
  const writeWhile = async (url: string) => {
    await typeKeys(page, text.slice(0, 20));
    const opening = ask("open", { url });
    await typeKeys(page, text.slice(20, 60));
    await opening;
    // The agent goes on where it was, and not in the person's tab.
    expect(await ask("navigate", { url: site })).toMatchObject({ ok: true });
    await typeKeys(page, text.slice(60));
  };
  // The asking page copies its field into its title, so the tab's title shows what has arrived in
  // the website.
  const title = `document.querySelector("[data-front] .title").innerText`;
  await openSite(page, asking);
  await clickElement(page, "the website", WEBSITE);
  await writeWhile(site);
  await isWhole("the website", title);
  // The test serves no site at this address. A page that fails to load must not come in front of
  // the person's tab either.
  await ask("open", { url: "http://127.0.0.1:1" });
  await isWhole("the website", title);
  await click(page, "Browser menu");
  await click(page, "Find in the page");
  await until("the words to find have the keys", () =>
    page.evaluate(`document.activeElement.ariaLabel === "Find in the page"`),
  );
  // The same again with the focus in a field of the app itself, where no website could hold on to
  // the keys.
  await writeWhile("http://127.0.0.1:1");
  await isWhole("the search", "document.activeElement.value");
  await click(page, "New tab");
  await until("the address has the keys", () =>
    page.evaluate(`document.activeElement.ariaLabel === "Address"`),
  );
  await writeWhile(site);
  await isWhole("the address", "document.activeElement.value");

  // The tab that the person has just turned to is the one that Ctrl+W closes.
  const tabs = `[...document.querySelectorAll(".browser-tab-name")]`;
  await clickElement(page, "the first tab", `${tabs}[0]`);
  await isWhole("the first tab", title);
  await clickElement(page, "the second tab", `${tabs}[1]`);
  await until("it is in front", () => page.evaluate(`${title} === "Corner Shop"`));
  const count = Number(await page.evaluate(`${tabs}.length`));
  await closeTabByKey(page);
  // One tab less is not enough: the first one must still have its whole text, which shows that the
  // right tab was closed.
  await until("a tab is closed", () => page.evaluate(`${tabs}.length === ${count - 1}`));
  await isWhole("the first tab", `${tabs}[0].innerText`);

  // What is written for the agent never goes to a website.
  await clickElement(page, "the website", WEBSITE);
  // The person turns from the website to the conversation without clicking on the message field.
  // What they type next must still become the message.
  await clickElement(page, "the step", `document.querySelector("main .transcript button")`);
  await typeKeys(page, "Thanks");
  expect(await page.evaluate(`document.querySelector(".composer textarea").value`)).toBe("Thanks");
});

/** Shows in its title what has been typed, as long as it has a cursor. Keeps each style that it has ever had. */
const SIGN_IN = `<input autofocus><script>
  const field = document.querySelector("input");
  const hasCursor = () => getComputedStyle(field).caretColor !== "rgba(0, 0, 0, 0)";
  const styles = new Set();
  setInterval(() => {
    document.adoptedStyleSheets.forEach((style) => styles.add(style));
    document.adoptedStyleSheets = [...styles];
    document.title = hasCursor() ? "Typed " + field.value : "Idle";
  }, 50);
</script>`;

test("whoever turns to a website writes there, and one beside what they write has no cursor", async () => {
  const signIn = await startAsking(SIGN_IN);
  const { desktop, page } = await openApp();
  // Makes the agent answer with this link, so that the person can open the site from the
  // conversation.
  await page.type(`/say [Sign in](${signIn})`);
  await page.press("Enter");
  const link = `document.querySelector(".answer a")`;
  await until("the link is there", () => page.evaluate(`${link} !== null`));
  const field = `document.querySelector(".composer textarea")`;
  const message = () => page.evaluate(`${field}.value`);
  const title = () => page.evaluate(`document.querySelector("[data-front] .title")?.innerText`);
  const isCalled = (name: string) =>
    until(`the site is called ${name}`, async () => (await title()) === name);
  // What is typed before the site is there is no message, nor is the password behind the name.
  await clickElement(page, "the link", link);
  // These keys fall into the time before the site can take them. As neither part may show up
  // anywhere, the title below has to be "Typed" with nothing behind it.
  await typeKeys(page, "ad");
  await page.press("Tab");
  await typeKeys(page, "min");
  await isCalled("Typed");
  await typeKeys(page, "Ada");
  await isCalled("Typed Ada");
  expect(await message()).toBe("");

  await clickElement(page, "the message", field);
  // The field in the website keeps its own focus while the person writes elsewhere. Its cursor
  // must be invisible then, which the page reports as "Idle".
  await isCalled("Idle");
  await clickElement(page, "its tab", `document.querySelector(".browser-tab-name")`);
  await isCalled("Typed Ada");
  await typeKeys(page, " L");
  // Pressing the tab's name is enough to write on at the old place, after the text that was there.
  await isCalled("Typed Ada L");
  await clickElement(page, "the message", field);
  await click(page, "Reload");
  // Pressing "Reload" turns to the website as well. Its field is empty again but has a cursor,
  // although the message had the keys before.
  await isCalled("Typed");

  // Whoever only looks at a site goes on with the message, also if the agent has opened it for them.
  await clickElement(page, "the message", field);
  await typeKeys(page, "Thanks");
  const sessionId = await page.evaluate("__tidewellControl.snapshot().conversation.id");
  expect(await (await agentOf(desktop, sessionId))("open", { url: signIn })).toMatchObject({ ok: true });
  await isCalled("Idle");
  // Pressed twice, so that the browser goes and comes back. The keys stay with the message all the
  // while, and the "!" is added to it.
  await click(page, "Browser");
  await click(page, "Browser");
  await typeKeys(page, "!");
  expect(await message()).toBe("Thanks!");
  const { nodes } = await page.command("Accessibility.getFullAXTree", {});
  // No note about waiting for the site may be left for a screen reader while the person writes
  // their message.
  const isWaiting = (one: { name?: { value: string } }) => one.name?.value.startsWith("Waiting") === true;
  expect(nodes.some(isWaiting)).toBe(false);

  // The app's own keys work while the site has the keyboard.
  await clickElement(page, "the link", link);
  await isCalled("Typed");
  const newConversation = { key: "n", code: "KeyN", windowsVirtualKeyCode: 78, modifiers: 2 };
  await page.command("Input.dispatchKeyEvent", { type: "rawKeyDown", ...newConversation });
  // The link stood in the old conversation, so its absence shows that another one is open.
  await until("a new conversation is there", () => page.evaluate(`${link} === null`));
});

test("the rest of a password is no message, though the window's page has crashed in the middle", async () => {
  const asking = await startAsking();
  const { desktop, page } = await openApp();
  await openSite(page, asking);
  await clickElement(page, "the website", WEBSITE);
  await typeKeys(page, "pass");
  await shows(page, "pass");
  // A crashed page can't answer the command that crashed it. The failure is ignored, and the app's
  // output tells when it has happened.
  desktop.command("Page.crash").catch(() => {});
  await until(() => desktop.output.text.includes("renderer process exited unexpectedly"));
  // The former connection belongs to the page that has crashed, so everything from here on needs a
  // new one.
  const again = await desktop.page();
  const message = `document.querySelector(".composer textarea")`;
  await until("the website is back", async () => {
    // Types on every try and not just once, so that keys fall into each moment of the recovery,
    // also before the website has its place again.
    await typeKeys(again, "word");
    return again.evaluate(`${WEBSITE} !== null`);
  });
  expect(await again.evaluate(`${message}.value`)).toBe("");
  await clickElement(again, "the message", message);
  await typeKeys(again, "Thanks");
  expect(await again.evaluate(`${message}.value`)).toBe("Thanks");
});

test("after a question in the tab's place, the person writes on where they were", async () => {
  const asking = await startAsking();
  const { desktop, page } = await openApp();
  await page.type("Good morning");
  await page.press("Enter");
  await shows(page, "You wrote: Good morning");
  const sessionId = await until(() => page.evaluate("__tidewellControl.snapshot().conversation?.id"));
  const ask = await agentOf(desktop, sessionId);
  await ask("open", { url: asking });

  const field = `document.querySelector(".composer textarea")`;
  const siteIsBack = () =>
    until("the site is back", () =>
      page.evaluate(`!document.querySelector(".browser-card") && !!document.querySelector("tidewell-tab")`),
    );
  // Focuses the button by code and is done once the button really has the focus. Cards that are
  // marked as unread are passed over, because they take no answer yet.
  const goTo = (name: string) =>
    until(`"${name}" has the keys`, () =>
      page.evaluate(`{
        const buttons = [...document.querySelectorAll(".browser-card:not([data-unread]) button")];
        const button = buttons.find((one) => one.innerText === "${name}");
        button?.focus();
        button !== undefined && document.activeElement === button;
      }`),
    );
  const press = async (name: string) => {
    await goTo(name);
    await page.press("Enter");
  };
  // Each key is the text that the person types, and its function settles the question in one way.
  // A failure thus shows in the message which way it was.
  const ways = {
    "allowed, ": () => press("Allow once"),
    "denied, ": () => press("Deny"),
    "marked, ": async () => {
      // A click on the question's text takes the focus out of the message before the answer is
      // given. The keys must find their way back all the same.
      await clickElement(page, "the question", `document.querySelector(".browser-card p")`);
      await click(page, "Deny");
    },
    "withdrawn, ": async () => {
      await goTo("Allow once");
      // Loading the page again takes away the element that the agent meant, so the question
      // disappears without an answer.
      await page.evaluate("__TIDEWELL_DESKTOP__.browser.reload(), 0");
      await siteIsBack();
    },
  };
  let written = "";
  for (const [way, answer] of Object.entries(ways)) {
    const { observation, text } = await ask("observe");
    const clicking = ask("click", { observation, ref: /\[(e\d+)\]/.exec(text)?.[1] });
    await answer();
    await typeKeys(page, way);
    await clicking;
    await siteIsBack();
    await typeKeys(page, way);
    // The text is typed once right after the answer and once after the site is back. After the
    // first way, the message must therefore be "allowed, allowed, ".
    written += way + way;
    expect(await page.evaluate(`${field}.value`)).toBe(written);
  }

  // The line above the site goes a moment after the agent's last step. A question that moves takes no answer just then.
  await until("the agent rests", () => page.evaluate(`document.querySelector(".browser-line") === null`));
  await clickElement(page, "the site", WEBSITE);
  // The question mark makes the page open a dialog of its own, which the app shows as a card in
  // the tab's place.
  await typeKeys(page, "Ada?");
  await click(page, "OK");
  await siteIsBack();
  await until("the site has the keys", () => page.evaluate(`document.activeElement.matches("tidewell-tab")`));
  await typeKeys(page, " Yes?");
  await shows(page, "Ada? Yes?");
  await shows(page, "Sure?");
  // This time the person leaves the site while its question is open. After the answer, the keys
  // belong to the message and not to the site that had asked.
  await clickElement(page, "the message", field);
  await press("Cancel");
  await siteIsBack();
  await typeKeys(page, "turned to");
  expect(await page.evaluate(`${field}.value`)).toContain("turned to");

  await clickElement(page, "the site", WEBSITE);
  // This makes the page ask twice in a row. The second question has to take the keys by itself, as
  // no click comes before "42". The page then puts both answers into its title, "Ada" and "42".
  await typeKeys(page, "!");
  await shows(page, "Who?");
  await clickElement(page, "the message", field);
  await clickElement(page, "the answer", `document.querySelector(".browser-card:not([data-unread]) input")`);
  await typeKeys(page, "Ada");
  await page.press("Enter");
  await shows(page, "Secret?");
  await typeKeys(page, "42");
  await click(page, "OK");
  await shows(page, "Ada42");

  // The question comes in front of the site in which they write. The rest of that text isn't for the agent's.
  const { tabId, observation, text } = await ask("open", { url: asking });
  const ref = /\[(e\d+)\]/.exec(text)?.[1];
  // Names the tab, so that the text goes to the page that the agent has opened and not to the
  // person's, which has the same content.
  const typing = ask("type", { tabId, observation, ref, text: "The agent" });
  await click(page, "Allow once");
  await typeKeys(page, "'s friend");
  expect(await typing).toMatchObject({ ok: true });
  await siteIsBack();
  await typeKeys(page, " Bob");
  // The line must end right after the agent's text. Neither "'s friend" nor " Bob" may have got
  // into its field.
  expect((await ask("observe", { tabId })).text).toMatch(/: The agent$/m);
  await closeTabByKey(page);
  await until("their site has the keys", () =>
    page.evaluate(`document.activeElement.matches("tidewell-tab")`),
  );
  await typeKeys(page, " Bob");
  // The field still held "Ada? Yes?!" from before, and " Bob" follows directly. So what was typed
  // while the agent's tab was there is missing here too.
  await shows(page, "Ada? Yes?! Bob");
});

test("what a person opens before a conversation has begun goes along with it", async () => {
  const { site, desktop, page } = await openApp();
  await click(page, "Browser");
  await until(() => page.evaluate('document.activeElement?.ariaLabel === "Address"'));
  await page.type(site);
  await page.press("Enter");
  await until(() =>
    page.evaluate('document.querySelector(".browser-tab")?.innerText.includes("Corner Shop")'),
  );
  // A small window at twice the usual size.
  const size = { width: 400, height: 300, deviceScaleFactor: 2, mobile: false };
  await page.command("Emulation.setDeviceMetricsOverride", size);
  const height = `document.querySelector("tidewell-tab")?.getBoundingClientRect().height`;
  // Even in so little room the site must keep more than 40 pixels, or nothing of it could be used.
  await until("the site has some height", async () => Number(await page.evaluate(height)) > 40);
  await page.command("Emulation.clearDeviceMetricsOverride", {});
  await page.evaluate('document.querySelector("textarea").focus()');
  await page.type("Good evening");
  await page.press("Enter");
  const next = await until(async () => {
    const { conversation } = Object(await page.evaluate("__tidewellControl.snapshot()"));
    // Yields the identifier once the conversation has taken its title from the first message.
    // Before that, the wait goes on.
    return conversation?.title === "Good evening" && conversation.id;
  });
  const { tabs } = await (await agentOf(desktop, next))("tabs");
  // The tab was opened when there was no conversation. Now the agent of the new one finds it among
  // its own.
  expect(tabs).toMatchObject([{ title: "Corner Shop", isActive: true }]);
  await until(() => page.evaluate('!!document.querySelector("tidewell-tab")'));

  const width = async () =>
    Number(await page.evaluate('document.querySelector(".browser")?.getBoundingClientRect().width'));
  const before = await width();
  // The panel ends at the right edge of the window, which is 1180 wide. With a width of 500 its
  // border is at 680, and dragging it to 740 leaves 440.
  const border = 1180 - before;
  for (const [type, x] of [
    ["mousePressed", border],
    ["mouseMoved", border + 60],
    ["mouseReleased", border + 60],
  ]) {
    await desktop.command("Input.dispatchMouseEvent", { type, x, y: 400, button: "left", buttons: 1 });
  }
  await until(async () => (await width()) === before - 60);
  await page.reload();
  await until(() => page.evaluate('globalThis.__tidewellControl?.snapshot().phase === "ready"'));
  // The width has to be stored, as the page starts from nothing after loading again.
  await until(async () => (await width()) === before - 60);

  // Counts the tabs as the agent of that conversation sees them, whichever conversation the window
  // shows.
  const tabsOf = async (id: unknown) => (await (await agentOf(desktop, id))("tabs")).tabs.length;
  await click(page, "New conversation");
  await page.type("Good night");
  await page.press("Enter");
  const last = await until(async () => {
    const { conversation } = Object(await page.evaluate("__tidewellControl.snapshot()"));
    return conversation?.title === "Good night" && conversation.id;
  });
  await (await agentOf(desktop, last))("open", { url: site });
  const { baseUrl, clientToken } = Object(await invoke(page, "tidewellServerInfo"));
  const headers = { Authorization: `Bearer ${clientToken}` };
  // Deletes the conversation at the server and past the window, so the app has to notice it by
  // itself. The other conversation must keep its tab.
  await fetch(`${baseUrl}/opencode/session/${next}`, { method: "DELETE", headers });
  await until("another program's deletion closes the tabs", async () => (await tabsOf(next)) === 0);
  expect(await tabsOf(last)).toBe(1);

  await click(page, "More for Good night");
  await click(page, "Delete …");
  await click(page, "Delete for good");
  await until(async () => (await tabsOf(last)) === 0);
});

/** Calls the browser's tools like other programs of this computer, which find the app by its discovery file. */
async function agentOf(desktop: Desktop, sessionId: unknown) {
  const file = await readFile(join(desktop.userData, "tidewell-ui-control.json"), "utf8");
  const { baseUrl, token } = JSON.parse(file);
  // Bound to one conversation. It returns the answer whatever its HTTP status is, so a test can
  // compare refusals such as "denied" like any other result.
  return async (operation: string, args: object = {}) => {
    const answer = await fetch(`${baseUrl}/browser/task`, {
      method: "POST",
      headers: { Authorization: `Bearer ${token}` },
      body: JSON.stringify({ sessionId, operation, args }),
    });
    return Object(await answer.json());
  };
}
