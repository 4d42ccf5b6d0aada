/*
 * Posts bodies to the JSON readers through a real listener on the loopback address. `answers`
 * wraps one reader in a server that lives until the test ends and returns its port. What the
 * reader returns or throws comes back to the client as status and JSON.
 */
import { connect } from "node:net";
import { formatError } from "@tidewell/base/errors.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { jsonResponse, readJsonBody, readOptionalJsonBody } from "./http.ts";
import { serve } from "./listener.ts";

async function answers(read: (request: Request) => Promise<unknown>): Promise<number> {
  const listener = await serve({
    hostname: "127.0.0.1",
    port: 0,
    fetch: (request) =>
      read(request).then(
        (body) => jsonResponse(body),
        (error) => jsonResponse(formatError(error), error.status),
      ),
  });
  onTestFinished(() => listener.stop());
  return listener.port;
}

// The clone is a plain web Request, so `readBody` takes its bounded stream path instead of
// `readWhole`.
test.each([
  ["as it comes", (request: Request) => readJsonBody(request, 10)],
  ["when it may be left out", (request: Request) => readOptionalJsonBody(request, 10)],
  ["as a stream", (request: Request) => readJsonBody(request.clone(), 10)],
])("a JSON body %s is refused past its limit, and the connection goes on", async (_name, read) => {
  const port = await answers(read);
  const post = async (body: string) => {
    const response = await fetch(`http://127.0.0.1:${port}`, { method: "POST", body });
    return [response.status, await response.json()];
  };
  const tooLarge = {
    code: "request_too_large",
    message: "Request body is too large",
    details: { maxBytes: 10 },
  };
  // This body is exactly 10 bytes long and passes; one more digit makes 11.
  expect(await post('{"a":1234}')).toEqual([200, { a: 1234 }]);
  expect(await post('{"a":12345}')).toEqual([413, tooLarge]);
  expect(await post(`"${"x".repeat(2_000_000)}"`)).toEqual([413, tooLarge]);
  expect(await post("{")).toEqual([400, { code: "invalid_json", message: "Invalid JSON body" }]);
});

// All three exceed 1 MiB, so the values are counted first. 600,000 objects pass the limit of
// 500,000, while brackets inside a string must not count.
test.each([
  ["many small values", `[${"{},".repeat(600_000)}1]`, 413],
  ["brackets without end", "[".repeat(2_000_000), 400],
  ["a long text", `"${"[{,".repeat(700_000)}"`, 200],
])("a large body of %s is only parsed where that takes no time", async (_name, body, status) => {
  const parse = vi.spyOn(JSON, "parse");
  onTestFinished(() => parse.mockRestore());
  const port = await answers(async (request) => typeof (await readJsonBody(request)));
  const response = await fetch(`http://127.0.0.1:${port}`, { method: "POST", body });
  const parsed = parse.mock.calls.filter(([text]) => text === body);
  expect([response.status, parsed.length]).toEqual([status, status === 200 ? 1 : 0]);
});

test("a body that breaks off is invalid JSON", async () => {
  const failed = vi.fn();
  const port = await answers((request) => readOptionalJsonBody(request).catch(failed));
  const client = connect(port, "127.0.0.1");
  // The two bytes sent would be valid JSON alone, so the error must come from the 98 that never
  // arrive.
  client.write("POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 100\r\n\r\n{}", () => client.destroy());
  await expect.poll(() => failed.mock.calls).toMatchObject([[{ status: 400, code: "invalid_json" }]]);
});
