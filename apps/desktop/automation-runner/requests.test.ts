/*
 * Runs the request code against real HTTP servers on the loopback interface, and address
 * normalisation against a table of strings. Tests get their servers from `listen`, which returns a
 * base URL once the port is open and closes the server when the test finishes. The handlers decide
 * the answers, and what they record shows where a request went.
 */
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, it, onTestFinished } from "vitest";
import { normalizeRunnerBaseUrl } from "./endpoint.ts";
import { RefusedRequest, requestJson, runnerFetch } from "./requests.ts";

async function listen(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

it("takes a credential and a body nowhere but to the address itself", async () => {
  const strangers: string[] = [];
  // A second port makes this server another origin, though the host is the same. A redirect to it
  // is therefore not followed, and the 307 itself surfaces as the error's status.
  const elsewhere = await listen((request, response) => {
    strangers.push(request.url ?? "");
    response.end("{}");
  });
  const seen: (string | undefined)[] = [];
  const home = await listen((request, response) => {
    seen.push(`${request.method} ${request.url} ${request.headers.authorization}`);
    const targets: Record<string, string> = { "/away": `${elsewhere}/x`, "/moved": "/here" };
    const location = targets[request.url ?? ""];
    if (location) response.writeHead(307, { location });
    // The `end` event comes only after the body has been consumed, so without `resume` a POST
    // would get no answer.
    request.resume().on("end", () => response.end(location ? "" : '{"ok":true}'));
  });
  const { signal } = new AbortController();
  const ask = (path: string, body?: object) =>
    requestJson(runnerFetch, `${home}/`, "secret", path, { method: body && "POST", body, signal });
  await expect(ask("/away")).rejects.toMatchObject({ status: 307 });
  await expect(ask("/away", { a: 1 })).rejects.toMatchObject({ status: 307 });
  expect(strangers).toEqual([]);
  expect(await ask("/moved", { a: 1 })).toEqual({ ok: true });
  expect(seen.slice(-2)).toEqual(["POST /moved Bearer secret", "POST /here Bearer secret"]);
});

it.each([
  ["application/json", { status: 403 }],
  // A web page means that something in between has answered, so the credential may still be good.
  ["text/html", { message: expect.stringContaining("web page") }],
])("takes a refusal as %s for what it is", async (type, failure) => {
  // Both cases send the same status and body, so the content type alone decides between a
  // `RefusedRequest` and a plain error.
  const home = await listen((_, response) => response.writeHead(403, { "content-type": type }).end("{}"));
  const { signal } = new AbortController();
  const error = await requestJson(runnerFetch, home, "secret", "/", { signal }).catch((reason) => reason);
  expect(error).toMatchObject(failure);
  expect(error instanceof RefusedRequest).toBe(type === "application/json");
});

// In these rows the default port, trailing slashes, query and fragment are dropped, and plain HTTP
// passes only for localhost names and `[::1]`, not for 127.0.0.2.
it.each([
  ["https://Cloud.test:443/api//?q#f", "https://cloud.test/api"],
  ["https://cloud.test/", "https://cloud.test"],
  ["http://a.localhost:81/x", "http://a.localhost:81/x"],
  ["http://[::1]:81", "http://[::1]:81"],
  ["http://127.0.0.2", null],
  ["http://cloud.test", null],
  ["https://me:pw@cloud.test", null],
  ["ftp://localhost", null],
  ["cloud.test", null],
  [undefined, null],
])("reads the address %s as %s", (given, expected) => {
  expect(normalizeRunnerBaseUrl(given)).toBe(expected);
});
