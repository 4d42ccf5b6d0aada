/*
 * Runs the client against a replaced global `fetch`, so that no server is needed. Each test sets
 * what requests get as an answer, calls the client or its engine, and checks the result, the error
 * or the requests recorded. The stub is global, so it is removed after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createClient } from "./client.ts";
import { isOutage } from "./request.ts";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/**
 * Gives every request the same answer, whatever its path, and adds the request's options to
 * `asked`. A second call replaces the stub of the first.
 */
function engineThatAnswers(answer: unknown) {
  const asked: RequestInit[] = [];
  vi.stubGlobal("fetch", async (_: string, options: RequestInit) => {
    asked.push(options);
    return Response.json(answer);
  });
  return { asked, engine: createClient({ baseUrl: "http://127.0.0.1:1", token: "t" }).engine("ws") };
}

test("only conversations at work are busy, and an unreadable answer doesn't mean that there are none", async () => {
  const status = {
    a: { type: "busy" },
    b: { type: "idle" },
    c: { type: "retry", attempt: 2, message: "Busy", next: 5 },
  };
  expect([...(await engineThatAnswers(status).engine.busy())]).toEqual([
    ["a", undefined],
    ["c", { attempt: 2, reason: "Busy", next: 5 }],
  ]);
  // A list is valid JSON but no record of states. Read as one, it would look as if no conversation
  // were at work.
  await expect(engineThatAnswers([]).engine.busy()).rejects.toThrow();
});

test("nothing of a conversation goes into the browser's cache", async () => {
  const { asked, engine } = engineThatAnswers([]);
  await engine.history("a", 1);
  expect(asked.map(({ cache }) => cache)).toEqual(["no-store"]);
});

test("a conversation knows from whom it has its work", async () => {
  const { engine } = engineThatAnswers([{ id: "part", title: "", parentID: "main", time: { created: 1 } }]);
  expect((await engine.conversations(5)).items).toEqual([
    { id: "part", title: "", created: 1, updated: 1, parentId: "main" },
  ]);
});

test("a file that is too large is refused before it is sent", async () => {
  const { asked } = engineThatAnswers({ toolProviders: { files: { maxBytes: 5_000_000 } } });
  const client = createClient({ baseUrl: "http://127.0.0.1:1", token: "t" });
  // One byte above the limit of 5,000,000. The single GET expected below reads that limit; a POST
  // would mean that the file had been sent.
  const film = new File([new Uint8Array(5_000_001)], "film.mp4");
  await expect(client.upload("ws", film, "")).rejects.toThrow(
    '"film.mp4" is too large to be attached. A file may have 5 MB.',
  );
  expect(asked.map(({ method }) => method)).toEqual(["GET"]);
});

test("a command is sent however long the person thinks about the folder", async () => {
  vi.useFakeTimers();
  const asked: string[] = [];
  // Each answer takes 300 seconds of fake time, and an abort rejects the request, so a shorter
  // time limit on either request would fail the test.
  const answer = (url: string, { signal }: RequestInit) =>
    new Promise((resolve, reject) => {
      asked.push(url.replace(/.*opencode/, ""));
      signal?.addEventListener("abort", () => reject(signal.reason));
      setTimeout(() => resolve(Response.json([{ name: "ship" }])), 300_000);
    });
  vi.stubGlobal("fetch", answer);
  const { engine } = createClient({ baseUrl: "http://127.0.0.1:1", token: "t" });
  const sent = engine("ws").prompt("a", "msg_1", { text: "/ship May" });
  // Handles a rejection that comes while the timers run, before `sent` is awaited. The await below
  // would still throw it.
  sent.catch(() => {});
  await vi.runAllTimersAsync();
  await sent;
  expect(asked).toEqual(["/command", "/session/a/command"]);
});

test("what a proxy says in the server's place is no answer of the server", async () => {
  const failure = async (status: number, body: string) => {
    vi.stubGlobal("fetch", async () => new Response(body, { status }));
    const { engine } = createClient({ baseUrl: "http://127.0.0.1:1", token: "t" });
    return engine("ws")
      .prompt("a", "msg_1", { text: "Hello" })
      .catch((error) => error);
  };
  // The message may have arrived, so the page looks for it before it gives it back.
  for (const status of [502, 503, 504, 524, 530])
    expect(isOutage(await failure(status, "<html>Bad Gateway"))).toBe(true);
  // The status is 502 again, but a JSON body with a code counts as the server's own answer.
  expect(isOutage(await failure(502, '{"code":"unknown","message":"No"}'))).toBe(false);
  expect((await failure(413, "<html>Too Large")).message).toContain("too large for the proxy");
});
