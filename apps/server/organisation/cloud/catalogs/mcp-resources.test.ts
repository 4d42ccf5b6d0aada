/*
 * Checks the reading of MCP resources over real HTTP against the development cloud, which records
 * its calls and can be told to fail at one method. The first group covers the handshake, parallel
 * reads, and which failures give null and which are thrown. The second passes the handshake on to
 * that cloud but answers the read itself with a hand-made event stream, to control where the
 * pieces break. Both build on `readAnswer`, whose `$id` the cloud replaces with the request's id.
 */
import type { JsonRecord } from "@tidewell/base/values.ts";
import { describe, expect, it } from "vitest";
import { type DevCloud, startCloud } from "../../../../../tests/support/cloud.ts";
import { cloudEntry } from "../cloud.fixture.ts";
import { openMcpResourceReader, readMcpResourceText } from "./mcp-resources.ts";

const URI = "skill://index.json";
const clientName = "test";
const read = (config: JsonRecord, fetcher = fetch) =>
  readMcpResourceText({ config, fetcher, uri: URI, clientName });

describe("reading a resource", () => {
  it("opens one session and reads it over that, with the entry's own headers", async () => {
    const cloud = await startCloud();
    const config = cloudEntry(cloud.origin);
    // The entry brings its own protocol version and a header that is no text. The version agreed
    // in the handshake must win over the first, and the second must be dropped.
    const headers = { ...config.headers, "Mcp-Protocol-Version": "1999-01-01", "x-number": 7 };
    expect(JSON.parse((await read({ ...config, headers })) ?? "").skills).toHaveLength(2);
    expect(cloud.calls.map(({ rpc, headers }) => [rpc, headers["mcp-session-id"]])).toEqual([
      ["initialize", undefined],
      ["notifications/initialized", "dev-session"],
      ["resources/read", "dev-session"],
    ]);
    const { authorization, "mcp-protocol-version": version, ...others } = cloud.calls[2]?.headers ?? {};
    expect([authorization, version]).toEqual(["Bearer tw_mcp_at_member", "2025-06-18"]);
    expect(others).not.toHaveProperty("x-number");
  });

  it("answers several reads at once, each with its own", async () => {
    const cloud = await startCloud({ state: { stream: "noisy" } });
    const config = cloudEntry(cloud.origin);
    const reader = await openMcpResourceReader({ config, fetcher: fetch, clientName });
    const uris = ["skill://customer-briefing/SKILL.md", "skill://release-notes/SKILL.md", "skill://none"];
    const texts = await Promise.all(uris.map((uri) => reader?.read(uri)));
    expect(texts).toEqual([expect.stringContaining("customer"), expect.stringContaining("changed"), null]);
    // Id 1 went to `initialize`, so reads count from 2. Each takes its id before it waits, so
    // parallel reads can't share one.
    expect(cloud.calls.slice(2).map(({ body }) => body.id)).toEqual([2, 3, 4]);
  });

  it.each([
    { enabled: false },
    { url: "HTTPS://cloud.example/mcp/agent" },
    { url: "file:///etc/passwd" },
    { url: undefined },
  ])("asks nobody with %o", async (change) => {
    // The reader lets errors of its fetcher through, so a null here proves that the entry was
    // turned down before a request was made.
    const fetcher = () => Promise.reject(new Error("Nobody should be asked"));
    await expect(read({ ...cloudEntry("https://cloud.example"), ...change }, fetcher)).resolves.toBeNull();
  });

  // By default the answer carries the id of the request. The text "1" must not count as the number
  // 1 that was sent.
  const initialized = (protocolVersion: string, id: unknown = "$id") => ({
    status: 200,
    body: { jsonrpc: "2.0", id, result: { protocolVersion } },
  });
  it.each([
    ["a refused credential", "initialize", { status: 401 }],
    ["another protocol", "initialize", initialized("2024-11-05")],
    ["an answer to another request", "initialize", initialized("2025-06-18", "1")],
    ["a notice that gets an answer", "notifications/initialized", { status: 202, body: { ok: true } }],
    ["a notice that is not accepted", "notifications/initialized", { status: 200 }],
    ["another resource", "resources/read", readAnswer("skill://other")],
    ["a failed read", "resources/read", { status: 503 }],
  ])("gives nothing for %s", async (_case, rpc, answer) => {
    const cloud = await startCloud();
    cloud.control("fail", { path: "/mcp/agent", rpc, ...answer });
    await expect(read(cloudEntry(cloud.origin))).resolves.toBeNull();
    expect(cloud.calls.at(-1)?.rpc).toBe(rpc);
  });

  it("passes a broken connection on", async () => {
    const cloud = await startCloud();
    cloud.control("fail", { path: "/mcp/agent", rpc: "resources/read", reset: true });
    await expect(read(cloudEntry(cloud.origin))).rejects.toThrow();
  });
});

describe("a streamed answer", () => {
  /** Answers like the cloud. Only a read gets a stream of these pieces, which then stays open. */
  const streaming = (cloud: DevCloud, pieces: (string | null)[]) => {
    let cancelled = false;
    const fetcher = async (input: string | URL | Request, init?: RequestInit) => {
      if (!String(init?.body).includes("resources/read")) return fetch(input, init);
      const body = new ReadableStream({
        start(controller) {
          for (const piece of pieces) {
            // Without a null the stream stays open, so a reader that waited for its end would run
            // into the time limit instead of returning the text.
            if (piece === null) controller.close();
            else controller.enqueue(new TextEncoder().encode(piece));
          }
        },
        cancel: () => {
          cancelled = true;
        },
      });
      return new Response(body, { headers: { "content-type": "Text/Event-Stream" } });
    };
    return { text: read(cloudEntry(cloud.origin), fetcher), wasCancelled: () => cancelled };
  };
  // The stream bypasses the cloud, so nothing fills in `$id`. The first read after `initialize`
  // has id 2.
  const answer = JSON.stringify({ ...readAnswer(URI).body, id: 2 });
  // Cuts after the first comma, which gives `{"jsonrpc":"2.0",` and the rest. The line feed that
  // joins two data lines then falls between members, where JSON allows it.
  const half = answer.indexOf(",") + 1;

  // In the second case the pieces end in CR, LF CR and LF, which add up to two CRLF line ends, so
  // a line end must be recognised across pieces. In the last, a notice and an answer with id 9
  // must be passed over.
  it.each([
    ["carriage returns", [`data:${answer}\r\r`]],
    ["a line end in two pieces", [`data: ${answer}\r`, "\n\r", "\n"]],
    ["two lines of data", [`: hello\ndata: ${answer.slice(0, half)}\ndata:${answer.slice(half)}\n\n`]],
    [
      "other messages first",
      [`data: {"method":"x"}\n\ndata: {"jsonrpc":"2.0","id":9,"result":{}}\n\ndata: ${answer}\n\n`],
    ],
  ])("is understood with %s, and not waited for", async (_case, pieces) => {
    const { text, wasCancelled } = streaming(await startCloud(), pieces);
    await expect(text).resolves.toBe("found");
    expect(wasCancelled()).toBe(true);
  });

  it("counts only when it is complete", async () => {
    // One line end finishes the data line, but the blank line that completes an event is still
    // absent when the stream closes.
    await expect(streaming(await startCloud(), [`data: ${answer}\n`, null]).text).resolves.toBeNull();
  });
});

/**
 * The first item has the right address but no `text`, so the reader must go on to the second to
 * return "found".
 */
function readAnswer(uri: string) {
  const result = {
    contents: [
      { uri, blob: "" },
      { uri, text: "found" },
    ],
  };
  return { status: 200, body: { jsonrpc: "2.0", id: "$id" as unknown, result } };
}
