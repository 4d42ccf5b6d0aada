// A build that enforces policies refuses on every road of a request.
import { expect, it, onTestFinished, vi } from "vitest";
import { FakeEngine } from "../apps/server/engine/proxy/proxy.fixture.ts";
import { managedDesktopPolicy } from "../apps/server/organisation/policy/service.ts";
import { startCloud } from "./support/cloud.ts";
import { startTestServer } from "./support/server.ts";

vi.mock(import("@tidewell/types"), async (original) => ({
  ...(await original()),
  DESKTOP_POLICY_ENFORCEMENT_ENABLED: true,
}));

it("lets nothing through that the organisation forbids", async () => {
  const policy = {
    allowCustomProviders: false,
    allowManageExtensions: false,
    execution: { commands: "deny" },
  };
  const cloud = await startCloud({ state: { policy } });
  const engine = await FakeEngine.start();
  onTestFinished(engine.close);
  const { config, id, call } = await startTestServer({ opencodeBaseUrl: engine.url });
  const session = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
  await managedDesktopPolicy(config).setSession(session);

  const terminal = { command: "ls" };
  const provider = { opencode: { provider: { own: {} } } };
  engine.requests.length = 0;
  for (const [method, path, body] of [
    ["POST", `/workspace/${id}/opencode/session/s/shell`, terminal],
    ["POST", `/workspace/${id}/opencode2/api/session/s/shell`, terminal],
    ["POST", "/opencode/session/s/shell", terminal],
    ["POST", `/workspace/${id}/skills`, {}],
    ["PATCH", `/workspace/${id}/config`, provider],
    ["POST", "/managed-policy/evaluate", { action: "shell", input: terminal }],
  ] as const) {
    const refused = { status: 403, body: { code: "organization_policy_denied" } };
    expect(await call(method, path, { body }), path).toMatchObject(refused);
  }
  expect(engine.seen("/session/s/shell")).toEqual([]);
  expect((await call("GET", `/workspace/${id}/config`)).body.opencode).not.toHaveProperty("provider");
});
