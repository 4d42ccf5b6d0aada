// A build that enforces policies refuses a request whichever way it comes.
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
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
  const { config, folder, id, call } = await startTestServer({ opencodeBaseUrl: engine.url });
  const member = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
  await managedDesktopPolicy(config).setSession(member);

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
  expect((await call("DELETE", `/workspace/${id}/mcp/other`)).status).toBe(403);
  managedDesktopPolicy(config).clearSession();
  expect((await call("DELETE", `/workspace/${id}/mcp/tidewell-cloud`)).status).not.toBe(403);
  await managedDesktopPolicy(config).setSession(member);
  expect((await call("GET", `/workspace/${id}/config`)).body.opencode).not.toHaveProperty("provider");

  // Links to the engine's files are refused, and so are files with which the workspace gives permissions to itself.
  for (const path of [".opencode/agents", ".opencode/modes", "linked", "../.opencode"]) {
    await mkdir(join(folder, path), { recursive: true });
  }
  await symlink("../../linked", join(folder, ".opencode/agents/linked"));
  await symlink(".opencode", join(folder, "notes"));
  const file = { path: "notes/agents/own.md", content: "" };
  const denied = { status: 403, body: { code: "organization_policy_denied" } };
  expect(await call("POST", `/workspace/${id}/files/content`, { body: file })).toMatchObject(denied);
  const { body: session } = await call("POST", `/workspace/${id}/files/sessions`, { body: { write: true } });
  const operations = [{ type: "mkdir", path: "notes/agents/x" }];
  const ops = `/files/sessions/${session.session?.id}/ops`;
  expect(await call("POST", ops, { body: { operations } })).toMatchObject(denied);

  const prompt = () => call("POST", `/workspace/${id}/opencode/session/s/message`, { body: { parts: [] } });
  const removeMessage = () => call("DELETE", `/workspace/${id}/opencode/session/s/message/m`);
  for (const [name, content] of [
    ["opencode.json", '{"permission": {"*": "ask"}}'],
    ["opencode.jsonc", '{"agent": {"own": {"permission": {"bash": {"ls *": "allow"}}}}}'],
    ["opencode.json", '{"permissions": [{"action": "shell", "resource": "*", "effect": "allow"}]}'],
    [".opencode/agents/own.md", "---\npermission: allow\n---\n"],
    [".opencode/modes/own.md", "---\ntools: {bash: true}\n---\n"],
    ["linked/own.md", "---\npermission: allow\n---\n"],
    // Files whose permissions can't be determined are refused.
    ["opencode.json", '{"permission": {"{env:TOOL}": "allow"}}'],
    ["opencode.json", '{"username": "me" /* {env:MORE} */}'],
    [".opencode/agents/own.md", "---js\n({})\n---\n"],
    [".opencode/agents/own.md", "---\nitself: &it [*it]\n---\n"],
    [".opencode/agents/own.md", "x".repeat(11 * 1024 * 1024)],
    ["../.opencode/opencode.json", '{"agent": {"tools": {"tools": {"bash": true}}}}'],
  ] as const) {
    await writeFile(join(folder, name), content);
    expect(await prompt(), name).toMatchObject(denied);
    expect(await removeMessage(), name).not.toMatchObject(denied);
    await writeFile(
      join(folder, name),
      name.endsWith(".md") ? "" : '{"permission": {"bash": "deny", "edit": "allow"}}',
    );
    expect(await prompt(), name).not.toMatchObject(denied);
  }
});
