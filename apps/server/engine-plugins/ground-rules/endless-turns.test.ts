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
  });
  const info = { role: "assistant", id: "msg_1", parentID: "msg_0", sessionID: "ses_1", finish };
  await turns.beforeModel([{ info, parts: [{ type }] }]);
  turns.onIdle("ses_1");
  turns.onIdle("ses_1");
  expect(changes).toEqual(ends ? ["post /session/ses_1/abort", "delete /session/ses_1/message/msg_2"] : []);
});
