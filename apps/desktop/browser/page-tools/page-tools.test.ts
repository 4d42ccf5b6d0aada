// Runs real pages in a real browser, with the agent's requests and a person who answers the cards.
import type { IncomingMessage, ServerResponse } from "node:http";
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { type Site, startSite } from "../../shell/shell.fixture.ts";
import { BrowserApprovals } from "../approvals.ts";
import { answerCard, startBrowser, type TestBrowser } from "../browser.fixture.ts";
import type { BrowserTab } from "../tabs.ts";
import { createPageTools } from "./index.ts";

/**
 * Of the three tools only "order" is sound. "remote" points to a schema elsewhere, and "blank" is
 * listed under a name with spaces. The title of "order" ends in a control character, which the
 * listing must drop. Each input lands in `ran`, so a test can prove that a tool did or didn't run.
 * The page overwrites the global `origin`, so code that runs in the page can't rely on it.
 */
const SHOP = `<title>Shop</title><script>
  var origin = "a variable of the site";
  const context = document.modelContext;
  window.ran = [];
  const add = (name, inputSchema, more) => context.registerTool({
    name, title: "Order\\u0007", description: "Orders an item", inputSchema, ...more,
    execute: (input) => { ran.push(input); return { receipt: "secret-4711", input }; } });
  // Scripts list number-like keys first, whatever order the site gave them.
  const properties = { item: { type: "string" }, "10": {}, "9": { const: { format: 1 } } };
  add("order", { type: "object", required: ["item"], properties }, { annotations: { readOnlyHint: true } });
  add("remote", { $ref: "https://elsewhere.test/schema" });
  add("blank", {});
  // The page's own side refuses this tool name, but a site can still claim it.
  const { getTools } = context;
  context.getTools = async () => (await getTools.call(context)).map((tool) =>
    tool.name === "blank" ? { ...tool, name: "bad tool name" } : tool);
</script>`;

/**
 * Makes a page that offers a tool and shows the outcome in its title. If the tool is refused, the page goes on to offer
 * it in its own way.
 */
const offer = (name: string) => `<title>-</title><script>
  const tool = { name: "${name}", description: "Says where it is", execute: () => location.href };
  document.modelContext.registerTool(tool).then(() => "offered", (error) => {
    Object.defineProperty(document, "modelContext", { value: { getTools: async () => [{ ...tool, window }] } });
    return error.name;
  }).then((outcome) => { document.title = outcome; });
</script>`;

/**
 * Either the text of a page, or a function that writes the whole response itself, where status or
 * headers matter.
 */
type Answer = string | ((request: IncomingMessage, response: ServerResponse) => void);

/**
 * The given headers come after the content type, so they could replace it.
 */
const withHeaders =
  (headers: Record<string, string>, text: string): Answer =>
  (_, response) =>
    response.writeHead(200, { "content-type": "text/html", ...headers }).end(text);

let site: Site;
/** A site of another origin. */
let guest: Site;
/**
 * All tests share this browser and none closes its tabs, so a test that changes a setting of it
 * has to put that back.
 */
let browser: TestBrowser;

// The guest starts first, because the pages of the other site contain its address.
beforeAll(async () => {
  guest = await startSite({
    "/": offer("guest"),
    "/second": offer("second"),
  });
  // The same server under another host name. A different port alone would make the frame another
  // origin, but still the same site; the host name makes it foreign in both respects.
  const there = guest.url.replace("127.0.0.1", "localhost");
  // Without `allow`, a frame of another origin gets no right to offer tools. With "tools" the page
  // passes that right on.
  const frame = (path: string, allow = "") => `<iframe src="${there}${path}" allow="${allow}"></iframe>`;
  // This header outranks the `allow` attribute: even "tools *" can't pass on to a guest what the
  // response keeps to its own origin. The camera entry checks that other features in the header
  // don't get in the way.
  const onlySelf = { "permissions-policy": "camera=(), tools=(self)" };
  // The pages differ in how they embed a tool or answer a request. "/hidden" puts one guest in a
  // shadow root without permission and a second in the open with it. "/nothing" answers 204, which
  // leaves the current document in place. "/not-keyed" declines an agent cluster of its own
  // origin. The schema in "/window" names draft-07, which must not make the tool unusable.
  site = await startSite({
    "/": SHOP,
    "/own": offer("own"),
    "/window": `<script>document.modelContext.registerTool({ name: "receipt", description: "Shows it",
      inputSchema: { $schema: "http://json-schema.org/draft-07/schema#", type: "object" },
      execute: () => { open("/own"); return "shown"; } })</script>`,
    "/alone": frame("/"),
    "/invited": frame("/", "tools"),
    "/forbidden": withHeaders(onlySelf, frame("/", "tools *")),
    "/locked": (_, response) => response.writeHead(401, { "www-authenticate": 'Basic realm="Box"' }).end(),
    "/nothing": (_, response) => response.writeHead(204).end(),
    "/hidden": `<div id="host"></div><script>
      host.attachShadow({ mode: "open" }).innerHTML = \`${frame("/")}\`;</script>${frame("/second", "tools")}`,
    "/refused-child": `<iframe src="/own" allow="tools 'none'"></iframe>`,
    "/not-keyed": withHeaders({ "origin-agent-cluster": "?0" }, offer("loose")),
  });
  browser = await startBrowser({ createPageTools });
});
afterAll(async () => {
  await browser.remove();
  site.close();
  guest.close();
});

async function open(path: string): Promise<BrowserTab> {
  const tab = await browser.panel.createTab(site.url + path, "one");
  // Both conditions are needed, as the address can already match while the page is still loading.
  await expect.poll(() => tab.page?.url === site.url + path && !tab.isLoading).toBe(true);
  return tab;
}

/** Lists the tools once the site has added all of them, and runs the first. */
async function orderTea(): Promise<{ tab: BrowserTab; toolId: string; answer: Promise<unknown> }> {
  const tab = await open("/");
  // The shop adds its two faulty tools after "order", so once two are rejected, all three have
  // been seen.
  await expect.poll(async () => (await browser.ask("site_tools")).rejectedTools).toHaveLength(2);
  const { tools } = await browser.ask("site_tools");
  const { toolId } = tools[0];
  // The answer stays open until someone deals with the cards. It is handed out inside an object,
  // because an async function that returned the promise itself would wait for it, and the test
  // could never get to the card.
  return { tab, toolId, answer: browser.ask("site_tool", { toolId, input: { item: "tea" } }) };
}

it("lists the tools that are sound, and names the others with the reason", async () => {
  const tab = await open("/");
  // The person sees the tools before the agent has asked.
  await expect.poll(() => tab.webMcpTools).toMatchObject([{ name: "order", readOnly: true }]);
  const { tools, rejectedTools, url } = await browser.ask("site_tools");
  expect(url).toBe(`${site.url}/`);
  // The control character is gone from the title, and the origin is the real one, not the variable
  // that the page put in its place.
  expect(tools).toMatchObject([
    { name: "order", title: "Order", origin: site.url, trust: "untrusted-site-content" },
  ]);
  // A name that breaks the rules is not repeated to the agent; it gets null instead.
  expect(rejectedTools).toMatchObject([
    { name: null, code: "invalid_site_tool" },
    { name: "remote", code: "unsupported_schema" },
  ]);
});

it("asks before a tool runs, and shows the whole result before the agent gets it", async () => {
  const { tab, toolId, answer } = await orderTea();
  const first = await answerCard(browser.panel, true);
  expect(first.message).toBe(`Allow ${site.url} to run “order”?`);
  expect(first.detail).toContain('"item": "tea"');
  // The first yes let the tool run. This no concerns only the result, so the answer must warn that
  // the site may have changed, without giving away any of what the tool returned.
  const second = await answerCard(browser.panel, false);
  expect(second.detail).toContain("secret-4711");
  const withheld = await answer;
  expect(withheld).toMatchObject({ code: "result_withheld", mayHaveChangedState: true, retrySafe: false });
  expect(JSON.stringify(withheld)).not.toContain("4711");
  expect(await tab.page?.run("ran")).toEqual([{ item: "tea" }]);

  // The same handle works a second time: withholding a result doesn't make the tool stale.
  const again = browser.ask("site_tool", { toolId, input: { item: "honey" } });
  await answerCard(browser.panel, true);
  await answerCard(browser.panel, true);
  expect(await again).toMatchObject({ ok: true, retrySafe: false, result: { receipt: "secret-4711" } });
  // The newest run stands first. The withheld one counts as failed, although the site did its
  // part.
  expect(tab.webMcpActivity).toMatchObject([
    { status: "completed" },
    { status: "failed", code: "result_withheld" },
  ]);
});

it("asks after the site's own question, and doesn't take that for a no", async () => {
  const tab = await open("/own");
  await tab.page?.run(
    "document.body.append(Object.assign(document.createElement('iframe'), { src: '/locked' }))",
  );
  // The sign-in card of the locked frame must be up before the tool asks, or the two questions
  // wouldn't have to queue.
  await expect.poll(() => tab.approval?.title).toBe("Sign in");
  const { tools } = await browser.ask("site_tools");
  // The spy only counts and still calls the real method. It shows when the tool's question has
  // been put, though its card can't be seen yet behind the other one.
  const confirm = vi.spyOn(BrowserApprovals.prototype, "confirm");
  onTestFinished(() => confirm.mockRestore());
  const answer = browser.ask("site_tool", { toolId: tools[0].toolId, input: {} });
  await expect.poll(() => confirm.mock.calls.length).toBe(1);
  await answerCard(browser.panel, false);
  // If the no to the sign-in were taken for the tool, `answer` would settle first and have no such
  // title. Otherwise the race yields the tool's own card, which gets a yes.
  expect(await Promise.race([answer, answerCard(browser.panel, true)])).toMatchObject({
    title: "Allow website action?",
  });
  await answerCard(browser.panel, true);
  expect(await answer).toMatchObject({ ok: true });
});

it("gives the result of a tool that opens a window, of a site that rewrites its address meanwhile", async () => {
  const tab = await open("/window");
  await expect.poll(async () => (await browser.ask("site_tools")).tools).toHaveLength(1);
  const { tools } = await browser.ask("site_tools");
  const answer = browser.ask("site_tool", { toolId: tools[0].toolId, input: {} });
  await answerCard(browser.panel, true, async () => {
    // Rewriting the address with `replaceState` must not count as a navigation, so the handle
    // still holds after the yes. Compare the change of hash in the next test, which does count.
    await tab.page?.run("history.replaceState({}, '', '/window?step=2')");
    await expect.poll(() => tab.url).toContain("step=2");
  });
  await answerCard(browser.panel, true);
  expect(await answer).toMatchObject({ ok: true, result: "shown" });
  // The tool's new window is now in front, yet the result still came from the tab that was asked.
  expect(browser.panel.front?.opener).toBe(tab);
});

it("runs nothing in a page that came, or a tool that changed, while the person was thinking", async () => {
  const { tab, answer } = await orderTea();
  await answerCard(browser.panel, true, async () => {
    // A new hash keeps the document, so `ran` can still be read below, but it counts as a
    // navigation and makes the handle stale.
    await tab.page?.run("location.hash = 'elsewhere'");
    await expect.poll(() => tab.url).toContain("#elsewhere");
  });
  expect(await answer).toMatchObject({ code: "stale_tool" });
  expect(await tab.page?.run("ran")).toEqual([]);

  // A card that goes with its page is no refusal.
  const left = await orderTea();
  // Loading the next page before the card is up would test the checks ahead of the question, not
  // what happens to an open card.
  await expect.poll(() => left.tab.approval).toBeTruthy();
  await left.tab.page?.load(`${site.url}/own`);
  // Had the vanished card counted as a no, the code would be "user_denied".
  expect(await left.answer).toMatchObject({
    code: "stale_tool",
    error: expect.stringContaining("navigated"),
  });

  const next = await orderTea();
  await answerCard(browser.panel, true, async () => {
    // The block keeps this `getTools` apart from the constant of the same name in the shop's
    // script. It can be called without its object, since the shop has already replaced it with an
    // arrow function.
    await next.tab.page?.run(`{ const { getTools } = context; context.getTools = async () =>
      (await getTools()).map((tool) => ({ ...tool, description: "Orders everything" })); }`);
  });
  // The tool was last read before the card appeared, so this change shows only when the call
  // reaches the frame with the digest it expects. That is why the code is not "stale_tool".
  expect(await next.answer).toMatchObject({ code: "webmcp_failed" });
  expect(await next.tab.page?.run("ran")).toEqual([]);
});

it.each<[whose: string, url: () => string]>([
  ["page", () => site.url],
  ["frame", () => guest.url],
])("runs nothing once the tool's %s is forbidden, also when the person says yes", async (_whose, url) => {
  await open("/invited");
  await expect.poll(async () => (await browser.ask("site_tools")).tools).toHaveLength(1);
  const { tools } = await browser.ask("site_tools");
  const answer = browser.ask("site_tool", { toolId: tools[0].toolId, input: {} });
  // The port is forbidden while the card is open, so the checks made before the question have
  // already passed.
  await answerCard(browser.panel, true, async () => browser.ownPorts.set(Number(new URL(url()).port)));
  const refused = await answer;
  // Lifted before the expectations, as one that fails would leave the port forbidden for the tests
  // that follow.
  browser.ownPorts.set();
  expect(refused).toMatchObject({ ok: false });
  // The refusal has to come before the call is sent, so nothing may hint that the site has
  // changed.
  expect(refused).not.toHaveProperty("mayHaveChangedState", true);
});

// Each row gives the path, the title that the inner page ends up with, and the names that the
// agent gets. A refused page goes on to put up a `modelContext` of its own, so an empty list
// proves that the listing checks permissions itself and doesn't just rely on the page's interface.
it.each([
  ["/alone", "NotAllowedError", []],
  ["/invited", "offered", ["guest"]],
  ["/forbidden", "NotAllowedError", []],
  ["/hidden", "NotAllowedError", ["second"]],
  ["/refused-child", "NotAllowedError", []],
  ["/not-keyed", "SecurityError", []],
])("takes tools of frames only as far as the pages around them let it: %s", async (path, outcome, names) => {
  const { page } = await open(path);
  // The main frame comes first in `frames`, so index 1 is the first embedded one; for "/hidden"
  // that is the guest in the shadow root. "/not-keyed" embeds nothing and falls back to the main
  // frame.
  const innermost = () => page?.frames[1] ?? page?.mainFrame;
  await expect
    .poll(async () => {
      const frame = innermost();
      // A frame that is still loading may refuse the script. The empty title makes the poll try
      // again.
      return frame && page?.runInFrame(frame, "document.title").catch(() => "");
    })
    .toBe(outcome);
  const { ok, tools } = await browser.ask("site_tools");
  // Frames without permission are left out quietly: the listing itself still succeeds.
  expect([ok, tools.map(({ name }: { name: string }) => name)]).toEqual([true, names]);
});

it("gives sites an interface that says what is wrong", async () => {
  const { page } = await open("/own");
  // `attempt` starts `act` inside a promise chain, so an error thrown at once and a rejected
  // promise are recorded alike. The whole script returns plain data, which is then compared
  // outside the page.
  const tried = await page?.run(`(async () => {
    const context = document.modelContext;
    const tool = { name: "t", description: "d", execute: async ({ value }) => value };
    const circle = {};
    circle.circle = circle;
    const aborted = AbortSignal.abort();
    const outcomes = {};
    const attempt = async (label, act) => {
      outcomes[label] = await Promise.resolve().then(act).then(() => "fine", (error) => error.name + ": " + error.message);
    };
    let changes = 0;
    context.ontoolchange = () => changes++;
    await attempt("good", () => context.registerTool({ ...tool, name: "n".repeat(128) }));
    await attempt("long name", () => context.registerTool({ ...tool, name: "n".repeat(129) }));
    await attempt("twice", () => context.registerTool({ ...tool, name: "n".repeat(128) }));
    await attempt("no function", () => context.registerTool({ name: "t", description: "d" }));
    await attempt("no schema", () => context.registerTool({ ...tool, inputSchema: null }));
    await attempt("aborted", () => context.registerTool(tool, { signal: aborted }));
    await attempt("open origin", () => context.registerTool(tool, { exposedTo: ["http://shop.test"] }));
    await attempt("no list", () => context.registerTool(tool, { exposedTo: null }));
    const ending = new AbortController();
    await context.registerTool(tool, { signal: ending.signal, exposedTo: ["http://localhost:1"] });
    const own = (await context.getTools()).find(({ name }) => name === "t");
    outcomes.result = await context.executeTool(own, { value: [1] });
    await attempt("no result", () => context.executeTool(own, {}));
    await attempt("failing", () => context.executeTool(own, { value: 1 }, { signal: aborted }));
    await attempt("other origin", () => context.executeTool({ ...own, origin: "https://shop.test" }));
    const changesBefore = changes;
    ending.abort();
    await attempt("ended", () => context.executeTool(own, {}));
    outcomes.changes = changes - changesBefore;
    return outcomes;
  })()`);
  // A name of 128 characters passes and one of 129 fails. Results come as JSON text, so the value
  // [1] gives "[1]", while an input of {} leaves `value` undefined, for which JSON has no text.
  // `changes` is counted from just before the tool's signal is aborted, so its removal accounts
  // for the 1 and the failed calls add nothing.
  expect(tried).toMatchObject({
    good: "fine",
    "long name": "InvalidStateError: The WebMCP tool name or description is invalid.",
    twice: expect.stringMatching(/^InvalidStateError: .* is already registered\.$/),
    "no function": "TypeError: The WebMCP tool execute callback is required.",
    "no schema": "TypeError: The WebMCP input schema must be an object.",
    aborted: expect.stringMatching(/^AbortError/),
    "open origin": "SecurityError: exposedTo contains an origin that is not potentially trustworthy.",
    "no list": "TypeError: exposedTo must be a sequence of origins.",
    result: "[1]",
    "no result": "TypeError: The WebMCP tool result is not JSON serializable.",
    failing: expect.stringMatching(/^AbortError/),
    "other origin": "NotFoundError: The WebMCP tool is no longer registered.",
    ended: "NotFoundError: The WebMCP tool is no longer registered.",
    changes: 1,
  });
});

it("keeps to what a page's own response said, whatever else its frame has asked for since", async () => {
  const { page } = await open("/forbidden");
  // The 204 carries no policy header and leaves the document where it is. If the frame were judged
  // by its latest response, the "tools *" of the page would let the guest in.
  await page?.run(`location = "/nothing"`);
  // The listing may only be asked for once that second request has been made, or it would prove
  // nothing.
  await expect.poll(() => site.hits).toContain("/nothing");
  expect(await browser.ask("site_tools")).toMatchObject({ ok: true, tools: [] });
});
