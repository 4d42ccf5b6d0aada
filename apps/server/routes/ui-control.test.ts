import { expect, test } from "vitest";
import { serveRoutes } from "./routes.fixture.ts";
import { registerUiControlRoutes } from "./ui-control.ts";

test("a tool's request reaches the polling window, and the window's result the tool", async () => {
  const { call } = serveRoutes({}, registerUiControlRoutes);
  const headers = { Authorization: "Bearer client-token" };
  const poll = () => call("GET", "/ui-control/pending?wait=1", { headers });
  const reply = (id: string, result: unknown) =>
    call("POST", `/ui-control/requests/${id}/reply`, { headers, body: { result } });

  const window = poll().then(async ({ body }) => {
    expect(body).toMatchObject({ items: [{ kind: "execute", input: { command: "open" } }] });
    const [{ id }] = (body as { items: [{ id: string }] }).items;
    return [await reply(id, { ok: true, opened: 1 }), await reply(id, "again")].map((answer) => answer.body);
  });
  // Repeat the request until the window's poll has begun. Only then the window counts as connected.
  let answer = { status: 0, body: {} as unknown };
  do {
    const body = { kind: "execute", input: { command: "open" } };
    answer = await call("POST", "/ui-control/requests", { headers, body });
  } while (JSON.stringify(answer.body).includes("No Velmora window"));
  expect(answer).toEqual({ status: 200, body: { ok: true, opened: 1 } });
  expect(await window).toEqual([{ ok: true }, { ok: false }]);
});

test("callers without a client token and requests without a kind are refused", async () => {
  const { call } = serveRoutes({}, registerUiControlRoutes);
  expect((await call("GET", "/ui-control/pending", { headers: {} })).status).toBe(401);
  const headers = { Authorization: "Bearer client-token" };
  expect(await call("POST", "/ui-control/requests", { headers, body: { input: 1 } })).toMatchObject({
    status: 400,
    body: { code: "invalid_payload" },
  });
});
