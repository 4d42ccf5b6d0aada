/*
 * Runs local reads against a bare TCP server, to see what really goes over the wire. A test swaps
 * `answer` to script the service, calls `read`, and judges by the sockets and request texts
 * recorded. The waiting connections live in the module under test, so a test lets a turn pass
 * after a read before it counts on reuse.
 */
import { once } from "node:events";
import { createServer, type Server, type Socket } from "node:net";
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type ExchangeControl, type ExchangeHandler, isLocalRead, sendLocalRead } from "./local-reads.ts";

const ANSWER = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";

let server: Server;
let origin: string;
/** How many connections there were, and what came on them. */
let connections: Socket[];
let requests: string[];
let answer: (socket: Socket, request: string) => void;

beforeEach(async () => {
  connections = [];
  requests = [];
  answer = (socket) => socket.write(ANSWER);
  server = createServer((socket) => {
    connections.push(socket);
    socket.on("error", () => {});
    // Latin1 keeps one character per byte. A head is short and written in one piece, so each chunk
    // counts as one request.
    socket.setEncoding("latin1").on("data", (text: string) => {
      requests.push(text);
      answer(socket, text);
    });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const address = server.address();
  origin = `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}`;
});

afterEach(() => {
  for (const socket of connections) socket.destroy();
  server.close();
});

/**
 * An invalid path or header throws inside the executor, which makes it a rejection. An aborted
 * read never settles.
 */
function read(path = "/", headers: [string, string][] = [], onStart = (_control: ExchangeControl) => {}) {
  return new Promise<string>((resolve, reject) => {
    let body = "";
    const handler: ExchangeHandler = {
      onRequestStart: onStart,
      onResponseStart: () => {},
      onResponseData: (_control, chunk) => {
        body += chunk;
      },
      onResponseEnd: () => resolve(body),
      onResponseError: (_control, error) => reject(error),
    };
    sendLocalRead({ origin, path, headers: new Map(headers) }, handler);
  });
}

test("reads that follow one another share a connection", async () => {
  for (const path of ["/a?b=1", "/c"]) {
    expect(await read(path, [["x-a", "1"]])).toBe("ok");
    // A finished connection is put back only in a `setImmediate` callback. Without this wait, the
    // next read would open its own.
    await nextTurn();
  }
  expect(requests[0]).toBe(`GET /a?b=1 HTTP/1.1\r\nhost: ${origin.slice(7)}\r\nx-a: 1\r\n\r\n`);
  expect(connections).toHaveLength(1);
  await Promise.all([read(), read()]);
  expect(connections).toHaveLength(2);
});

test("what a service sends without being asked is no answer to the next read", async () => {
  await read();
  await nextTurn();
  // These bytes arrive before the next request is written, as that waits for a later turn. The
  // client drops the connection and asks on a second.
  connections[0]?.write(ANSWER.replace("ok", "no"));
  expect(await read()).toBe("ok");
  expect(connections).toHaveLength(2);
});

test("few connections stay open after a burst", async () => {
  const sockets = () => new Promise<number>((done) => server.getConnections((_error, count) => done(count)));
  await Promise.all(Array.from({ length: 200 }, () => read()));
  // Of the 200 connections the client keeps 64 at most, and the service learns of the closed ones
  // over several turns.
  while ((await sockets()) > 64) await nextTurn();
  expect(await read()).toBe("ok");
});

test("a read that meets the end of a waiting connection is sent once more", async () => {
  await read();
  await nextTurn();
  // Loses the request on the waiting connection and answers the repeat. That makes three requests,
  // the first read included, over two connections.
  answer = (socket) => {
    answer = (next) => next.write(ANSWER);
    socket.destroy();
  };
  expect(await read()).toBe("ok");
  expect([connections.length, requests.length]).toEqual([2, 3]);
});

test("a lost connection is no reason to ask again once there was an answer, or when it was new", async () => {
  answer = (socket) => socket.destroy();
  await expect(read()).rejects.toMatchObject({ code: "ECONNRESET" });
  answer = (socket) => socket.write(ANSWER);
  // Leaves a used connection waiting, so that newness can't explain the next failure. There, one
  // of two body bytes arrives, which rules out a repeat.
  await read();
  await nextTurn();
  answer = (socket) => socket.end(ANSWER.slice(0, -1));
  await expect(read()).rejects.toMatchObject({ code: "ECONNRESET" });
  expect(requests).toHaveLength(3);
});

test("nobody at the other end", async () => {
  await new Promise((closed) => server.close(closed));
  await expect(read()).rejects.toMatchObject({ code: "ECONNREFUSED" });
});

test("an abandoned read closes its connection", async () => {
  let abandon = () => {};
  const arrived = new Promise<void>((resolve) => {
    answer = () => resolve();
  });
  void read("/", [], (control) => {
    abandon = () => control.abort(new Error("enough"));
  });
  await arrived;
  const closed = once(connections[0] ?? server, "close");
  abandon();
  await closed;
});

test("nothing in a header or path can begin another line", async () => {
  // Written as latin1, U+010D and U+010A would keep only their low bytes, 0D and 0A, which are a
  // line break.
  for (const value of ["a\r\nb: c", "\u010d\u010ab: c"]) {
    await expect(read("/", [["x-a", value]])).rejects.toThrow(TypeError);
    await expect(read(`/${value}`)).rejects.toThrow(TypeError);
  }
  expect(requests).toEqual([]);
});

test("is for reads from this computer only", () => {
  expect([
    isLocalRead("GET", origin),
    isLocalRead("POST", origin),
    isLocalRead("GET", "http://10.0.0.1:80"),
  ]).toEqual([true, false, false]);
});
