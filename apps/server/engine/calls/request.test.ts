/*
 * Lets `requestEngine` talk to a bare TCP server, so that a test controls the very bytes of an
 * answer and the moment a connection closes. The server notes connections and what came on them,
 * then calls `answer`, which tests replace between requests. The two lists are the evidence: their
 * lengths tell whether a connection was shared, replaced or opened anew, and whether a request was
 * sent twice.
 */
import { once } from "node:events";
import { createServer, type Server, type Socket } from "node:net";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { readEngineRequest } from "./path.ts";
import { type EngineRequest, requestEngine } from "./request.ts";

const OK = "HTTP/1.1 200 OK\r\n";
/**
 * "OK" in the status line is in capitals, so replacing "ok" changes only the body, and another two
 * letters keep the length right.
 */
const ANSWER = `${OK}Content-Length: 2\r\n\r\nok`;

let engine: Server;
let origin: string;
/** Every connection that there was, and what came on them. */
let connections: Socket[];
let requests: string[];
let answer: (socket: Socket) => unknown;

beforeEach(async () => {
  connections = [];
  requests = [];
  answer = (socket) => socket.write(ANSWER);
  engine = createServer((socket) => {
    connections.push(socket);
    // Without a listener, a connection reset by the client would end the test run with an uncaught
    // error.
    socket.on("error", () => {});
    // No delay, so that single characters leave at once instead of being gathered.
    socket.setNoDelay().setEncoding("latin1");
    socket.on("data", (text: string) => {
      // The counts below rely on a small request arriving as one piece, its body included.
      requests.push(text);
      answer(socket);
    });
  });
  await once(engine.listen(0, "127.0.0.1"), "listening");
  const address = engine.address();
  origin = `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}`;
});

afterEach(() => {
  // Closing the server only stops new connections; open ones would stay.
  for (const socket of connections) socket.destroy();
  engine.close();
});

async function ask(request: Partial<EngineRequest> = {}): Promise<string> {
  const response = await requestEngine({
    url: `${origin}/`,
    facts: readEngineRequest("GET", "/"),
    headers: new Map(),
    ...request,
  });
  return response.text();
}

/** As long as an idle connection needs to be one. */
async function rest(): Promise<void> {
  for (let turn = 0; turn < 3; turn += 1) await nextTurn();
}

test("requests that follow one another share a connection", async () => {
  for (const path of ["/a?b=1", "/c"]) {
    expect(await ask({ url: origin + path, headers: new Map([["x-a", "1"]]) })).toBe("ok");
    await rest();
  }
  expect(requests[0]).toMatch(/^GET \/a\?b=1 HTTP\/1\.1\r\n(?:.+\r\n)*x-a: 1\r\n/);
  expect(connections).toHaveLength(1);
  // One of the two takes the waiting connection, the other has to open a second.
  await Promise.all([ask(), ask()]);
  expect(connections).toHaveLength(2);
});

test("what an engine sends without being asked is no answer to the next request", async () => {
  await ask();
  await rest();
  connections[0]?.write(ANSWER.replace("ok", "no"));
  expect(await ask()).toBe("ok");
  // The stray answer costs the first connection its reuse.
  expect(connections).toHaveLength(2);
});

test("connections that many requests at once have needed are closed afterwards", async () => {
  answer = (socket) => socket.write(ANSWER.replace("\r\n", "\r\nKeep-Alive: timeout=3\r\n"));
  await Promise.all(Array.from({ length: 100 }, () => ask()));
  // A connection that has closed already emits no further "close", so `closed` is looked at first.
  await Promise.all(connections.map((socket) => socket.closed || once(socket, "close")));
  expect(await ask()).toBe("ok");
});

test.each([
  ["end", (socket: Socket) => socket.end()],
  ["are reset", (socket: Socket) => socket.resetAndDestroy()],
])("a read is sent once more when the waiting connections %s while it is on its way", async (_how, close) => {
  await Promise.all([ask(), ask()]);
  await rest();
  // A copy, as `connections` grows: the new connection must not count as a waiting one, or it
  // would be closed too.
  const waiting = [...connections];
  answer = (socket) => (waiting.includes(socket) ? close(socket) : socket.write(ANSWER));
  expect(await ask()).toBe("ok");
  // Two connections and two requests from the start, then one request lost on a waiting connection
  // and its repeat on a third.
  expect([connections.length, requests.length]).toEqual([3, 4]);
});

test("after a lost connection, nothing is sent again if it is a write, was being answered, or had a new connection", async () => {
  const asked = async (request: Partial<EngineRequest> = {}) => {
    await expect(ask(request)).rejects.toThrow();
    return requests.length;
  };
  answer = (socket) => socket.destroy();
  // Nothing was ever read from this connection, so it can't have been idle.
  expect(await asked()).toBe(1);

  answer = (socket) => socket.write(ANSWER);
  await ask();
  await rest();
  answer = (socket) => socket.destroy();
  // One request from before, one that leaves a waiting connection, and the write, which is sent
  // once.
  expect(await asked({ facts: readEngineRequest("POST", "/"), body: Buffer.from("{}") })).toBe(3);

  answer = (socket) => socket.write(ANSWER);
  await ask();
  await rest();
  // The headers promise two bytes and only "o" comes. Once headers have arrived, the read is no
  // longer repeatable.
  answer = (socket) => socket.end(ANSWER.slice(0, -1));
  expect(await asked()).toBe(5);
});

test("a request fails when no engine listens", async () => {
  await new Promise((closed) => engine.close(closed));
  await expect(ask()).rejects.toMatchObject({ code: "ECONNREFUSED" });
});

test.each([
  ["with its signal", (signal: AbortSignal) => ({ signal }), "enough"],
  ["when its time is up", () => ({ timeoutMs: 20 }), "Timed out after 20 ms"],
])("a request ends %s, and its connection with it", async (_when, limit, message) => {
  // Only these two are faked; the sockets and `setImmediate` go on in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const leaving = new AbortController();
  const arrived = new Promise((resolve) => {
    // The engine never replies here, it only reports that the request has come.
    answer = resolve;
  });
  // The expectation is attached before the request ends, so the rejection is never unhandled.
  const asking = expect(ask(limit(leaving.signal))).rejects.toThrow(message);
  await arrived;
  const closed = once(connections[0] ?? engine, "close");
  // Both limits are triggered in both cases, but the request was given only one of them, and the
  // message tells which.
  leaving.abort(new Error("enough"));
  vi.advanceTimersByTime(20);
  await asking;
  await closed;
});

test("nothing in a header or path can begin another line", async () => {
  // The low bytes of U+010D and U+010A are CR and LF, so writing these characters as single bytes
  // would break the line.
  for (const value of ["a\r\nb: c", "\u010d\u010ab: c"]) {
    await expect(ask({ headers: new Map([["x-a", value]]) })).rejects.toThrow();
    await expect(ask({ url: `${origin}/${value}` })).rejects.toThrow();
  }
  expect(requests).toEqual([]);
});

test.each([
  ["a length", ANSWER],
  ["chunks", `${OK}Transfer-Encoding: chunked\r\n\r\n1\r\no\r\n1\r\nk\r\n0\r\n\r\n`],
  ["the end of the connection", `${OK}Connection: close\r\n\r\nok`],
  ["interim answers before", `HTTP/1.1 103 x\r\nLink: a\r\n\r\n${ANSWER}`],
])("an answer with %s is read in one piece and in many", async (_name, text) => {
  // Without a length or chunks, only the end of the connection tells that the body is complete.
  const isLast = text.includes("close");
  answer = (socket) => (isLast ? socket.end(text) : socket.write(text));
  expect(await ask()).toBe("ok");
  // Now pieces break off inside header lines and chunk sizes, and the body usually comes after the
  // headers have been handled, thus through the stream.
  answer = async (socket) => {
    for (const character of text) {
      socket.write(character);
      await nextTurn();
    }
    if (isLast) socket.end();
  };
  expect(await ask()).toBe("ok");
});
