import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";

const echo = createServer(async (request, response) => {
  let body = "";
  for await (const piece of request) body += piece;
  const { method, headers } = request;
  response.end(JSON.stringify({ method, type: headers["content-type"], tag: headers["x-tag"], body }));
});
let url = "";

beforeAll(async () => {
  await new Promise<void>((resolve) => echo.listen(0, "127.0.0.1", resolve));
  url = `http://127.0.0.1:${(echo.address() as AddressInfo).port}/`;
});
afterAll(() => {
  echo.close();
  echo.closeAllConnections();
});
/** A new module for each test, as the way to other hosts is chosen once in each process. */
beforeEach(() => {
  vi.resetModules();
});

test("loopback requests take what the platform's fetch takes", async () => {
  const { loopbackFetch } = await import("./transports.ts");
  const send = async (...request: Parameters<typeof loopbackFetch>) =>
    (await loopbackFetch(...request)).json();

  const headers = { "x-tag": "t", "content-type": "application/json" };
  const expected = { method: "POST", type: "application/json", tag: "t", body: "{}" };
  expect(await send(url, { method: "POST", headers, body: "{}" })).toEqual(expected);
  expect(await send(new Request(url, { method: "POST", headers, body: "{}" }))).toEqual(expected);
  expect(await send(new Request(url), { headers: new Headers(headers) })).toMatchObject({
    method: "GET",
    tag: "t",
  });

  const form = new FormData();
  form.set("name", "value");
  const sent = await send(new URL(url), { method: "POST", body: form });
  expect(sent).toMatchObject({ type: expect.stringMatching(/^multipart\/form-data; boundary=/) });
  expect(sent).toMatchObject({ body: expect.stringContaining('name="name"\r\n\r\nvalue') });
});

test("a loopback request ends with its signal", async () => {
  const { loopbackFetch } = await import("./transports.ts");
  const signal = AbortSignal.abort();
  await expect(loopbackFetch(url, { signal })).rejects.toMatchObject({ name: "AbortError" });
});
