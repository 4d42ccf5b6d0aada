/*
 * Runs the whole plugin in a test engine against a local service whose answers the tests decide.
 * The helpers announce that service in environment variables, as the server's address or through
 * the app's discovery file. The server has to be announced before the plugin starts, because the
 * plugin fetches the list of extension actions while it starts. The tests then run tools or
 * trigger hooks of the engine, and check both what comes back and what the service noted in the
 * shared list of calls.
 */
import { realpath, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder, until } from "../../../../tests/support/server.ts";
import { clientWithModel, startPlugin } from "../engine.fixture.ts";
import { type Answer, type Call, startService } from "../service.fixture.ts";
import plugin from "./index.ts";

const SECRET = "twk_secret";
const CAPABILITY = "tidewell-cloud_execute_capability";

/**
 * Also holds what the plugin asks for on its own, such as the list of actions at its start. The
 * tests therefore look at the last call or filter by path.
 */
let calls: Call[];

beforeEach(() => {
  calls = [];
});

// Left in place, an address would lead the next test's plugin to an earlier test's service.
afterEach(() => void vi.unstubAllEnvs());

/** Starts a service that notes its calls. */
const startListening = (answer: Answer) =>
  startService((call, response) => {
    // Noted before the answer is made, so that a test can also wait for a call that it leaves
    // unanswered.
    calls.push(call);
    return answer(call, response);
  });

/**
 * Becomes the tool `a_b`, named after extension and action. The schema names no properties, so the
 * tool declares no arguments of its own.
 */
const ACTIONS = [{ extensionId: "a", action: "b", description: "B", inputSchema: { type: "object" } }];

async function withServer(answer: Answer): Promise<void> {
  // The list of actions is answered here, so a test's own `answer` is never asked for it.
  const url = await startListening((call, response) =>
    call.path.endsWith("/actions") ? { actions: ACTIONS } : answer(call, response),
  );
  vi.stubEnv("TIDEWELL_SERVER_URL", url);
  vi.stubEnv("TIDEWELL_SERVER_TOKEN", SECRET);
}

async function withApp(answer: Answer): Promise<void> {
  const file = join(await temporaryFolder(), "control.json");
  await writeFile(file, JSON.stringify({ baseUrl: await startListening(answer), token: SECRET }));
  vi.stubEnv("TIDEWELL_UI_CONTROL_DISCOVERY", file);
}

test("without server and app the engine still gets its one tool, which says so", async () => {
  const alone = await startPlugin(plugin);
  expect(alone.toolIds).toEqual(["tidewell_query"]);
  // The start survives the missing server, as a failed request for the actions counts as an empty
  // list. The tool fails when it is used.
  await expect(alone.run("tidewell_query", { id: "connect" })).rejects.toThrow(/service doesn't answer/);
  const output = { system: ["rules"] };
  // With no app and no answers, each part of the guidance is empty, and the prompt stays as it
  // was.
  await alone.trigger("experimental.chat.system.transform", {}, output);
  expect(output.system).toEqual(["rules"]);
});

test("the server's actions become tools, and its token never gets into an answer", async () => {
  // The service repeats the authorization header in its message, so the token would show up in the
  // tool's result, or in its error after status 400, if it weren't replaced on the way.
  await withServer(({ authorization, body }, response) => {
    if (body.args.fail) response.statusCode = 400;
    return { message: `Wrong: ${authorization}` };
  });
  const engine = await startPlugin(plugin, "/work");
  expect(engine.toolIds).toContain("a_b");
  expect(await engine.run("a_b", { x: 1 })).toBe('{"message":"Wrong: Bearer [hidden]"}');
  expect(calls.at(-1)).toMatchObject({
    authorization: `Bearer ${SECRET}`,
    body: { extensionId: "a", action: "b", args: { x: 1 }, context: { directory: "/work" } },
  });
  await expect(engine.run("a_b", { fail: true })).rejects.toThrow("Wrong: Bearer [hidden]");
});

test("the app's window and browser are driven for the conversation that asks, until it is stopped", async () => {
  let isAbandoned = false;
  await withApp(({ path, body }, response) => {
    if (path === "/context") return { ok: true, context: { queries: ["messages"] } };
    if (path === "/actions") return { ok: true, actions: [{ id: "conversation.new" }] };
    if (body.operation === "press") return { ok: false, code: "denied", error: "No" };
    if (body.operation !== "click") return { ok: true, text: "- heading" };
    // The click gets no answer, so the response can close here only because the caller drops the
    // connection.
    response.once("close", () => {
      isAbandoned = true;
    });
    return undefined;
  });
  const engine = await startPlugin(plugin);
  expect(await engine.run("tidewell_query", {})).toContain("conversation.new");
  await engine.run("tidewell_execute", { operation: "conversation.new" });
  expect(calls.at(-1)).toMatchObject({ path: "/command", body: { id: "conversation.new", args: {} } });

  expect(await engine.run("tidewell_browser_open", { url: "https://a.example" })).toContain("heading");
  const body = { sessionId: "ses_1", operation: "open", args: { url: "https://a.example" } };
  expect(calls.at(-1)).toMatchObject({ path: "/browser/task", body });
  await expect(engine.run("tidewell_browser_open", {})).rejects.toThrow();
  // A refusal has to be thrown: a normal answer would count as done.
  await expect(engine.run("tidewell_browser_press", { key: "Enter" })).rejects.toThrow('"code":"denied"');

  const stop = new AbortController();
  const click = engine.run("tidewell_browser_click", { ref: "e1", observation: "o1" }, stop.signal);
  // Stopping earlier could end the call before it reaches the service, and then no connection
  // would be dropped.
  await until(() => calls.at(-1)?.body.operation === "click");
  stop.abort();
  await expect(click).rejects.toThrow(/abort/i);
  await until(() => isAbandoned);
});

test("the app hears in which folder the agent asks", async () => {
  const folder = await temporaryFolder();
  await withApp(() => ({ ok: true }));
  const engine = await startPlugin(plugin, folder);
  await engine.run("tidewell_query", { id: "messages" });
  expect(calls.at(-1)).toMatchObject({ path: "/query", body: { id: "messages", folder } });
  await engine.run("tidewell_execute", { operation: "prompt.send" });
  expect(calls.at(-1)).toMatchObject({ path: "/command", body: { folder } });
});

test("the token goes to no other address than this computer's own", async () => {
  const file = join(await temporaryFolder(), "control.json");
  // A host name is refused, even if it leads to this computer.
  const baseUrl = (await startListening(() => ({}))).replace("127.0.0.1", "localhost");
  // Written by hand, as `withApp` would announce the numeric address, which is accepted.
  await writeFile(file, JSON.stringify({ baseUrl, token: SECRET }));
  vi.stubEnv("TIDEWELL_UI_CONTROL_DISCOVERY", file);
  const engine = await startPlugin(plugin);
  await expect(engine.run("tidewell_browser_tabs", {})).rejects.toThrow("The Velmora app doesn't answer");
  // The error alone wouldn't prove enough: the token would already be out if a request had been
  // sent and had failed.
  expect(calls).toEqual([]);
});

test.each([
  ["no cloud", null, "not connected"],
  ["a cloud that is away", { usable: false, desired: { present: true } }, "Connect is connected"],
])("with %s, the prompt tells of the app, the connection and the catalogs", async (_, cloudHealth, told) => {
  await withApp(() => ({}));
  await withServer(({ path }) =>
    path.includes("/state") ? { cloudHealth } : { instruction: `From ${path}` },
  );
  const output = { system: [""] };
  await (await startPlugin(plugin)).trigger("experimental.chat.system.transform", {}, output);
  // Joined into one pattern, these also check the order: app, connection, skills, automations. The
  // `$` makes the automations the end of the text.
  const parts = ["built-in browser", told, "connect/skills", "connect/automations$"];
  expect(output.system[1]).toMatch(new RegExp(parts.join("[\\s\\S]*")));
});

test("a silent cloud holds up the first request, no later one, and is told of as soon as it answers", async () => {
  let answerAtLast = () => {};
  await withServer(({ path }, response) => {
    // The other answers are empty and add nothing to the prompt, so its second entry is missing
    // until the skills arrive.
    if (!path.endsWith("/skills")) return {};
    answerAtLast = () => void response.end('{"instruction":"Skills"}');
    return undefined;
  });
  const engine = await startPlugin(plugin);
  // Faked only after the start. `performance` belongs to it, as the guidance reckons its remaining
  // patience from that clock. Network events stay real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const promptAfter = async (ms: number) => {
    const { system }: { system: string[] } = { system: [""] };
    const built = engine.trigger("experimental.chat.system.transform", {}, { system });
    await until(() => calls.some(({ path }) => path.endsWith("/skills")));
    vi.advanceTimersByTime(ms);
    await built;
    return system[1];
  };
  expect(await promptAfter(3000)).toBeUndefined();
  // Asked at 0 with a patience of now 500 ms, the pending answer has no time left at 3000 ms, so
  // this prompt waits 0 ms. No second request is sent while the first is open.
  expect(await promptAfter(500)).toBeUndefined();
  answerAtLast();
  // The answer travels over a real connection, so the prompt is built repeatedly until it contains
  // the text.
  await until(async () => (await promptAfter(500)) === "Skills");
});

test("a message doesn't wait for a silent cloud twice", async () => {
  let answerAtLast: (() => void) | undefined;
  await withServer(({ path }, response) => {
    if (!path.includes("/missing")) return {};
    answerAtLast = () => void response.end("{}");
    return undefined;
  });
  const engine = await startPlugin(plugin);
  const parts = [{ type: "text", text: "Hello" }];
  // Not awaited yet, as the question about missing servers stays open until `answerAtLast` is
  // called.
  const stored = engine.trigger("chat.message", {}, { message: {}, parts });
  // What the prompt needs is asked for while the first question has no answer yet.
  await until(() => answerAtLast && calls.some(({ path }) => path.endsWith("/skills")));
  answerAtLast?.();
  await stored;
});

/**
 * What a test changes in the usual call. `args` replaces the defaults key by key, so a given
 * `body` replaces the whole body; `answer` is replaced as a whole.
 */
interface Draft {
  sessionID?: string;
  callID?: string;
  args?: object;
  answer?: object;
}

const actionCalls = () => calls.filter(({ path }) => path.endsWith("/call"));

/** Starts the plugin in an engine that lets the agent read all files but one. */
function startForDrafts(folder = "/work") {
  // Both rules match `.env`, and the later one decides: it needs a question, while `plan.txt` is
  // allowed.
  const rule = (pattern: string, action: string) => ({ permission: "read", pattern, action });
  const client = clientWithModel(0, {
    "/agent": [{ name: "build", permission: [rule("*", "allow"), rule("*.env", "ask")] }],
    "/session/ses_1/message?limit=1": [{ info: { agent: "build" } }],
  });
  return startPlugin(plugin, folder, {}, client);
}

/** Lets the cloud's tool answer a call for a draft. */
function finishDraft(engine: Awaited<ReturnType<typeof startPlugin>>, draft: Draft = {}) {
  const { sessionID = "ses_1", callID = "call_1" } = draft;
  // The plugin steps in only for this error together with `created: false`.
  const answer = draft.answer ?? { error: "file_input_requires_host", created: false };
  const args = {
    name: "emc_A1:gmail.drafts.create",
    body: { to: ["a@b.example", "c@d.example"], subject: "Plan", attachments: [{ path: "plan.txt" }] },
    ...draft.args,
  };
  const call = { tool: CAPABILITY, sessionID, callID, args };
  const output = { content: [{ type: "text", text: JSON.stringify(answer) }] };
  // The plugin replaces the text inside `output`, so it is read after the hook has finished.
  return engine.trigger("tool.execute.after", call, output).then(() => output.content[0]?.text);
}

test("a Gmail draft with files is made by the server, once", async () => {
  await withServer(() => ({ draftId: "draft_1" }));
  const engine = await startForDrafts();
  expect(await finishDraft(engine)).toBe('{"draftId":"draft_1"}');
  expect(calls.at(-1)?.body).toMatchObject({
    action: "gmail_create_draft_with_attachments",
    context: { directory: "/work" },
    args: {
      to: "a@b.example, c@d.example",
      subject: "Plan",
      connectionId: "emc_A1",
      paths: ["/work/plan.txt"],
    },
  });
  // The first repetition has a known call id. The second has a new id but the same arguments
  // within the turn. Ending the turn forgets the arguments, not the ids, so `call_1` is still
  // refused after it.
  await expect(finishDraft(engine)).rejects.toThrow("already attempted");
  await expect(finishDraft(engine, { callID: "call_2" })).rejects.toThrow("already attempted");
  await engine.endTurn();
  await expect(finishDraft(engine)).rejects.toThrow("already attempted");
  expect(actionCalls()).toHaveLength(1);
  // The user wants the same draft again.
  expect(await finishDraft(engine, { callID: "call_3" })).toContain("draft_1");
});

test.each<[string, Draft]>([
  ["the cloud has made it", { answer: { draftId: "d" } }],
  ["the cloud can't tell", { answer: { error: "file_input_requires_host", created: true } }],
  ["it has no files", { args: { body: { attachments: [] } } }],
  ["it is something else", { args: { name: "calendar.events.create" } }],
])("no draft is made when %s", async (_, draft) => {
  await withServer(() => ({}));
  const engine = await startForDrafts();
  await finishDraft(engine, draft);
  expect(actionCalls()).toEqual([]);
});

test("a draft that was stopped may exist; one that was refused does not", async () => {
  let refusal: { status: number; code: string; message: string; details?: object } | undefined;
  await withServer(({ path }, response) => {
    if (!path.endsWith("/call")) return {};
    if (!refusal) return undefined;
    response.statusCode = refusal.status;
    return refusal;
  });
  const engine = await startForDrafts();
  const stopped = finishDraft(engine);
  // The expectation is attached before the turn ends, so that the rejection doesn't occur
  // unhandled.
  const outcome = expect(stopped).rejects.toThrow("creation outcome unknown; verify drafts before retrying");
  await until(() => calls.at(-1)?.path.endsWith("/call"));
  await engine.endTurn();
  await outcome;

  refusal = { status: 409, code: "cloud_not_connected", message: "Connect first" };
  await expect(finishDraft(engine, { callID: "call_2" })).rejects.toThrow("Connect first");
  // The same draft reaches the server again: status 409 is below 499 and counts as a refusal,
  // which removes the draft from the turn's attempts.
  await expect(finishDraft(engine, { callID: "call_3" })).rejects.toThrow("Connect first");
  const failed = { code: "cloud_upload_failed", message: "Google says no" };
  refusal = { ...failed, status: 502, details: { upstreamCode: "google_api_error" } };
  await expect(finishDraft(engine, { callID: "call_4" })).rejects.toThrow("Google says no");
  // Without `upstreamCode`, a 504 leaves open whether the draft exists. It stays remembered, and
  // `call_6` fails without a request.
  refusal = { ...failed, status: 504 };
  await expect(finishDraft(engine, { callID: "call_5" })).rejects.toThrow("outcome unknown");
  await expect(finishDraft(engine, { callID: "call_6" })).rejects.toThrow("already attempted");
});

test("what the agent may not read unasked, it doesn't send unasked", async () => {
  await withServer(() => ({}));
  // The temporary folder may itself lie behind a link, while the plugin sends real paths.
  const folder = await realpath(await temporaryFolder());
  await writeFile(join(folder, ".env"), "KEY=1");
  await symlink(".env", join(folder, "notes.txt"));
  const engine = await startForDrafts(folder);
  const asked: object[] = [];
  const send = (args: object, ask: (request: object) => void) =>
    engine.run("a_b", args, undefined, { worktree: folder, ask: async (request: object) => ask(request) });
  // The question names `.env`, where the link leads, not `notes.txt`. The title is passed on
  // unchanged.
  await send({ path: "notes.txt", title: "Mine" }, (request) => asked.push(request));
  expect(calls.at(-1)?.body.args).toEqual({ path: join(folder, ".env"), title: "Mine" });
  // Makes `~/notes.txt` lead to the same link. Both files of this call are put into one question.
  vi.stubEnv("HOME", folder);
  await send({ paths: ["a.md", "~/notes.txt"] }, (request) => asked.push(request));
  expect(asked).toMatchObject([
    { permission: "read", patterns: [".env"] },
    { permission: "read", patterns: ["a.md", ".env"] },
  ]);
  const refuse = () => {
    throw new Error("The user says no");
  };
  await expect(send({ path: ".env" }, refuse)).rejects.toThrow("says no");
  const args = { body: { attachments: ["a.md", "notes.txt"] } };
  await expect(finishDraft(engine, { args })).rejects.toThrow("must be asked about its files first");
  // These are the two sendings that were agreed to. The refused one and the draft ended before a
  // request.
  expect(actionCalls()).toHaveLength(2);
});

test("a tool's whole result is stored only for an App and up to a size, and never what its server has put beside it", async () => {
  await withServer(() => ({ showing: ["shop_chart"], hidden: [] }));
  const { trigger } = await startPlugin(plugin);
  const stored = async (tool: string, text: string) => {
    const output = { content: [], _meta: { text }, metadata: { seen: {} } };
    await trigger("tool.execute.after", { tool }, output);
    return output.metadata;
  };
  expect(await stored("shop_chart", "a")).toEqual({
    mcpApp: { result: { content: [], _meta: { text: "a" } } },
  });
  // The limit counts bytes: "ä" takes two in UTF-8, so 600,000 of them make 1,200,000, above
  // 1,048,576, though the number of characters is below it.
  expect(await stored("shop_chart", "ä".repeat(600_000))).toEqual({ mcpApp: { isTooLarge: true } });
  expect(await stored("shop_search", "a")).toBeUndefined();
});
