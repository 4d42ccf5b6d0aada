// The agent at work beside a person: who copies, looks at another tab, and keeps a calendar.
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Site, startSite } from "../../shell/shell.fixture.ts";
import { actOnElement, answerCard, BOUNDS, startBrowser, type TestBrowser } from "../browser.fixture.ts";

/**
 * Editors whose frames the site fills by script, one that takes nothing from the clipboard, and one beside which
 * something else is copied at the last moment.
 */
const WRITTEN = `<input id=pin value="PIN 4711"><iframe id=mail></iframe><iframe id=note></iframe>
  <div contenteditable aria-label=Closed onpaste="event.preventDefault()"
    onkeydown="if (event.key === 'Enter') document.title = 'sent'"></div>
  <div contenteditable aria-label=Late onkeydown="document.execCommand('copy')"></div>
  <script>
    const write = (frame, html) => {
      frame.contentDocument.open();
      frame.contentDocument.write(html);
      frame.contentDocument.close();
    };
    write(mail, "<body contenteditable aria-label=Mail><p><br></p>");
    write(note, "<body aria-label=Note>");
    note.contentDocument.designMode = "on";
    document.oncopy = (event) => {
      event.preventDefault();
      event.clipboardData.setData("text/plain", pin.value);
    };
  </script>`;

/** A week as calendars draw it: whole days, with the hours over them, in a part that scrolls. */
const WEEK = `<div role=grid style="position:relative;height:300px;overflow:auto">
  <div role=row>${["Mon", "Tue"].map((day, at) => `<i role=columnheader style="position:absolute;left:${at}00px;width:100px">${day}</i>`).join("")}</div>
  <div role=row style="position:absolute;top:20px;height:1200px;display:flex">${"<div role=gridcell aria-label=Day style=width:100px></div>".repeat(2)}</div>
  <div aria-hidden=true style="position:absolute;top:20px;width:300px">
    ${[8, 9, 10, 11].map((hour) => `<div data-hour=${hour} style=height:300px><b>${hour} am</b><i></i></div>`).join("")}
  </div></div>
  <script>onclick = ({ target, clientX }) => {
    document.title = (clientX < 100 ? "Mon " : "Tue ") + target.closest("[data-hour]")?.dataset.hour;
  }</script>`;

let site: Site;
let browser: TestBrowser;

beforeAll(async () => {
  site = await startSite({
    "/written": WRITTEN,
    "/week": WEEK,
    "/app": "<title>App</title>",
    "/shared": "<input aria-label=Theirs style=display:block><input aria-label=Agent>",
    "/menu": `<style>nav { width: 200px } nav b { display: none } nav:hover b { display: block }</style>
      <nav><a href="#">More</a><b>Export</b></nav><script>
      seen = [];
      for (const type of ["mousemove", "wheel", "mousedown"]) addEventListener(type, ({ buttons }) => seen.push(type + buttons));
    </script>`,
    "/button": `<button onclick="document.title = 'pressed'">Press</button>`,
  });
  browser = await startBrowser();
});
afterAll(async () => {
  site.close();
  await browser.remove();
});

async function open(path: string) {
  const { tabId, observation, text } = await browser.ask("open", { url: `${site.url}${path}` });
  const tab = browser.panel.tabs.get(tabId);
  if (!tab?.page) throw new Error("Not open");
  return { tab, page: tab.page, observation, text: String(text) };
}

const yes = (before?: () => Promise<unknown>) => answerCard(browser.panel, true, before);

it("writes its own text into a document that the site has written, never what was copied before", async () => {
  const { page } = await open("/written");
  const type = (name: string, args: object = {}) =>
    actOnElement(browser, "type", name, { text: "Dear Ann,\n\nthank you.", ...args });
  const copied: unknown[] = [];
  page.on("copied", async (clipping) => copied.push((await clipping)?.texts["text/plain"]));
  const copy = async () => {
    await page.input.edit("copy");
    await expect.poll(() => copied.shift()).toBe("PIN 4711");
  };
  await page.run("pin.select()");
  for (const name of ["Mail", "Note"]) {
    await copy();
    expect((await type(name)).ok).toBe(true);
    const body = `${name.toLowerCase()}.contentDocument.body`;
    expect(await page.run(`${body}.innerText.replace(/\\n+/g, "|").trim()`)).toBe("Dear Ann,|thank you.");
    // What the person copies there is theirs to paste elsewhere.
    await page.run(`${body}.textContent = pin.value`);
    await page.run(`${body}.ownerDocument.getSelection().selectAllChildren(${body})`);
  }
  await copy();
  const pasting = browser.ask("press", { key: "Control+V" });
  expect(await yes()).toMatchObject({ message: expect.stringContaining("pastes"), detail: "PIN 4711" });
  expect((await pasting).ok).toBe(true);

  expect(await type("Closed", { submit: true })).toMatchObject({ code: "partly_done", dispatched: true });
  expect(await type("Late")).toMatchObject({ code: "stale_observation" });
  expect(await page.run("document.title + document.body.innerText")).not.toMatch(/sent|PIN|Dear/);
});

it("gets no key of a person who goes on writing after they have answered its question", async () => {
  const { window } = browser;
  await window.page.load(`${site.url}/app`);
  const { page } = await open("/shared");
  const written = () => page.run("[...document.querySelectorAll('input')].map(({ value }) => value)");
  const isShown = () => window.page.run("document.querySelector('tidewell-tab') !== null");
  const at = { x: BOUNDS.x + 20, y: BOUNDS.y + 15, button: "left", clickCount: 1 } as const;
  const pressTheirs = async () => {
    for (const type of ["mousePressed", "mouseReleased"] as const)
      await window.page.input.mouse({ type, ...at });
  };
  const write = (key: string) => window.page.input.key({ type: "keyDown", key, text: key });
  await expect.poll(isShown).toBe(true);
  await pressTheirs();
  await write("a");
  await expect.poll(written).toEqual(["a", ""]);
  expect(await actOnElement(browser, "type", "Agent", { text: "b" })).toMatchObject({ ok: true });
  await expect.poll(isShown).toBe(true);
  await write("c");
  await pressTheirs();
  await write("d");
  await expect.poll(written).toEqual(["ad", "b"]);
});

it("presses a day of a calendar at an hour, wherever that is scrolled to", async () => {
  const { text, observation } = await open("/week");
  expect(text).toContain('gridcell "Day" [e2] ("Tue")\n    - crossing row "8 am" [e3]');
  expect(await browser.ask("click", { observation, ref: "e2" })).toMatchObject({
    code: "not_usable",
    error: expect.stringContaining("`row`"),
  });
  const pressing = browser.ask("click", { observation, ref: "e2", row: "e6" });
  expect((await yes()).calledBySite?.name).toBe("Tue, 11 am");
  expect(await pressing).toMatchObject({ title: "Tue 11" });
});

it("keeps open what it has opened under its pointer, until the person takes over or its turn has ended", async () => {
  const { window, panel } = browser;
  await window.page.load(`${site.url}/app`);
  panel.tasks.setRunning(["one"]);
  const { page } = await open("/menu");
  const send = async (
    type: "mouseMoved" | "mouseWheel" | "mousePressed" | "mouseReleased",
    more: object = {},
  ) => window.page.input.mouse({ type, x: BOUNDS.x + 400, y: BOUNDS.y + 300, ...more });
  const seen = () => page.run("seen");
  expect((await actOnElement(browser, "click", "More")).text).toContain("Export");
  await expect.poll(() => window.page.run("document.querySelector('tidewell-tab') !== null")).toBe(true);
  await page.run("seen = []");
  const moveAndTurn = async () => {
    await send("mouseMoved");
    await send("mouseWheel", { deltaX: 0, deltaY: 10 });
  };
  await moveAndTurn();
  await expect.poll(seen).toEqual(["wheel0"]);
  expect((await browser.ask("observe")).text).toContain("Export");
  await send("mousePressed", { button: "left", clickCount: 1 });
  await send("mouseMoved", { button: "left", buttons: 1, x: BOUNDS.x + 410 });
  await send("mouseReleased", { button: "left", clickCount: 1 });
  await expect.poll(seen).toEqual(["wheel0", "mousedown1", "mousemove1"]);
  await moveAndTurn();
  await expect.poll(seen).toContain("mousemove0");
  panel.control.resume("one");
  await page.run("seen = []");
  await moveAndTurn();
  await expect.poll(seen).toEqual(["wheel0"]);
  panel.tasks.setRunning([]);
  await moveAndTurn();
  await expect.poll(seen).toContain("mousemove0");
});

it("works in any tab of its conversation, and waits where the person has another before them", async () => {
  const { ask, panel } = browser;
  const { tab, observation } = await open("/button");
  await open("/week");
  const pressing = ask("click", { tabId: tab.tabId, observation, ref: "e1" });
  await yes();
  expect(await pressing).toMatchObject({ title: "pressed" });
  expect(panel.front).toBe(tab);
  const elsewhere = await ask("open", { url: `${site.url}/button` }, "two");
  const waiting = ask("click", { ...elsewhere, ref: "e1" }, "two");
  await yes(async () => panel.show(BOUNDS, "two"));
  expect(await waiting).toMatchObject({ title: "pressed" });
});
