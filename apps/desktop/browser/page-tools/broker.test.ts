// Checks what the agent is answered when something has changed meanwhile. The pages do as each test says.
import { beforeEach, expect, it } from "vitest";
import type { Frame } from "../../shell/index.ts";
import { createWebMcpBroker, type WebMcpBroker } from "./broker.ts";
import type { ToolTab, WebMcpBrokerOptions } from "./tool-access.ts";

/**
 * The default frame of the test page. The query in its address is there because a page's address
 * may hold more than the origin that the tools are listed under.
 */
const frame: Frame = {
  id: "f",
  url: "https://shop.test/cart?id=1",
  origin: "https://shop.test",
  parent: undefined,
  children: [],
  detached: false,
  documentId: "d",
};
/**
 * The number `n` in the schema is what the tests of unfitting input go against. Tests vary this
 * object by copying it, so it stays the same for the others.
 */
const TOOL = {
  name: "order",
  description: "Orders",
  inputSchema: { type: "object", properties: { n: { type: "number" } } },
  annotations: { readOnlyHint: true },
};

/**
 * What the pages and the person do is kept in these variables. The callbacks read them at each
 * call, so a test can change the world in the middle of a listing or a run. `beforeEach` sets them
 * back.
 */
let frames: Frame[];
let revision: number;
let tools: unknown;
let ran: unknown[];
let asked: string[];
let cancelled: string[];
let isFrameAllowed: boolean;
let refusal: Error | undefined;
let broker: WebMcpBroker;

/**
 * Getters keep the revision and the frames live. With plain values, a test that raises `revision`
 * would change nothing for a broker already at work.
 */
const tab: ToolTab = {
  get webMcpRevision() {
    return revision;
  },
  page: {
    url: frame.url,
    destroyed: false,
    get frames() {
      return frames;
    },
    // Fails if anything reaches the page directly, since reading, running and cancelling are
    // replaced by the callbacks in `start`.
    runInFrame: () => Promise.reject(new Error("not here")),
  },
};

/**
 * Makes a broker whose host agrees to everything. Given options replace single callbacks, and one
 * given as `undefined` takes the default away.
 */
function start(options: Partial<WebMcpBrokerOptions> = {}): WebMcpBroker {
  return createWebMcpBroker({
    getTab: (tabId) => (tabId === "t" ? tab : undefined),
    getActiveTabId: () => "t",
    assertTabAccess: async () => {
      if (refusal) throw refusal;
    },
    isFrameAllowed: async () => isFrameAllowed,
    // `push` returns the new length, which is at least 1. The line thus notes the question and
    // answers yes at once.
    confirmExecution: async ({ inputSummary }) => asked.push(inputSummary) > 0,
    confirmResultDisclosure: async ({ resultText }) => asked.push(resultText) > 0,
    readFrameTools: async () => tools,
    executeFrameTool: async (_page, _frame, { input }) => {
      ran.push(input);
      // A page answers with JSON text. The inner quotes belong to it, and the agent gets the plain
      // word.
      return '"done"';
    },
    cancelFrameTool: async (_page, _frame, callId) => void cancelled.push(callId),
    ...options,
  });
}

beforeEach(() => {
  frames = [frame];
  revision = 3;
  tools = [TOOL];
  ran = [];
  asked = [];
  cancelled = [];
  isFrameAllowed = true;
  refusal = undefined;
  broker = start();
});

const list = async (sessionId = "one") => Object(await broker.listTools({ sessionId }));
/**
 * Lists anew at each call, which ends the earlier handles of the tab. Tests that need an old
 * handle must keep it.
 */
const handle = async (): Promise<string> => (await list()).tools[0].toolId;
/**
 * The request is spread last, so a test can put another conversation in place of "one".
 */
const run = async (request: object, options?: { signal: AbortSignal }) =>
  Object(await broker.executeTool({ sessionId: "one", ...request }, options));

it("lists under handles that hold until the next listing or navigation, and for one conversation", async () => {
  const first = await handle();
  expect(first).toMatch(/^site_tool_[\w-]{24}$/);
  expect(await run({ toolId: first, sessionId: "two" })).toMatchObject({ code: "wrong_conversation" });
  expect(await run({ toolId: first, tabId: "other" })).toMatchObject({ code: "wrong_conversation" });
  // Counting the tools for the person must not end the handle, which the successful run on the
  // next line shows.
  await broker.refreshTabToolCount("t");
  expect(await run({ toolId: first })).toMatchObject({ ok: true, result: "done", retrySafe: false });
  const second = await handle();
  expect(await run({ toolId: first })).toMatchObject({ code: "stale_tool" });
  broker.invalidateTab("t");
  expect(await run({ toolId: second })).toMatchObject({ code: "stale_tool" });
  // Of all the attempts above just the one successful run reached the page.
  expect(ran).toHaveLength(1);
});

it("lists nothing of a page that changes meanwhile, or that the conversation may not see", async () => {
  // The revision is 3 when the listing starts and 4 once the tools have been read, so the listing
  // notices a navigation on its way.
  broker = start({ readFrameTools: async () => [{ ...TOOL, name: `n${revision++}` }] });
  expect(await list()).toMatchObject({ code: "stale_page" });
  expect(await broker.refreshTabToolCount("t")).toBe(0);
  broker = start({
    readFrameTools: async () => {
      // Access is still granted when the listing starts and is lost while the tools are read. This
      // proves the second check, after discovery.
      refusal = new Error("wrong_conversation");
      return tools;
    },
  });
  expect(await list()).toMatchObject({ ok: false });
  // A message that the broker doesn't know may hold anything, so the agent gets a general code and
  // none of the text.
  refusal = new Error("a secret of the site");
  const refused = await list();
  expect(refused).toMatchObject({ ok: false, code: "webmcp_failed" });
  expect(JSON.stringify(refused)).not.toContain("secret");
  expect(await start({ getActiveTabId: () => undefined }).listTools({ sessionId: "one" })).toMatchObject({
    code: "no_browser_tab",
  });
});

it("lists the tools of the frames that may offer some and answer in time", async () => {
  // Copies with equal content, told apart by identity in the callbacks below. The first never
  // answers and is given up after 20 ms, the second lacks `originKeyed`, and so one tool remains
  // of three frames.
  const [hanging, unkeyed] = [{ ...frame }, { ...frame }];
  frames = [hanging, unkeyed, frame];
  broker = start({
    discoveryTimeoutMs: 20,
    readFrameTools: (_page, one) => (one === hanging ? new Promise(() => {}) : Promise.resolve(tools)),
    isFrameAllowed: async (one) => ({ allowed: true, originKeyed: one !== unkeyed, reason: "allowed" }),
  });
  expect((await list()).tools).toHaveLength(1);
});

// Each change is made at two moments: before the run is asked for, and while the person is being
// asked. The two texts are parts of the different errors expected.
it.each<[what: string, change: () => void, before: string, during: string]>([
  ["a navigation", () => void revision++, "The website navigated after", "The website navigated while"],
  [
    "the end of the frame",
    () => void frames.pop(),
    "The frame that registered",
    "The tool frame disappeared",
  ],
  [
    "a lost permission",
    () => {
      isFrameAllowed = false;
    },
    "no longer allowed",
    "lost WebMCP permission",
  ],
])("runs nothing after %s", async (_what, change, before, during) => {
  const early = await handle();
  change();
  const refused = await run({ toolId: early });
  expect(refused).toMatchObject({ code: "stale_tool", error: expect.stringContaining(before) });
  // The change was found before the person was bothered with a question.
  expect(asked).toEqual([]);

  frames = [frame];
  isFrameAllowed = true;
  // Frame and permission are back, yet the handle stays dead: the first refusal has removed it.
  // The agent has to list again.
  expect(await run({ toolId: early })).toMatchObject({ error: expect.stringContaining("unknown or stale") });
  broker = start({
    confirmExecution: async () => {
      change();
      return true;
    },
  });
  const late = await run({ toolId: await handle() });
  expect(late).toMatchObject({ code: "stale_tool", error: expect.stringContaining(during) });
  // Nothing has run, so the answer must not suggest that something may have happened on the site.
  expect(late).not.toHaveProperty("mayHaveChangedState");
  expect(ran).toEqual([]);
});

it("asks nobody about a tool that has changed, or an input that does not fit", async () => {
  const toolId = await handle();
  expect(await run({ toolId, input: { n: "1" } })).toMatchObject({ code: "invalid_input" });
  expect(await run({ toolId, input: "1" })).toMatchObject({ code: "invalid_input" });
  // The frame of the JSON takes 11 characters, so the text has 131,062 and the whole 131,073, one
  // more than the limit.
  expect(
    await run({ toolId, input: { text: "x".repeat(131_072 - '{"text":""}'.length + 1) } }),
  ).toMatchObject({
    error: "WebMCP tool input is too large.",
  });
  // The name is the same but the description is not. The person would be asked about something
  // other than what was listed, so the handle no longer counts.
  tools = [{ ...TOOL, description: "Orders everything" }];
  expect(await run({ toolId })).toMatchObject({ error: expect.stringContaining("changed this tool") });
  const next = await handle();
  tools = [];
  expect(await run({ toolId: next })).toMatchObject({ error: expect.stringContaining("unregistered") });
  expect(asked).toEqual([]);
});

it("runs nothing without a yes, nor when the conversation has lost the tab since", async () => {
  // Without a way to ask, the answer counts as no.
  broker = start({ confirmExecution: undefined });
  expect(await run({ toolId: await handle() })).toMatchObject({ code: "user_denied" });
  broker = start({
    confirmExecution: async () => {
      // Permission is lost while the question is open, so a yes alone is not enough: access is
      // checked once more after it.
      refusal = new Error("website_blocked");
      return true;
    },
  });
  expect(await run({ toolId: await handle() })).toMatchObject({ code: "webmcp_failed" });
  // Needed for the next listing, which would otherwise be refused before there is a handle to run.
  refusal = undefined;
  broker = start({
    // The page navigates while its access is checked.
    assertTabAccess: async () => void (asked.length > 0 && revision++),
  });
  expect(await run({ toolId: await handle() })).toMatchObject({ code: "stale_tool" });
  expect(ran).toEqual([]);
});

it("keeps the result from the agent without a second yes, or when it may no longer see the tab", async () => {
  broker = start({ confirmResultDisclosure: undefined });
  const withheld = await run({ toolId: await handle() });
  // The tool has run by now, so the answer tells the agent not to try again even though it doesn't
  // get the result.
  expect(withheld).toMatchObject({ code: "result_withheld", mayHaveChangedState: true, retrySafe: false });
  broker = start({
    confirmResultDisclosure: async () => {
      refusal = new Error("website_blocked");
      return true;
    },
  });
  const lost = await run({ toolId: await handle() });
  refusal = undefined;
  // Emptied so that the count below covers the third run alone.
  asked = [];
  broker = start({
    executeFrameTool: async () => {
      refusal = new Error("website_blocked");
      return '"done"';
    },
  });
  await run({ toolId: await handle() });
  // Only the question about the run was asked, none about the result.
  expect(asked).toHaveLength(1);
  expect(lost).toMatchObject({ code: "webmcp_failed", mayHaveChangedState: true });
  expect(JSON.stringify([withheld, lost])).not.toContain("done");
  // The third broker's own callback notes no run, so two is the number from the first two.
  expect(ran).toHaveLength(2);
});

it.each([
  ["a number", 7, "invalid_result"],
  ["no JSON", "done", "invalid_result"],
  ["as much as may be", JSON.stringify("é".repeat(131_071)), undefined],
  ["more than may be", JSON.stringify("é".repeat(131_072)), "result_too_large"],
])("judges a result: %s", async (_what, result, code) => {
  // "é" takes two bytes in UTF-8. With its quotes the longest accepted text has 262,144 bytes, and
  // one letter more makes 262,146.
  broker = start({ executeFrameTool: async () => result });
  expect((await run({ toolId: await handle() })).code).toBe(code);
});

it("runs four tools of a tab at a time", async () => {
  const toolId = await handle();
  const runs = () => Promise.all(Array.from({ length: 5 }, () => run({ toolId })));
  // The second round starts after the first has ended. Had the four places not been given back, it
  // would see more than one refusal.
  for (const codes of [await runs(), await runs()].map((answers) => answers.map(({ code }) => code))) {
    expect(codes.filter((code) => code === "too_many_requests")).toHaveLength(1);
  }
  // Four runs in each of two rounds, all with one handle: running a tool doesn't use it up.
  expect(ran).toHaveLength(8);
});

it("ends a run that takes too long or that nobody waits for, and says that it may have happened", async () => {
  const hang = () => new Promise(() => {});
  broker = start({ executeFrameTool: hang, executionTimeoutMs: 20 });
  const late = await run({ toolId: await handle() });
  expect(late).toMatchObject({ code: "execution_timeout", mayHaveChangedState: true, retrySafe: false });
  // Giving up on the answer also tells the page to cancel the call.
  expect(cancelled).toHaveLength(1);

  const stop = new AbortController();
  const leave = () => {
    // Stops a moment after the tool has started. An earlier stop would end the run before it
    // reached the page, which is the last case below.
    setImmediate(() => stop.abort());
    return hang();
  };
  broker = start({ executeFrameTool: leave });
  const toolId = await handle();
  // The controller itself serves as the options, since it has a `signal`.
  expect(await run({ toolId }, stop)).toMatchObject({ code: "canceled", mayHaveChangedState: true });
  expect(cancelled).toHaveLength(2);
  const never = await run({ toolId }, stop);
  expect(never).toMatchObject({ code: "canceled" });
  // The signal was already aborted, so the tool was not started and nothing can have changed.
  expect(never).not.toHaveProperty("mayHaveChangedState");
});
