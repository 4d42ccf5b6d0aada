// Tests a member of an organisation that changes, in the app's window. Whatever happens, the member can go on working.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { BrowserPage } from "./support/browser.ts";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { type DesktopOptions, invoke, startDesktop } from "./support/desktop.ts";
import { click, clickElement, fill, isReady, shows, startClock, stopClock } from "./support/page.ts";
import { type EngineCall, readRecords } from "./support/program.ts";
import { temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

/**
 * The id leads the model's full name in the answers and is part of the engine's path for keys. Its
 * last five characters, in capitals, are also in the name of the key's variable in a test below,
 * so the two must change together.
 */
const PROVIDER = "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8";
const HOSTS = { TIDEWELL_DEV_MODE: "1" };

/**
 * Gives the app a new folder as the answer to its first open dialog. Options of a test come after
 * the defaults and replace them whole, so a test with its own answers has to bring the folder too.
 * The environment alone is merged, which keeps the development mode on when a test adds a
 * variable.
 */
async function openApp(options: DesktopOptions = {}) {
  const folder = await temporaryFolder();
  const answers = [{ kind: "open-dialog", answer: [folder] }];
  const desktop = await startDesktop({ answers, ...options, env: { ...HOSTS, ...options.env } });
  return { desktop, page: await desktop.page() };
}

/**
 * Asks the cloud anew at each call. The answer is JSON with the session and the links, but stays
 * text because the page's field takes it as it is; tests that need one part parse it themselves.
 */
const handOverOf = async ({ origin }: DevCloud) => (await fetch(`${origin}/handover`)).text();

const openModels = (page: BrowserPage) =>
  clickElement(page, "the model's button", `document.querySelector("button.model")`);

async function enter(page: BrowserPage, document: string) {
  // Empties what an earlier sign-in may have left and tells the page about it with an input event,
  // since setting a value by script fires none. The braces keep "field" local to this script, so
  // that a second call doesn't declare the same global constant again.
  await page.evaluate(`{
    const field = document.querySelector("textarea[placeholder='{ … }']");
    field.value = "";
    field.dispatchEvent(new Event("input"));
  }`);
  await fill(page, "Document", document);
  // The form is found through the focused element, so the field must still have the focus after it
  // was filled. Unlike submit(), requestSubmit() fires the submit event that the page's own
  // handler can hear.
  await page.evaluate("document.activeElement.form.requestSubmit()");
}

test("a model that the organisation replaces or withdraws gives way only to another of its own", async () => {
  const cloud = await startCloud();
  const { page } = await openApp();
  await isReady(page);
  await click(page, "Settings");
  await click(page, "Organisation");
  await enter(page, await handOverOf(cloud));
  await shows(page, "You are signed in to Dev Organisation.");
  await shows(page, "AI Gateway / Team");
  await shows(page, "Ready");
  await click(page, "Back");
  await openModels(page);
  await click(page, "Claude X\nAnthropic");
  await send(page, "first");
  await shows(page, `Model ${PROVIDER}/claude-x`);

  const models = [{ id: "claude-y", name: "Claude Y", config: { tool_call: true } }];
  // The chosen claude-x is missing from the new list, which holds claude-y alone. The next message
  // must therefore be answered by claude-y, without the person choosing again.
  cloud.control("set", { llmProviders: { [PROVIDER]: { models, updatedAt: "later" } } });
  await syncNow(page);
  await send(page, "second");
  await shows(page, `Model ${PROVIDER}/claude-y`);
  await shows(page, "Claude Y answers now");

  // A message that is sent during the change waits for the new model.
  const next = [{ id: "claude-z", name: "Claude Z", config: { tool_call: true } }];
  cloud.control("set", { llmProviders: { [PROVIDER]: { models: next, updatedAt: "later still" } } });
  cloud.control("hold", { path: "/v1/llm-providers", ms: 1000 });
  // The number of calls is taken before the sync starts, so that a higher one shows that the cloud
  // has been asked. The sync isn't awaited yet: its answer is held for a second, and the message
  // has to go out within that time.
  const asked = cloud.calls.length;
  const synced = syncNow(page);
  await until("the cloud is asked", () => cloud.calls.length > asked);
  await send(page, "meanwhile");
  await shows(page, `Model ${PROVIDER}/claude-z`);
  // The sync must have ended before the cloud changes again, or the next one could overlap with it
  // and share its result on the page.
  await synced;

  // Null withdraws the whole provider. No model of the organisation is left to step in for
  // claude-z, so Echo takes over, and both the page and the model's button must say so.
  cloud.control("set", { llmProviders: { [PROVIDER]: null } });
  await syncNow(page);
  await send(page, "third");
  await shows(page, "Echo answers now");
  await until("the model's button names the new one", () =>
    page.evaluate(`document.querySelector("button.model").innerText.trim() === "Echo"`),
  );
  // This looks once and doesn't wait. It has a meaning because the button already names the new
  // model, so the change has reached the page by then.
  expect(await page.evaluate(`document.body.innerText.includes("Model not found")`)).toBe(false);
});

test("an Automation that is due at the sign-in runs with the model that comes along", async () => {
  const model = { providerId: PROVIDER, modelId: "claude-x" };
  const run = { runId: "due", automationName: "Morning", instructions: "Good morning", model };
  // Both copies keep the instructions and the model of the first run but name a workspace that
  // this app doesn't have. Their run ids are their names, "Evening" and "Night".
  const gone = ["Evening", "Night"].map((automationName) => {
    return { ...run, runId: automationName, automationName, workspaceId: "ws_gone" };
  });
  const cloud = await startCloud({ state: { work: [run, ...gone] } });
  const { desktop, page } = await openApp();
  await openOrganisation(page);
  await enter(page, await handOverOf(cloud));
  // Waits for the completion but hands back the whole run, because the condition's last operand is
  // what until returns. Before the run is reported, the optional chain gives undefined and the
  // waiting goes on.
  const { completion } = await until(
    "it has run",
    () => cloud.state.runs.due?.completion && cloud.state.runs.due,
  );
  expect(completion).toMatchObject({
    status: "succeeded",
    resultSummary: expect.stringContaining("Good morning"),
  });
  const calls = await readRecords<EngineCall>(join(desktop.home, "engine/calls.jsonl"));
  // Three runs were due and one prompt reached the engine. So the two without a folder weren't
  // started somewhere else, and the first wasn't done twice.
  expect(calls.filter(({ path }) => path.endsWith("/prompt_async"))).toHaveLength(1);
  for (const { automationName } of gone) {
    const reason = "Its folder isn't in the list of workspaces";
    await shows(page, `The Automation "${automationName}" could not be done. ${reason}`);
  }
});

test("after an answer of its model has failed, the organisation's new key is there for the next one", async () => {
  const cloud = await startCloud();
  const { desktop, page } = await openApp();
  await openOrganisation(page);
  await enter(page, await handOverOf(cloud));
  await shows(page, "AI Gateway, Anthropic");
  await click(page, "Back");
  await openModels(page);
  await click(page, "Claude X\nAnthropic");
  const key = "sk-org-2";
  const apiKeys = { LPR_4T6V8_ANTHROPIC_API_KEY: key };
  cloud.control("set", { llmProviders: { [PROVIDER]: { apiKey: key, apiKeys } } });
  // No sync is started here, unlike in the first test. The refused answer itself has to make the
  // app fetch the key that the cloud has had since the line before.
  await send(page, "/fail 401");
  await until("the engine has the new key", async () => {
    const calls = await readRecords<EngineCall>(join(desktop.home, "engine/calls.jsonl"));
    return calls.some(({ path, body }) => path === `/auth/${PROVIDER}` && JSON.stringify(body).includes(key));
  });
});

test("a person whose model's gateway is switched off is shown the way to the remaining models", async () => {
  const cloud = await startCloud();
  const { page } = await openApp();
  await openOrganisation(page);
  await enter(page, await handOverOf(cloud));
  await shows(page, "AI Gateway, Anthropic");

  cloud.control("set", { inferenceProviders: null, llmProviders: { [PROVIDER]: { name: "Renamed" } } });
  // Going to another part of the settings and back opens the organisation's part anew, so that it
  // shows what the cloud says now.
  await click(page, "Models");
  await click(page, "Organisation");
  await shows(page, "If that lasts, sign out and in again");
  await click(page, "Sign out");
  await click(page, "Sign out everywhere here");
  // The document can be entered once the form for signing in is back, so this waits for the end of
  // the sign-out.
  await shows(page, "With a link");
  await enter(page, await handOverOf(cloud));
  // The line break ties the name to the heading: "Renamed" must be the first thing under "Models",
  // with no gateway listed before it.
  await shows(page, "Models\nRenamed");
});

test("an organisation's connection bears its own name, and is nobody's own server", async () => {
  const mail = { name: "Mail (Support)", exposeDirectly: true };
  const connections = { conn_1: { exposeDirectly: true }, conn_2: mail };
  const cloud = await startCloud({ state: { connections } });
  cloud.control("fail", { path: "/mcp/agent/connections/conn_2", status: 403, times: 0 });
  const { desktop, page } = await openApp();
  await openOrganisation(page);
  await enter(page, await handOverOf(cloud));
  // The lists below are worth reading once the engine has been given the connection under its
  // internal name. Otherwise "No servers yet." could be true merely because nothing had arrived.
  await until("the agent has it", async () => {
    const calls = await readRecords<EngineCall>(join(desktop.home, "engine/calls.jsonl"));
    return calls.some(
      ({ path, body }) => path === "/mcp" && JSON.stringify(body).includes("tidewell-direct-"),
    );
  });
  await click(page, "MCP servers");
  await shows(page, "No servers yet.");
  await click(page, "Apps");
  await shows(page, "Linear (Engineering)");
  const apps = await page.evaluate(
    `[...document.querySelectorAll(".settings main .item")].map((item) => item.innerText)`,
  );
  // A set drops equal texts, so an app that is listed twice, say once as a connection and once as
  // a server, makes it smaller than the list.
  expect(new Set(Object(apps)).size).toBe(Object(apps).length);
  expect(String(apps)).not.toContain("tidewell-");

  await click(page, "Organisation");
  await shows(page, "Mail (Support)\nThis server doesn't let you in.");
  // The engine itself still calls this one connected.
  cloud.control("fail", { path: "/mcp/agent/connections/conn_1", status: 403, times: 0 });
  await click(page, "Models");
  await click(page, "Organisation");
  await shows(page, "Linear (Engineering)\nThis server doesn't let you in.");
});

test("once the organisation's tools are let in, nobody hears that there are no skills", async () => {
  const cloud = await startCloud({ state: { tokens: { tw_mcp_at_member: "member" } } });
  const { page } = await openApp();
  await openOrganisation(page);
  await enter(page, await handOverOf(cloud));
  // While the organisation's tools aren't let in, the app can't tell whether there are skills. It
  // must say that, and not "None".
  await shows(page, "Skills\nNot known");
  cloud.control("set", { tokens: { tw_mcp_at_member: "active" } });
  await click(page, "Models");
  await click(page, "Organisation");
  await shows(page, "Tools\nReady");
  expect(await page.evaluate("document.querySelector('.settings main').innerText")).not.toContain("None");
});

test("with the sign-in to another organisation nothing of the one before stays", async () => {
  const [cloud, other] = [await startCloud(), await startCloud({ state: { org: { id: "org_other" } } })];
  const { page } = await openApp();
  await openOrganisation(page);
  await enter(page, await handOverOf(cloud));
  await shows(page, "Tools\nReady");
  // Just the session is entered, without the rest of the document. The page then has no name for
  // the organisation and shows the host of its address instead. There is no sign-out in between,
  // so the new sign-in itself must clear the tools of the first.
  const { session } = JSON.parse(await handOverOf(other));
  await enter(page, JSON.stringify(session));
  await shows(page, `You are signed in to ${new URL(other.origin).host}.`);
  await shows(page, "Tools\nNone");
});

async function send(page: BrowserPage, text: string) {
  await fill(page, "Message", text);
  await page.press("Enter");
}

/** Starts the sync that otherwise runs every few minutes. */
async function syncNow(page: BrowserPage) {
  // The former status is cleared first, or the wait below would take the result of an earlier sync
  // for this one. The page asks the desktop for the server's address and token, and leaves the new
  // status in a global that the test can poll. If a request fails, the global stays undefined and
  // the wait doesn't succeed.
  await page.evaluate(`{
    globalThis.synced = undefined;
    __TIDEWELL_DESKTOP__.invokeDesktop("tidewellServerInfo").then(({ baseUrl, hostToken }) =>
      fetch(baseUrl + "/cloud-provider-sync/run", {
        method: "POST",
        headers: { "X-TideWell-Host-Token": hostToken, "Content-Type": "application/json" },
        body: "{}",
      })).then((answer) => answer.json()).then(({ status }) => { globalThis.synced = status; });
  }`);
  expect(await until("the models are in step", () => page.evaluate("globalThis.synced"))).toBe("applied");
}

test("only the linked organisation's control plane lets anybody in, and whom it knows when it is away", async () => {
  const [cloud, other] = [await startCloud(), await startCloud()];
  const config = join(await temporaryFolder(), "bootstrap.json");
  await writeFile(config, JSON.stringify({ baseUrl: cloud.origin, requireSignin: true }));
  const { page } = await openApp({ env: { TIDEWELL_DESKTOP_BOOTSTRAP_PATH: config } });
  await click(page, "Open a folder");
  await shows(page, "Sign in to your organisation");
  await enter(page, await handOverOf(other));
  await shows(page, "This is the sign-in to another organisation.");
  // The address and the organisation are right and the token is not, so this refusal has to come
  // from the cloud's answer, while the one before came from the wrong address.
  const session = { baseUrl: cloud.origin, token: "made-up", orgId: "org_dev" };
  await enter(page, JSON.stringify(session));
  await shows(page, "Your organisation doesn't accept this sign-in.");
  await enter(page, JSON.stringify({ ...session, token: "dev-session" }));
  await shows(page, "What shall we do in");

  // Brings up the notice that points to the settings. Without it, the later check that no such
  // words are on the page would prove nothing.
  await invoke(page, "automationRunnerConfigure", "{}");
  await shows(page, 'Sign in again under "Organisation" in the settings.');
  cloud.control("set", { tokens: { "dev-session": "revoked" } });
  await page.reload();
  await shows(page, "Your organisation says that you are not its member.");
  // The settings can't be opened now.
  expect(await page.evaluate(`document.body.innerText.includes("in the settings")`)).toBe(false);
  cloud.control("set", { tokens: { "dev-session": "active" } });
  await page.reload();
  await shows(page, "What shall we do in");
  // The member was let in while the cloud answered. With the cloud closed, the same sign-in must
  // still open the app after a reload.
  await cloud.close();
  await page.reload();
  await shows(page, "What shall we do in");
});

test("what came with a sign-in can be given back after a restart that has forgotten it", async () => {
  const cloud = await startCloud();
  const { desktop, page } = await openApp();
  await openOrganisation(page);
  await enter(page, await handOverOf(cloud));
  await shows(page, "This computer has no password store that the app can use.");
  await click(page, "Give consent");
  await until("the consent page opens", async () =>
    (await desktop.shown()).some((one) => JSON.stringify(one).includes("accounts.google.com")),
  );
  // The first app has to be gone before another one starts on the same home folder, so its exit is
  // awaited after the signal.
  desktop.kill("SIGTERM");
  await desktop.exit;

  // The same home brings back what the app had written down, while the sign-in is lost. What is
  // left, such as Anthropic, must still be removable.
  const again = (await openApp({ home: desktop.home })).page;
  await shows(again, "Automations don't run on this computer any more");
  await openOrganisation(again);
  await shows(again, "You are not signed in to Dev Organisation.");
  await shows(again, "Anthropic");
  // Wait for this answer of the cloud, after which nothing on the page moves.
  await shows(again, "customer-briefing");
  await click(again, "Sign out");
  await click(again, "Sign out everywhere here");
  await until("nothing of it is left", () =>
    again.evaluate(`!document.querySelector(".settings main").innerText.includes("Anthropic")`),
  );
  await until("no sign-in is missed any more", () =>
    again.evaluate(`!document.body.innerText.includes("Automations don't run")`),
  );
});

test("a link from the settings can be undone there, and says so when it is used again", async () => {
  const cloud = await startCloud();
  const { links } = JSON.parse(await handOverOf(cloud));
  const { page } = await openApp();
  await openOrganisation(page);
  await fill(page, "Link", links.exchange);
  await page.press("Enter");
  await click(page, "Connect");
  await click(page, "Disconnect");
  await click(page, "Disconnect this app");
  await until("the app is nobody's again", () =>
    page.evaluate(`!document.body.innerText.includes("This app belongs to an organisation")`),
  );
  // Stands in for the system handing a link to the app. The link was used up by the connection
  // above, so undoing that doesn't make it valid again.
  await page.evaluate(
    `dispatchEvent(new CustomEvent("tidewell:app:deep-links", { detail: [${JSON.stringify(links.exchange)}] }))`,
  );
  await shows(page, "This organisation's link has been used already.");
});

test("a link that some program opens doesn't take the click that was meant for what was there before", async () => {
  const cloud = await startCloud();
  const { links } = JSON.parse(await handOverOf(cloud));
  const { page } = await openApp();
  await isReady(page);
  const open = () =>
    page.evaluate(
      `dispatchEvent(new CustomEvent("tidewell:app:deep-links", { detail: [${JSON.stringify(links.exchange)}] }))`,
    );
  // Gives a point five pixels inside the question's main button, or undefined while there is no
  // card, which keeps the waits below going.
  const place = `[...document.querySelectorAll(".card .primary")].map((one) => one.getBoundingClientRect()).map(({ x, y }) => [x + 5, y + 5])[0]`;
  await open();
  const [x = 0, y = 0] = Object(await until("the question is there", () => page.evaluate(place)));
  await click(page, "Not now");
  await page.command("Input.dispatchMouseEvent", { type: "mouseMoved", x, y });
  // The page's clock stands still from before the question returns until after the click. The
  // click thus lands at the very moment of its appearance, however slow the computer is.
  await stopClock(page);
  await open();
  await until("the question is back", () => page.evaluate(place));
  for (const type of ["mousePressed", "mouseReleased"])
    await page.command("Input.dispatchMouseEvent", { type, x, y, button: "left", clickCount: 1 });
  await startClock(page);
  // That this button can still be clicked shows that the question is open and the early click had
  // no effect. The cloud's calls confirm it: nobody exchanged the link.
  await click(page, "Not now");
  expect(cloud.calls.filter(({ path }) => path === "/v1/install-connect/exchange")).toEqual([]);
});

test("a plugin that the organisation changes is updated, and one that it withdraws goes and can't come back", async () => {
  const cloud = await startCloud();
  const { page } = await openApp();
  await openOrganisation(page);
  await enter(page, await handOverOf(cloud));
  await shows(page, "You are signed in to Dev Organisation.");
  await click(page, "Plugins");
  await click(page, "Install");
  // The plugin contains an MCP server, whose address the person must see first.
  await shows(page, "Calls http");
  await click(page, "Install with these");
  await until("it is installed", () =>
    page.evaluate(`!document.body.innerText.includes("From your organisation")`),
  );

  const [id = ""] = Object.keys(cloud.state.plugins);
  cloud.control("set", { plugins: { [id]: { plugin: { updatedAt: "2027-01-01T00:00:00.000Z" } } } });
  // Entering the document again makes the app read the organisation anew. An emptied field is the
  // sign that it was taken; a missing field gives undefined and so doesn't count as empty.
  const takeNewDocument = async () => {
    await click(page, "Organisation");
    await enter(page, await handOverOf(cloud));
    await until("it is read", () => page.evaluate(`document.querySelector("textarea")?.value === ""`));
    await click(page, "Plugins");
  };
  await takeNewDocument();
  await shows(page, "There is a newer version.");
  await click(page, "Update");
  await click(page, "Update with these");
  await until("it is in step", () => page.evaluate(`!document.body.innerText.includes("Changed by your")`));

  cloud.control("set", { plugins: { [id]: null } });
  await takeNewDocument();
  await shows(page, "Your organisation no longer offers it.");
  await click(page, "Remove");
  await click(page, "Remove with all it brought");
  await until("it is gone", () => page.evaluate(`!document.body.innerText.includes("Changed by your")`));
  // The plugin is neither installed nor on offer now, so it can't be installed a second time.
  expect(await page.evaluate(`document.body.innerText.includes("From your organisation")`)).toBe(false);
});

/**
 * Expects an app that has just been started: it waits until the page is ready and goes there by
 * way of the main view.
 */
async function openOrganisation(page: BrowserPage) {
  await isReady(page);
  await click(page, "Settings");
  await click(page, "Organisation");
}
