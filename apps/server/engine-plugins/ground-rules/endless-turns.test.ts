import { expect, test } from "vitest";
import { EndlessTurns } from "./endless-turns.ts";

test.each([
  ["has ended for an unknown reason", "unknown", "text", {}, true],
  ["names a call and makes none", "tool-calls", "text", {}, true],
  ["has called a tool", "unknown", "tool", {}, false],
  ["is to be summed up", "unknown", "text", { summary: true }, false],
  ["has ended in order", "stop", "text", {}, false],
])("after an answer that %s, the turn ends: %s, %s, %j, %s", async (_, finish, type, begun, ends) => {
  const changes: string[] = [];
  const turns = new EndlessTurns({
    read: async () => [{ info: { id: "msg_2", parentID: "msg_0", ...begun } }],
    change: async (method, path) => void changes.push(`${method} ${path}`),
    replaceStored: async () => {},
  });
  const info = { role: "assistant", id: "msg_1", parentID: "msg_0", sessionID: "ses_1", finish };
  await turns.beforeModel([{ info, parts: [{ type }] }]);
  turns.onIdle("ses_1");
  turns.onIdle("ses_1");
  expect(changes).toEqual(ends ? ["post /session/ses_1/abort", "delete /session/ses_1/message/msg_2"] : []);
});

test("each empty answer goes, also if the person has written on before the engine rested", async () => {
  const deleted: string[] = [];
  const begun = ["msg_2", "msg_4"];
  const turns = new EndlessTurns({
    read: async () => [{ info: { id: begun.shift() } }],
    change: async (method, path) => void (method === "delete" && deleted.push(path)),
    replaceStored: async () => {},
  });
  const ended = { info: { sessionID: "ses_1", finish: "unknown" }, parts: [] };
  for (const _ of ["first turn", "second one"]) await turns.beforeModel([ended]);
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
  await turns.beforeModel([{ info: { sessionID: "ses_sub", finish: "unknown" }, parts: answer }]);

  const cancelled = (sessionId: string) => ({
    type: "tool",
    state: { status: "error", error: "Task cancelled", input: {}, metadata: { sessionId } },
  });
  const parts = [cancelled("ses_sub"), cancelled("ses_stopped")];
  for (const _ of ["first request", "second one"]) await turns.beforeModel([{ info: {}, parts }]);
  expect(parts).toMatchObject([
    { state: { status: "completed", output: "It is blue." } },
    cancelled("ses_stopped"),
  ]);
  expect(stored).toEqual([parts[0]]);
});
