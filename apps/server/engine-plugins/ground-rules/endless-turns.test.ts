/*
 * Drives `EndlessTurns` with invented messages and an engine that merely records what it is asked
 * to store, abort or delete. The first three tests check when a turn is ended, what `onIdle` then
 * removes, and how a subagent's answer is handed on. The others build a long turn from one request
 * per step and pass it to `lastWords`, which stops at the abort and returns the text left for the
 * person. They try a shorter turn first, so that too early an end is noticed as well.
 */
import type { JsonRecord } from "@tidewell/base/values.ts";
import { expect, test } from "vitest";
import type { PromptMessage } from "../plugin-host.ts";
import { EndlessTurns } from "./endless-turns.ts";

test.each<[string, string, string, JsonRecord, boolean]>([
  ["has ended for an unknown reason", "unknown", "text", {}, true],
  ["names a call and makes none", "tool-calls", "text", {}, true],
  ["has called a tool", "unknown", "tool", {}, false],
  ["is to be summed up", "unknown", "text", { isSummary: true }, false],
  ["the person has replied to", "unknown", "text", { parentID: undefined }, false],
  ["has ended in order", "stop", "text", {}, false],
])("after an answer that %s, the turn ends: %s, %s, %j, %s", async (_, finish, type, more, ends) => {
  // An explicit `parentID: undefined` replaces "msg_0": the newest message is then one of the
  // person's, which answers nothing, and the turn must go on.
  const { isSummary, ...newest }: JsonRecord = { parentID: "msg_0", ...more };
  const changes: string[] = [];
  const turns = new EndlessTurns({
    read: async () => [{ info: { id: "msg_2", ...newest } }],
    change: async (method, path) => void changes.push(`${method} ${path}`),
    replaceStored: async () => {},
  });
  const info = { role: "assistant", id: "msg_1", parentID: "msg_0", sessionID: "ses_1", finish };
  await turns.beforeModel([{ info, parts: [{ type }] }], isSummary === true);
  turns.onIdle("ses_1");
  turns.onIdle("ses_1");
  expect(changes).toEqual(ends ? ["post /session/ses_1/abort", "delete /session/ses_1/message/msg_2"] : []);
});

test("each empty answer goes, also if the person has written on before the engine rested", async () => {
  const deleted: string[] = [];
  // Each look at the history finds the next answer begun, so two paths wait until `ses_1` rests.
  const begun = ["msg_2", "msg_4"];
  const turns = new EndlessTurns({
    read: async () => [{ info: { id: begun.shift() } }],
    change: async (method, path) => void (method === "delete" && deleted.push(path)),
    replaceStored: async () => {},
  });
  const ended = { info: { sessionID: "ses_1", finish: "unknown" }, parts: [] };
  for (const _ of ["first turn", "second one"]) await turns.beforeModel([ended], false);
  turns.onIdle("ses_2");
  expect(deleted).toEqual([]);
  turns.onIdle("ses_1");
  expect(deleted).toEqual(["/session/ses_1/message/msg_2", "/session/ses_1/message/msg_4"]);
});

test("the answer of a subagent whose turn was ended reaches the agent that waits for it", async () => {
  const stored: unknown[] = [];
  const turns = new EndlessTurns({
    read: async () => [{ info: { id: "msg_2" } }],
    change: async () => {},
    replaceStored: async (part) => void stored.push(structuredClone(part)),
  });
  const answer = [
    { type: "reasoning", text: "Hm" },
    { type: "text", text: "It is blue." },
    { type: "step-finish" },
  ];
  await turns.beforeModel([{ info: { sessionID: "ses_sub", finish: "unknown" }, parts: answer }], false);

  // `metadata.sessionId` leads to the kept answer. None was kept for `ses_stopped`, so that task
  // stays an error.
  const cancelled = (sessionId: string) => ({
    type: "tool",
    state: { status: "error", error: "Task cancelled", input: {}, metadata: { sessionId } },
  });
  const parts = [cancelled("ses_sub"), cancelled("ses_stopped")];
  for (const _ of ["first request", "second one"]) await turns.beforeModel([{ info: {}, parts }], false);
  expect(parts).toMatchObject([
    { state: { status: "completed", output: "It is blue." } },
    cancelled("ses_stopped"),
  ]);
  expect(stored).toEqual([parts[0]]);
});

/**
 * Builds a step with one call. Its `callID` differs each time, so a tool that isn't compared, or a
 * `bash` call of more than 900 ms, counts as something new even if all else is the same.
 */
const step = (filePath: string, output: string, { tool = "read", ms = 5, file = "" } = {}) => ({
  info: { role: "assistant", sessionID: "ses_1", finish: "tool-calls" },
  parts: [
    {
      type: "tool",
      tool,
      callID: crypto.randomUUID(),
      state: {
        input: { filePath },
        output,
        attachments: file ? [{ url: file }] : [],
        time: { start: 0, end: ms },
      },
    },
  ],
});
const prompt = { info: { role: "user", sessionID: "ses_1" }, parts: [{ type: "text" }] };
/** The engine wants a summary, as the model has refused the conversation as too long. */
const summary = { info: { role: "assistant", sessionID: "ses_1" }, parts: [], isSummary: true };
/** The engine's own message after a summary. */
const goesOn = { info: prompt.info, parts: [{ type: "text", synthetic: true }] };

interface Request extends PromptMessage {
  isSummary?: boolean;
  /** Steps that the summary has left out. */
  kept?: PromptMessage[];
}

/** Returns what is stored as the turn's last words. */
async function lastWords(requests: readonly Request[]) {
  const stored: JsonRecord[] = [];
  const aborted: string[] = [];
  const turns = new EndlessTurns({
    // This message has no `parentID`, and those of the requests have neither that nor an `id`.
    // Both sides of the check for a new message of the person are thus undefined, and the turn
    // counts as the same.
    read: async () => [{ info: { id: "msg_2" } }],
    change: async (method, path) => void aborted.push(`${method} ${path}`),
    replaceStored: async (part) => void stored.push(part),
  });
  for (const { isSummary = false, kept = [], ...last } of requests)
    if (aborted.length === 0) await turns.beforeModel([...kept, last], isSummary);
  turns.onIdle("ses_1");
  // There is one abort for each text and no deletion: the text stands in the answer just begun,
  // which would take it along.
  expect(aborted).toEqual(stored.map(() => "post /session/ses_1/abort"));
  return stored.map(({ id, messageID, text }) => `${id} ${messageID} ${text}`).join();
}

// With `at % 40`, a summary or prompt comes at 0, 40 and 80. The summary leaves the count of
// repeats as it is, while the prompt starts it anew, so that it gets no further than 38.
test.each([
  ["reads the same file", () => step("a.md", "same"), true],
  ["does so on a busy computer", () => step("a.md", "same", { ms: 1005 }), true],
  ["does so across summaries", (at: number) => (at % 40 ? step("a.md", "same") : summary), true],
  ["goes round in a circle", (at: number) => step(`${at % 3}.md`, "same"), true],
  ["is told to", (at: number) => (at % 40 ? step("a.md", "same") : prompt), false],
  ["reads other files", (at: number) => step(`${at}.md`, "same"), false],
  ["sees a file grow", (at: number) => step("a.md", `line ${at}`), false],
  ["reads the same PDF", () => step("a.pdf", "same", { file: "file:///a.pdf#sha256=1f" }), true],
  [
    "looks at the screen",
    (at: number) => step("a.png", "same", { file: `data:image/png;base64,${at}` }),
    false,
  ],
  ["waits for something", () => step("a.md", "same", { tool: "bash", ms: 1005 }), false],
  ["clicks on", () => step("Next", "Clicked", { tool: "browser_click" }), false],
  ["tests each change", (at: number) => (at % 2 ? step("a.md", `${at}`) : step("test", "failed")), false],
])("a turn in which the agent %s again and again ends, and says why: %s, %s", async (_, stepAt, ends) => {
  // If all steps are the same, the first is new and each further one a repeat: 45 steps bring 44
  // repeats, and the 51st step brings the 50th. Ninety leave room for circles and summaries.
  const steps = Array.from({ length: 90 }, (_, at) => stepAt(at));
  expect(await lastWords(steps.slice(0, 45))).toBe("");
  expect(await lastWords(steps)).toMatch(ends ? /^prt_2 msg_2 .*repeated the same steps/ : /^$/);
});

/** A call that the engine can't read. Its answer quotes the call. */
const broken = (text: string) => {
  // The answers differ, but the outcome is the tool's name alone. Each repeat counts for 10, so
  // the sixth call in a row reaches 50.
  const state = { input: { tool: "write" }, output: `The arguments are invalid: ${text}` };
  const info = { role: "assistant", sessionID: "ses_1", finish: "tool-calls" };
  return { info, parts: [{ type: "tool", tool: "invalid", state }] };
};
/** A call whose text is missing, as the model's answer was too short for it. */
const cut = { ...step("a.md", "No text"), info: { ...step("", "").info, finish: "length" } };
const [isBroken, tooLittle] = ["arriving broken", "takes too little text"];

// A request for a summary ends nothing itself. Where summaries alternate with the engine's
// message, the third comes at 4 and the abort at 5, thus with the 6th request. With eight files
// read anew each time, the first summary is forgotten, as the files are still new then, and those
// at 9, 18 and 27 count: the abort comes at 28, with the 29th request.
test.each([
  ["is cut off in each call", (at: number) => broken(`{"content":"${at}`), 6, isBroken],
  ["is cut off before the text", () => cut, 6, isBroken],
  ["mends its calls", (at: number) => (at % 4 ? broken(`${at}`) : step("a.md", `${at}`)), 90, ""],
  ["takes less than the agent's instructions", (at: number) => (at % 2 ? goesOn : summary), 6, tooLittle],
  [
    "reads all anew after each summary",
    (at: number) => (at % 9 ? step(`${at % 9}`, "") : summary),
    29,
    tooLittle,
  ],
  [
    "writes on just before it",
    (at: number) => [step("plan", ""), summary, { ...goesOn, kept: [step(`${at}`, "")] }][at % 3] ?? prompt,
    90,
    "",
  ],
  ["reads on after it", (at: number) => (at % 9 ? step(at % 9 === 1 ? `${at}` : "", "") : summary), 90, ""],
])("a model that %s (%s) is asked %i times, and the turn ends with: %s", async (_, stepAt, times, reason) => {
  const steps = Array.from({ length: times }, (_, at) => stepAt(at));
  // One request fewer must not end the turn, which pins the exact count.
  expect(await lastWords(steps.slice(0, -1))).toBe("");
  expect(await lastWords(steps)).toMatch(reason ? new RegExp(`^prt_2 msg_2 .*${reason}`) : /^$/);
});
