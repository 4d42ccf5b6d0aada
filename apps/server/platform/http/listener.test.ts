/*
 * Runs the listener over real loopback connections and checks what clients receive, what handlers
 * see and what is logged. `listen` starts a server and records it in `listeners`, which is emptied
 * after each test. Tests use fetch where its view of an answer is enough, and `exchange` or a bare
 * socket where the raw bytes, the target or the reuse of a connection matter. The spy in `errors`
 * is renewed for each test, so its call count covers that test alone.
 */
import { once } from "node:events";
import { connect } from "node:net";
import { Readable } from "node:stream";
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from "vitest";
import { until } from "../../../../tests/support/until.ts";
import { DirectResponse } from "./direct-response.ts";
import { type FetchHandler, type ListenerHandle, serve } from "./listener.ts";

const listeners: ListenerHandle[] = [];
let errors: MockInstance;

// Keeps expected failures out of the test output, and lets a test tell a logged failure from a
// silent one.
beforeEach(() => {
  errors = vi.spyOn(console, "error").mockImplementation(() => {});
});

afterEach(async () => {
  errors.mockRestore();
  // `splice(0)` empties the list as it hands over the handles, so the next test does not stop them
  // again. A test may have stopped its listener already, so `stop` has to bear a further call.
  await Promise.all(listeners.splice(0).map((listener) => listener.stop()));
});

/**
 * Port 0 lets the system choose a free port, so the address is built from the port that the
 * listener reports.
 */
async function listen(fetch: FetchHandler, port = 0): Promise<{ url: string; listener: ListenerHandle }> {
  const listener = await serve({ hostname: "127.0.0.1", port, fetch, idleTimeout: 120 });
  listeners.push(listener);
  return { url: `http://127.0.0.1:${listener.port}`, listener };
}

/** Returns everything that the server sends on one connection until it closes. */
async function exchange(port: number, text: string): Promise<string> {
  // The loop below ends only when the connection does, so the last request in `text` should ask
  // for `Connection: close`. Setting the encoding keeps a character whole when its bytes arrive in
  // two pieces.
  const socket = connect(port, "127.0.0.1").setEncoding("utf8");
  socket.write(text);
  let received = "";
  for await (const piece of socket) received += piece;
  return received;
}

test("handlers see the request as it was sent, under the listener's own address", async () => {
  const { url, listener } = await listen(async (request) => {
    const { method, headers } = request;
    return Response.json({ method, url: request.url, tag: headers.get("x-tag"), text: await request.text() });
  });
  const answer = await fetch(`${url}/a%20b?c=1`, { method: "PUT", body: "käse", headers: { "x-tag": "t" } });
  expect(await answer.json()).toEqual({ method: "PUT", url: `${url}/a%20b?c=1`, tag: "t", text: "käse" });
  // Written by hand to send a foreign Host header. The URL that the handler sees must not follow
  // it.
  const raw = await exchange(
    listener.port,
    "GET / HTTP/1.1\r\nHost: elsewhere.example\r\nConnection: close\r\n\r\n",
  );
  expect(raw).toContain(`"url":"${url}/"`);
});

test("a request body can be read once: as text, as a stream, or through a clone", async () => {
  const { url } = await listen(async (request) => {
    if (request.url.endsWith("/text")) {
      const text = await request.text();
      // The first read took the message whole, so this one falls back to a genuine Request whose
      // body is already used up, and that rejects with a TypeError.
      const again = await request.text().catch((error) => error.name);
      return new Response(`${text} ${again} ${request.bodyUsed}`);
    }
    if (request.url.endsWith("/clone")) {
      // The clone has to be made before either body is read. From then on both read from web
      // streams, and each gets the full text.
      const copy = await request.clone().text();
      return new Response(`${copy} ${await request.text()}`);
    }
    return new Response(request.body);
  });
  const post = async (path: string, body: string) =>
    (await fetch(url + path, { method: "POST", body })).text();
  expect(await post("/text", "abc")).toBe("abc TypeError true");
  expect(await post("/clone", "abc")).toBe("abc abc");
  const large = "0123456789".repeat(200_000);
  // Compared to a boolean, so that a failure does not print two texts of 2,000,000 characters.
  expect((await post("/echo", large)) === large).toBe(true);
});

test("an answer given before the body was read leaves the connection usable", async () => {
  const { listener } = await listen(async (request) => {
    if (request.method === "GET") return new Response("next");
    // Takes just the first piece of 500,000 bytes. The next request stands right behind the body
    // on the same connection, so it can be answered only if the rest is read and dropped.
    await request.body?.getReader().read();
    return new Response("enough", { status: 413 });
  });
  const body = "x".repeat(500_000);
  const raw = await exchange(
    listener.port,
    `POST / HTTP/1.1\r\nHost: a\r\nContent-Length: ${body.length}\r\n\r\n${body}GET / HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n`,
  );
  expect(raw).toMatch(/^HTTP\/1.1 413 .*enough.*HTTP\/1.1 200 .*next/s);
});

// Cookies cannot be joined into one comma-separated line as other repeated headers can, so they
// must go out as two lines.
test("every value of a repeated response header is kept", async () => {
  const headers = new Headers([
    ["Set-Cookie", "a=1"],
    ["Set-Cookie", "b=2"],
  ]);
  const { url } = await listen(() => new Response(null, { status: 204, headers }));
  const answer = await fetch(url);
  expect(answer.status).toBe(204);
  expect(answer.headers.getSetCookie()).toEqual(["a=1", "b=2"]);
});

test.each(["TRACE http://a.example/x", "TRACE /", "CONNECT a.example:443", "GET http://a.example/x"])(
  "%s gets the last-resort answer and never reaches the handler",
  async (target) => {
    const handler = vi.fn(() => new Response("reached"));
    const { listener } = await listen(handler);
    const raw = await exchange(listener.port, `${target} HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n`);
    expect(raw).toMatch(/^HTTP\/1.1 500 Internal Server Error\r\n/);
    expect(raw).toContain('{"error":"internal_error"}');
    expect(handler).not.toHaveBeenCalled();
    expect(errors).toHaveBeenCalledTimes(1);
  },
);

test("a handler that fails is answered 500; one whose upstream was cut off is dropped silently", async () => {
  const { url } = await listen((request) => {
    if (request.url.endsWith("/broken")) throw new Error("broken");
    if (request.url.endsWith("/ok")) return new Response("ok");
    // This has the shape of the error that Node's fetch throws when the other side closes the
    // connection in the middle of a body.
    throw new TypeError("terminated", {
      cause: Object.assign(new Error("other side closed"), { code: "UND_ERR_SOCKET" }),
    });
  });
  await expect(fetch(`${url}/cut`)).rejects.toThrow();
  // Must be checked before `/broken` is asked for, as that request does log an error.
  expect(errors).not.toHaveBeenCalled();
  const broken = await fetch(`${url}/broken`);
  expect([broken.status, await broken.json()]).toEqual([500, { error: "internal_error" }]);
  expect(errors).toHaveBeenCalledTimes(1);
  expect(await (await fetch(`${url}/ok`)).text()).toBe("ok");
});

test("a client that goes away aborts the request and cancels the body it was getting", async () => {
  const aborted = defer();
  const cancelled = defer();
  const { url } = await listen(async (request) => {
    if (request.url.endsWith("/wait")) {
      await once(request.signal, "abort");
      aborted.resolve(request.signal.reason);
      throw request.signal.reason;
    }
    return new Response(
      new ReadableStream({
        start: (stream) => stream.enqueue(new TextEncoder().encode("first")),
        cancel: cancelled.resolve,
      }),
    );
  });

  const leaving = new AbortController();
  const waiting = fetch(`${url}/wait`, { signal: leaving.signal });
  const streaming = await fetch(`${url}/stream`, { signal: leaving.signal });
  // Waits until the first chunk has arrived, so the client leaves while the body is being sent and
  // not before.
  await streaming.body?.getReader().read();
  leaving.abort();
  await expect(waiting).rejects.toThrow();
  expect(await aborted.promise).toMatchObject({ name: "AbortError", message: "The operation was aborted" });
  expect(await cancelled.promise).toBe("Response client disconnected");
  expect(errors).not.toHaveBeenCalled();
});

// Both requests are sent at once, and the first answer never ends, so the second never gets its
// turn to be written. Its body must be destroyed all the same, or it would stay open for good.
test("a client that goes away ends the answers as well that wait behind another on its connection", async () => {
  const bodies: Readable[] = [];
  const { listener } = await listen(() => {
    const body = new Readable({ read: () => void body.push("x".repeat(1000)) });
    bodies.push(body);
    return new DirectResponse(body);
  });
  const client = connect(listener.port, "127.0.0.1");
  client.write("POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 0\r\n\r\n".repeat(2));
  await until(() => bodies.length === 2 && client.bytesRead > 0);
  client.destroy();
  await until(() => bodies.every((body) => body.destroyed));
});

test("the end of a kept-alive connection does not abort a request that was answered", async () => {
  let signal: AbortSignal | undefined;
  const { listener } = await listen((request) => {
    // Asking for the signal is what starts the watch on the socket. Without it there would be
    // nothing to take off once the answer is written.
    signal = request.signal;
    return new Response("done");
  });
  await exchange(listener.port, "GET / HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n");
  expect(signal?.aborted).toBe(false);
});

test("the head of a quiet stream arrives before its first chunk", async () => {
  // The stream never gives a chunk, so fetch resolves only if the head is sent without waiting for
  // one.
  const { url } = await listen(() => new Response(new ReadableStream(), { headers: { "x-open": "yes" } }));
  const answer = await fetch(url);
  expect(answer.headers.get("x-open")).toBe("yes");
  await answer.body?.cancel();
});

test("a body that fails halfway ends its connection behind what was written, and other requests go on", async () => {
  const failing = () => {
    // The first pull gives a chunk and the second fails. By then status 200 is already sent, so
    // breaking the connection is the one way left to tell the client that the body is incomplete.
    let pulls = 0;
    return new ReadableStream({
      pull(stream) {
        if (pulls++ === 0) stream.enqueue(new TextEncoder().encode("first"));
        else stream.error(new Error("disk gone"));
      },
    });
  };
  const { url } = await listen((request) => {
    if (request.url.endsWith("/health")) return new Response("ok");
    return new Response(failing());
  });
  const reader = (await fetch(url)).body?.getReader();
  expect(Buffer.from((await reader?.read())?.value ?? "").toString()).toBe("first");
  await expect(reader?.read()).rejects.toThrow();
  expect(errors).toHaveBeenCalledTimes(1);
  expect((await fetch(`${url}/health`)).status).toBe(200);
});

test("direct responses are written as they are and read like any other", async () => {
  // Holds one piece and never ends. It is made outside the handler so that the test can watch it
  // close.
  const leftBehind = new Readable({ read() {} });
  leftBehind.push("first");
  const { url } = await listen((request) => {
    if (request.url.endsWith("/text")) return new DirectResponse("grüße", { status: 201 });
    if (request.url.endsWith("/open")) return new DirectResponse(leftBehind);
    return new DirectResponse(Readable.from([Buffer.from("a"), Buffer.from("b")]));
  });
  const text = await fetch(`${url}/text`);
  // The length counts bytes: five letters, of which `ü` and `ß` take two each in UTF-8, make 7.
  expect([text.status, text.headers.get("content-length"), await text.text()]).toEqual([201, "7", "grüße"]);
  expect(await (await fetch(url)).text()).toBe("ab");

  const open = await fetch(`${url}/open`);
  // Listens before the cancel, as a close that came earlier would be missed and the wait would not
  // end.
  const closed = once(leftBehind, "close");
  await open.body?.cancel();
  await closed;

  const unsent = new DirectResponse(Readable.from([Buffer.from("{}")]), { status: 404 });
  // Never goes through a listener. `clone` makes the genuine Response, which then owns the stream,
  // so both bodies can be read but `payload` is no longer given out.
  expect([unsent.ok, await unsent.clone().text(), await unsent.json()]).toEqual([false, "{}", {}]);
  expect(unsent.payload).toBeUndefined();
});

test("a busy port is replaced by a free one; a stopped listener leaves its port free", async () => {
  const first = await listen(() => new Response(new ReadableStream()));
  const second = await listen(() => new Response("second"), first.listener.port);
  expect(second.listener.port).not.toBe(first.listener.port);
  expect(await (await fetch(second.url)).text()).toBe("second");

  // Leaves an answer open that never ends. Stopping must not wait for it, and two calls at the
  // same time must both finish.
  await fetch(first.url);
  await Promise.all([first.listener.stop(), first.listener.stop()]);
  const third = await listen(() => new Response("third"), first.listener.port);
  expect(third.listener.port).toBe(first.listener.port);
});

test("an address that cannot be bound fails the start", async () => {
  // The address is from a range reserved for documentation, so no interface should have it. Only a
  // busy port is replaced; this error has to reach the caller.
  const start = serve({ hostname: "203.0.113.1", port: 0, fetch: () => new Response() });
  await expect(start).rejects.toMatchObject({ code: "EADDRNOTAVAIL" });
});

/**
 * The promise runs its callback at once, so `resolve` is already the real function when it is
 * returned.
 */
function defer() {
  let resolve = (_value: unknown) => {};
  const promise = new Promise((done) => {
    resolve = done;
  });
  return { promise, resolve };
}

test("answers to other computers are compressed, and a proxy is told not to hold events back", async () => {
  // Gives 5011 bytes, well above the 1400 from which a whole payload is compressed.
  const text = JSON.stringify({ text: "word ".repeat(1000) });
  const { url } = await listen((request) => {
    const { pathname } = new URL(request.url);
    const body = pathname === "/stream" ? Readable.from([text]) : text;
    const type = pathname === "/events" ? "text/event-stream" : "application/json";
    return new DirectResponse(body, { headers: { "content-type": type } });
  });
  const ask = async (path: string, headers = {}) => {
    const answer = await fetch(url + path, { headers: { "accept-encoding": "gzip", ...headers } });
    const { headers: told } = answer;
    return [await answer.text(), told.get("content-encoding"), told.get("x-accel-buffering")];
  };
  // The tests connect from this computer, so this header, as a proxy would add it, is what makes
  // the client count as another one.
  const elsewhere = { "x-forwarded-for": "192.0.2.7" };
  expect(await ask("/whole", elsewhere)).toEqual([text, "gzip", null]);
  expect(await ask("/stream", elsewhere)).toEqual([text, "gzip", null]);
  expect(await ask("/whole")).toEqual([text, null, null]);
  // Events stay uncompressed even for another computer, since `COMPRESSIBLE` leaves their type
  // out. The `no` asks a proxy in between not to buffer them.
  expect(await ask("/events", elsewhere)).toEqual([text, null, "no"]);
});
