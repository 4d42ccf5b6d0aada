/*
 * Runs made-up engine answers through `LostTurns` and compares what a client would then read, with
 * no engine or server involved. The `read` helper registers one lost turn, requests its session's
 * messages and lets a stub reply with the given answer. The cases vary the engine generation, the
 * phase and the answer's shape.
 */
import { expect, test } from "vitest";
import { readEngineRequest } from "../calls/path.ts";
import type { TaskRecoveryRecord } from "./journal.ts";
import { LostTurns } from "./lost-turns.ts";
import { testWorkspace } from "./recovery.fixture.ts";

/**
 * `engine` and `phase` come from each case. `at: 9` returns as the `completed` time of the added
 * end.
 */
const record = { workspaceId: "w", directory: "/w", sessionId: "s", userId: "u", shutdown: false, at: 9 };
const running = { type: "tool", state: { status: "running" } };
const done = { type: "text", text: "x" };

/** Returns what a client reads of a session with this turn. */
async function read(lost: Pick<TaskRecoveryRecord, "engine" | "phase">, answer: unknown, query = "") {
  const turns = new LostTurns();
  turns.add({ ...record, ...lost });
  const mount = lost.engine === "v1" ? "/opencode" : "/opencode2/api";
  const request = new Request(`http://server${mount}/session/s/message${query}`);
  // The facts get the path without the query; the paging parameter is looked up in the request's
  // own URL.
  const facts = readEngineRequest("GET", `${mount}/session/s/message`);
  const send = async () => Response.json(answer);
  // The workspace's id must equal the record's "w", or the key doesn't match and the answer passes
  // through unchanged.
  return JSON.parse(
    await (await turns.answer(testWorkspace("/w"), lost.engine, facts, request, send)).text(),
  );
}

test("a turn that was cut ends with an error, and so do its tools", async () => {
  const interrupted = { name: "TaskInterruptedError", data: { message: expect.any(String) } };
  const ended = { type: "tool", state: { status: "error", error: expect.any(String) } };
  const user = { info: { id: "u", role: "user" }, parts: [] };
  const aborted = { name: "MessageAbortedError" };
  // An answer closed as aborted still counts as cut off, and its error is replaced.
  const first = [user, { info: { id: "a", role: "assistant", error: aborted }, parts: [done, running] }];
  expect((await read({ engine: "v1", phase: "interrupted" }, first)).at(-1)).toEqual({
    info: { id: "a", role: "assistant", time: { completed: 9 }, error: interrupted },
    parts: [done, ended],
  });
  // Here no error marks the cut, only the lack of a completion. `next` must survive the rewrite.
  const second = {
    data: [{ id: "a", type: "assistant", time: { created: 1 }, content: [running] }],
    next: "n",
  };
  expect(await read({ engine: "v2", phase: "interrupted" }, second)).toEqual({
    data: [
      {
        id: "a",
        type: "assistant",
        time: { created: 1, completed: 9 },
        error: interrupted,
        content: [ended],
      },
    ],
    next: "n",
  });
});

test("a prompt that the engine never got is told of behind what it has", async () => {
  const error = { name: "PromptLostError", data: { message: expect.any(String) } };
  const time = { created: 9, completed: 9 };
  const answered = { id: "a", type: "assistant", time: { completed: 1 }, content: [done] };
  expect(await read({ engine: "v2", phase: "undelivered" }, { data: [answered] })).toEqual({
    data: [answered, { id: "a_end", type: "assistant", content: [], time, error }],
  });
  // With no last message to name the end after, the id starts with "msg" instead.
  expect(await read({ engine: "v1", phase: "undelivered" }, [])).toEqual([
    { info: { id: "msg_end", sessionID: "s", role: "assistant", time, error }, parts: [] },
  ]);
  // Older pages and unknown answers stay unchanged.
  expect(await read({ engine: "v1", phase: "undelivered" }, [], "?before=c")).toEqual([]);
  // Only a list can get an end, so other JSON keeps its text.
  expect(await read({ engine: "v1", phase: "undelivered" }, "odd")).toBe("odd");
});
