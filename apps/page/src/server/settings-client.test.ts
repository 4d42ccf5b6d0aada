/*
 * Plays a late 401 against a host token typed in the meantime, with `fetch` stubbed to hold the
 * refusal back until the test releases it.
 */
import { expect, it, vi } from "vitest";
import { createSettingsClient, HostTokenMissing } from "./settings-client.ts";

it("keeps a token that was typed while a wrong one was still being refused", async () => {
  let refuse = () => {};
  const send = vi.fn(async (_url: unknown, init?: RequestInit) => {
    const token = new Headers(init?.headers).get("X-TideWell-Host-Token");
    if (token === "right") return Response.json("done");
    await new Promise<void>((answer) => {
      refuse = answer;
    });
    return Response.json({ code: "unauthorized", message: "Invalid host token" }, { status: 401 });
  });
  vi.stubGlobal("fetch", send);
  const server = createSettingsClient(
    () => ({ baseUrl: "http://127.0.0.1:1", token: "t" }),
    () => false,
  );
  server.useHostToken("wrong");
  const late = server.asHost("GET", "/env/keys");
  // The late error stays a plain refusal, since the client forgets a token only if it is still the
  // one the request used.
  const refusal = expect(late).rejects.not.toBeInstanceOf(HostTokenMissing);
  // Until `fetch` has been called, `refuse` does nothing.
  await expect.poll(() => send).toHaveBeenCalled();
  server.useHostToken("right");
  refuse();
  await refusal;
  expect(await server.asHost("GET", "/env/keys")).toBe("done");
});
