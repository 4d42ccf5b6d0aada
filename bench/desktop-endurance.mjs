// Repeats hours of a person's use of the desktop app and its browser in twenty minutes. In the end, the app, its page
// and Chromium must hold as much as after the first minutes. Run by hand on Linux, after "npm run build": node
// bench/desktop-endurance.mjs [minutes]
import { readdir } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { openCloud } from "../tools/dev-cloud/cloud.mjs";
import { signDesktopIn } from "../tools/dev-cloud/desktop.mjs";
import { startSites } from "../tools/dev-sites/sites.mjs";
import { startDesktop, until } from "./desktop.mjs";
import { descendants, findGrowth } from "./growth.mjs";

const MINUTES = Number(process.argv[2] ?? 20);
const TABS = 10;
const PLACES = ["", "order", "moving", "trouble"];
/** Long enough for closed things to be gone. */
const QUIET_MS = 15_000;

const cloud = await openCloud({});
const sites = await startSites();
/** The app, which also runs the cloud's Automations. */
const desktop = await startDesktop({ env: { TIDEWELL_DEV_MODE: "1" } });
const { act, browser, click, evaluate, press, pressInTab, type } = desktop;
/** The conversation that stays during the whole run, with its tabs. */
let own = "";
let visits = 0;
try {
  await begin();
  await findGrowth({
    minutes: MINUTES,
    settled: Math.min(3, MINUTES),
    inTurn: true,
    habits: [
      { every: 1, act: turnToTab },
      { every: 1, act: offerAutomation },
      { every: 2, act: talk },
      { every: 2, act: reloadTab },
      { every: 3, act: suspendTab },
      { every: 3, act: replaceTab },
      { every: 4, act: order },
      { every: 4, act: openWindows },
      { every: 5, act: useTerminal },
      { every: 5, act: readSettings },
      { every: 6, act: tidyUp },
      { every: 18, act: reloadPage },
    ],
    measure,
    // Some files are allowed, as connections to the engine are kept for the next reads.
    allowed: { MB: 8, files: 10, processes: 1, targets: 0, "MB in the page": 3, nodes: 500, listeners: 50 },
  });
} finally {
  await desktop.stop();
  await cloud.close();
  sites.close();
}

async function begin() {
  await desktop.isReady();
  process.env.TIDEWELL_DESKTOP_USERDATA = desktop.userData;
  await signDesktopIn(cloud.origin);
  await act("prompt.send", { text: "Good morning" });
  own = await until("the conversation", () => evaluate("__tidewellControl.context().conversationId"));
  await click("Browser");
  for (let index = 0; index < TABS; index++) await openTab(index);
}

async function turnToTab(time) {
  const { tabId } = (await tabs())[time % TABS];
  await browser("selectTab", tabId);
  await visit(PLACES[time % PLACES.length]);
}

async function reloadTab() {
  await browser("reload");
  await until("the page again", async () => !(await front())?.isLoading);
}

async function suspendTab(time) {
  const behind = (await tabs()).filter(({ isInFront }) => !isInFront);
  await browser("suspendTab", behind[time % behind.length].tabId);
}

async function replaceTab(time) {
  await browser("closeTab", (await tabs())[time % TABS].tabId);
  await openTab(time);
}

async function openTab(time) {
  const path = PLACES[time % PLACES.length];
  await browser("createTab", sites.url + path, own);
  await isAt(path);
}

async function visit(path) {
  // A new address each time. With the same one, the previous page would look as if the new one had come.
  const address = `${path}?visit=${++visits}`;
  await browser("navigate", sites.url + address);
  await isAt(address);
}

/** Orders with the keyboard, up to the file that comes in the end. */
async function order() {
  await visit("");
  await pressInTab("Tab", "Enter");
  await isAt("order");
  await pressInTab("Tab");
  await type("Ada");
  await press("Enter");
  await isAt("thanks?name=Ada&item=Green+tea");
  await pressInTab("Tab", "Enter");
  await until("the download", async () => (await front())?.download?.state === "saved");
}

/** Opens a page that asks for hundreds of windows. */
async function openWindows() {
  await visit("trouble");
  await pressInTab("Tab", "Tab", "Enter");
  await until("a window", async () => (await tabs()).length > TABS);
  await closeSurplus();
}

async function closeSurplus() {
  for (const { tabId } of (await tabs()).slice(TABS)) await browser("closeTab", tabId);
}

async function offerAutomation(time) {
  const body = JSON.stringify({ instructions: `Report number ${time}` });
  const headers = { "content-type": "application/json" };
  const { ok } = await fetch(`${cloud.origin}/runs`, { method: "POST", headers, body });
  if (!ok) throw new Error("The cloud takes no run");
}

/** Talks in a new conversation with a tab, and deletes the conversation afterwards. */
async function talk(time) {
  const text = `Question number ${time}`;
  await act("conversation.new");
  await act("prompt.send", { text });
  await until("an answer", () => evaluate(`document.body.innerText.includes("You wrote: ${text}")`));
  await browser("createTab", sites.url, await evaluate("__tidewellControl.context().conversationId"));
  await click(`More for ${text}`);
  await click("Delete …");
  await click("Delete for good");
  await act("conversation.open", { id: own });
  await until("the tabs", front);
}

async function useTerminal() {
  await click("Terminal");
  await until("the shell", () => evaluate('document.querySelector(".xterm-rows")?.innerText.includes("$")'));
  await type("seq 2000");
  await press("Enter");
  await until("output", () => evaluate('document.querySelector(".xterm-rows")?.innerText.includes("2000")'));
  await evaluate("document.querySelector(\"[title='End the shell']\").click()");
  await until("the end", () => evaluate('!document.querySelector(".terminal-panel")'));
}

async function readSettings() {
  await act("settings.open", { page: "models" });
  const pages = await until("the settings", () =>
    evaluate('[...document.querySelectorAll("[data-entry]")].map((entry) => entry.dataset.entry)'),
  );
  for (const page of pages) {
    await act("settings.open", { page });
    await sleep(100);
  }
  await evaluate('document.querySelector(".settings .back").click()');
}

/** Deletes the conversations of Automations. */
async function tidyUp() {
  await evaluate(`(async () => {
    const { baseUrl, ownerToken, clientToken } = await __TIDEWELL_DESKTOP__.invokeDesktop("tidewellServerInfo");
    const headers = { authorization: "Bearer " + (ownerToken ?? clientToken) };
    const { workspaceId } = __tidewellControl.context();
    const sessions = baseUrl + "/workspace/" + workspaceId + "/opencode/session";
    for (const { id } of await (await fetch(sessions, { headers })).json())
      if (id !== "${own}") await fetch(sessions + "/" + id, { method: "DELETE", headers });
  })()`);
}

/** Reloads only in the first half, so that growth in the page shows afterwards. */
async function reloadPage() {
  if (performance.now() > MINUTES * 30_000) return;
  await evaluate("void (globalThis.isOld = true, location.reload())");
  await until("the new page", () => evaluate("!globalThis.isOld").catch(() => false));
  await desktop.isReady();
  await click("Browser");
}

async function measure() {
  await tidyUp();
  await sleep(QUIET_MS);
  // A window may have opened late.
  await closeSurplus();
  for (const { tabId } of await tabs()) await browser("restoreTab", tabId, own);
  await sleep(QUIET_MS);
  await desktop.send("HeapProfiler.collectGarbage");
  await desktop.send("Performance.enable");
  const { metrics } = await desktop.send("Performance.getMetrics");
  const inPage = Object.fromEntries(metrics.map(({ name, value }) => [name, value]));
  return {
    MB: (await desktop.memory()) / 2 ** 20,
    files: (await readdir(`/proc/${desktop.pid}/fd`)).length,
    processes: (await descendants(desktop.pid)).length,
    targets: (await desktop.targets()).length,
    "MB in the page": inPage.JSHeapUsedSize / 2 ** 20,
    nodes: inPage.Nodes,
    listeners: inPage.JSEventListeners,
  };
}

/** Returns the tabs of the conversation that stays. `isInFront` marks the visible one. */
async function tabs() {
  const state = await browser("getState");
  return state.tabs
    .filter(({ ownerSessionId }) => ownerSessionId === own)
    .map((tab) => ({ ...tab, isInFront: tab.tabId === state.activeTabId }));
}

async function front() {
  return (await tabs()).find(({ isInFront }) => isInFront);
}

function isAt(path) {
  return until(`/${path}`, async () => {
    const { url, isLoading } = Object(await front());
    return url === sites.url + path && !isLoading;
  });
}
