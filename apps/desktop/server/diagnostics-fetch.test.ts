/*
 * Checks the limits around one diagnostics request: its deadline, its size and the server it may
 * reach. The first two tests replace `fetch` with a stream fed by hand, so that a body can stall
 * and its cancelling can be seen. The last one uses the real `fetch` and local servers, as
 * redirects are handled inside `fetch`.
 */
import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import { expect, it, onTestFinished, vi } from "vitest";
import {
  AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES,
  fetchAgentContextDiagnosticsResponse,
} from "./diagnostics-fetch.ts";

const URL_OF_SERVER = "http://127.0.0.1/workspace/w/diagnostics";
/**
 * Far enough away that the deadline doesn't decide the outcome.
 */
const inOneMinute = () => Date.now() + 60_000;

function answering(chunks: Uint8Array[], { headers = {}, ends = true } = {}) {
  const cancel = vi.fn();
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      const chunk = chunks.shift();
      // Without `ends`, an empty queue neither delivers nor closes, so the next read waits until
      // the stream is cancelled.
      if (chunk) controller.enqueue(chunk);
      else if (ends) controller.close();
    },
    cancel,
  });
  return { fetch: async () => new Response(body, { headers }), cancel };
}

async function listen(handler: RequestListener): Promise<string> {
  const server = createServer(handler).listen(0, "127.0.0.1");
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  // The event comes after `listen` has returned, so waiting for it here doesn't miss it. The port
  // is known only then.
  await once(server, "listening");
  const address = server.address();
  return `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}/`;
}

it("gives up at the deadline on a body that stalls, and cancels it", async () => {
  const { fetch, cancel } = answering([new Uint8Array(1)], { ends: false });
  const answer = fetchAgentContextDiagnosticsResponse(fetch, URL_OF_SERVER, {}, Date.now() + 40);
  await expect(answer).rejects.toMatchObject({ code: "agent_context_diagnostics_request_timed_out" });
  expect(cancel).toHaveBeenCalled();
});

it("refuses more bytes than the cap, declared or delivered", async () => {
  // Each half is below the cap, but two make the cap plus 2 bytes, so only a running total
  // notices.
  const half = new Uint8Array(AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES / 2 + 1);
  // The body sent with this header has just 2 bytes, so the declared length alone must lead to the
  // refusal.
  const length = String(AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES + 1);
  for (const { fetch, cancel } of [
    answering([half, half], { ends: false }),
    answering([new Uint8Array(2)], { headers: { "content-length": length }, ends: false }),
  ]) {
    await expect(
      fetchAgentContextDiagnosticsResponse(fetch, URL_OF_SERVER, {}, inOneMinute()),
    ).rejects.toMatchObject({ code: "agent_context_diagnostics_response_too_large" });
    // Polls, as the cancelling may reach the stream after the rejection.
    await expect.poll(() => cancel).toHaveBeenCalled();
  }
});

it("hands over the whole answer, and takes the tokens to no other server", async () => {
  const seenElsewhere = vi.fn();
  const elsewhere = await listen((request, response) => {
    seenElsewhere(request.headers);
    response.end();
  });
  const server = await listen((request, response) => {
    // A 307 keeps the method and body, and `fetch` would carry a custom header along to another
    // origin.
    if (request.url === "/moved") response.writeHead(307, { location: elsewhere }).end();
    else response.writeHead(409, { "x-kind": "report" }).end(request.headers["x-tidewell-host-token"]);
  });
  const init = { method: "POST", headers: { "X-TideWell-Host-Token": "host" }, body: "{}" };
  const answer = await fetchAgentContextDiagnosticsResponse(fetch, server, init, inOneMinute());
  // A 409 is handed over like any other answer, not thrown. The echoed token shows that the
  // headers reached the right server.
  expect([answer.status, answer.headers.get("x-kind"), await answer.text()]).toEqual([409, "report", "host"]);
  await expect(
    fetchAgentContextDiagnosticsResponse(fetch, `${server}moved`, init, inOneMinute()),
  ).rejects.toThrow();
  expect(seenElsewhere).not.toHaveBeenCalled();
});
