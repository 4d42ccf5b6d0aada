// Tests a build that enforces policies. The product's own build is tested as a whole program.
import type { JsonRecord } from "@tidewell/base/values.ts";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { type DevCloud, startCloud } from "../../../../tests/support/cloud.ts";
import { until } from "../../../../tests/support/until.ts";
import { heardRequests } from "../../engine/calls/heard-requests.ts";
import { readEngineRequest } from "../../engine/calls/path.ts";
import { buildTidewellRuntimeConfigObject } from "../../engine/configuration/runtime-config-file.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { writeGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import type { OrvikSession } from "../providers/session.ts";
import { ManagedDesktopPolicy } from "./service.ts";

// Vitest moves this call above the imports, so the service already sees the changed constant when
// it loads. The other exports are kept, as the modules under test need them too.
vi.mock(import("@tidewell/types"), async (original) => ({
  ...(await original()),
  DESKTOP_POLICY_ENFORCEMENT_ENABLED: true,
}));

/**
 * The provider that the tests treat as assigned by the organisation. The local configuration has
 * to use the same id.
 */
const LLM = "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8";
const PATH = "/v1/me/desktop-config";
/**
 * Means that no verified policy is at hand, whereas "denied" below means that a verified policy
 * refuses the action.
 */
const unverified = { status: 403, code: "policy_unavailable" };
const denied = { status: 403, code: "organization_policy_denied" };
const changed = { status: 409, code: "policy_identity_changed" };

let cloud: DevCloud;
let config: ServerConfig;
let policy: ManagedDesktopPolicy;
let session: OrvikSession;

// Every test gets its own cloud, home and policy, so neither a sign-in nor a lock carries over.
// The session is only prepared here, and each test decides when to sign in.
beforeEach(async () => {
  cloud = await startCloud({ state: { policy: { allowControlSettings: false } } });
  // The parentheses are needed, as a statement that starts with a brace would be read as a block.
  ({ config } = testHome());
  policy = new ManagedDesktopPolicy(config);
  session = { baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" };
});

describe("the organisation's policy", () => {
  it("holds from the sign-in on, and locks the device after a sign-out", async () => {
    const onChange = vi.fn();
    policy.onChange = onChange;
    // Nobody has signed in on this new home yet, so no policy applies and even "settings" is
    // allowed.
    await policy.assert("settings");
    await policy.setSession(session);
    await expect(policy.assert("settings")).rejects.toMatchObject(denied);
    await policy.assert("extensions");
    // A copy with equal values is not a change, so onChange must still have been called only once.
    await policy.setSession({ ...session });
    expect(onChange).toHaveBeenCalledOnce();

    policy.clearSession();
    await expect(policy.assert("extensions")).rejects.toMatchObject(unverified);
    // A second service on the same configuration is locked as well. The lock therefore has to
    // outlast the object that set it, or a restart would lift it.
    const restarted = new ManagedDesktopPolicy(config);
    await expect(restarted.assert("extensions")).rejects.toThrow(/^Sign in to verify/);
  });

  it("allows nothing while it is not verified, and stays in force when the cloud can't be reached", async () => {
    cloud.control("fail", { path: PATH, status: 401 });
    await expect(policy.setSession(session)).rejects.toMatchObject(unverified);
    // A 401 is not among the statuses worth a second attempt, so exactly one call may reach the
    // cloud.
    expect(cloud.calls).toHaveLength(1);
    await expect(policy.assert("extensions")).rejects.toMatchObject(unverified);
    // The failure applied to one answer only. This read succeeds, which gives the service a
    // verified policy for the next step.
    await policy.current();
    cloud.control("fail", { path: PATH, status: 403 });
    await expect(policy.setSession({ ...session })).rejects.toMatchObject(unverified);
    // The refused read doesn't discard the policy verified before it. "extensions" passes because
    // that policy only forbids changes of settings.
    await policy.assert("extensions");
  });

  // Covers both kinds of temporary failure: an answer with a retryable status, and a connection
  // that breaks before any answer.
  it.each([{ status: 502 }, { reset: true }])("is asked for once more after %j", async (failure) => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    // Restores the console even if an expectation below fails.
    onTestFinished(() => warn.mockRestore());
    cloud.control("fail", { path: PATH, ...failure });
    await policy.setSession(session);
    // The first call fails and the second succeeds, so the sign-in as a whole succeeds with a
    // single warning.
    expect(cloud.calls).toHaveLength(2);
    expect(warn).toHaveBeenCalledOnce();
    // The warning goes to the log, where the session's token must not appear.
    expect(JSON.stringify(warn.mock.calls)).not.toContain(session.token);
  });

  it("of an earlier account decides nothing any more", async () => {
    cloud.control("hold", { path: PATH });
    // The catch is attached at once, so the later rejection is never unhandled. It also turns the
    // failure into a value to compare.
    const outcome = policy.setSession(session).catch((failure: unknown) => failure);
    // Waits until the first question has reached the cloud. Otherwise the second sign-in could
    // overtake it, and nothing would be held.
    await until(() => cloud.calls.length === 1);
    await policy.setSession({ ...session, baseUrl: `${cloud.origin}/api/orvik` });
    cloud.control("release");
    // The late answer belongs to the first session, so it ends in a conflict instead of replacing
    // the policy of the second.
    await expect(outcome).resolves.toMatchObject(changed);
    await expect(policy.assert("settings")).rejects.toMatchObject(denied);
  });
});

describe("a request", () => {
  beforeEach(() => policy.setSession(session));
  // Sends a POST through the policy and gives back the same request, so that a test can still read
  // its body. With "engine" set, the path is first parsed into the facts of an engine request.
  // Without it, the path is judged as one of the server's own routes.
  const write = (path: string, body?: unknown, engine = false) => {
    const request = new Request(`http://127.0.0.1${path}`, {
      method: "POST",
      body: JSON.stringify(body) ?? null,
    });
    return policy.assertRequest(request, engine ? readEngineRequest("POST", path) : path).then(() => request);
  };

  // "%63" is an encoded "c", so the second path must be judged like the first. The last path names
  // no workspace, yet its operations are still checked.
  it.each([
    ["/workspace/a/config", {}],
    ["/workspace/a/%63onfig", {}],
    ["/workspace/a/files/content", { path: ".opencode/plugin/x.js" }],
    ["/files/sessions/1/ops", { operations: [{ path: "opencode.json" }] }],
  ])("to %s is refused", async (path, body) => {
    await expect(write(path, body)).rejects.toMatchObject(denied);
  });

  it("keeps its body for the handler", async () => {
    const request = await write("/workspace/a/files/content", { path: "notes.md" });
    // Reading works only because the check consumed a clone. A body can be read just once.
    await expect(request.json()).resolves.toEqual({ path: "notes.md" });
    await expect(
      policy.assertRequest(new Request("http://a/"), "/workspace/a/config"),
    ).resolves.toBeUndefined();
  });

  it("to an engine is judged by what it does there", async () => {
    // A session without rules of its own needs only "sync", which no rule refuses.
    await expect(write("/opencode/session", {}, true)).resolves.toBeInstanceOf(Request);
    // The same configuration is reached in three ways: in each generation of the engine, and
    // through a path with a doubled slash.
    for (const path of ["/opencode/config", "/opencode2/api/config", "/opencode/global//config"]) {
      await expect(write(path, {}, true), path).rejects.toMatchObject(denied);
    }
    cloud.control("set", {
      policy: { execution: { blockedCommands: ["rm *"] }, allowCustomProviders: false },
    });
    // Builds one entry for the map of heard requests. "as const" keeps it a pair, which the Map
    // constructor needs.
    const asks = (id: string, whole: JsonRecord) =>
      [id, { kind: "permission", id, sessionId: "s", directory: "/", whole }] as const;
    const heard = [
      asks("per_A", { permission: "bash", patterns: ["A=1 rm x"], always: ["rm *"] }),
      asks("per_B", { permission: "edit", patterns: ["rm x"], always: ["*"] }),
    ];
    // The address is arbitrary, since the check searches the requests of all engines by their id.
    heardRequests(config).set("http://127.0.0.1:1", new Map(heard));
    await policy.current();
    // Each row reaches a limit by another way: a command, a template, a terminal, a provider,
    // rules of a session, tools of a message, and replies to permission requests. For an unknown
    // id, "always" is refused because nobody can tell which commands it would allow.
    for (const [path, body] of [
      ["/opencode/session/s/shell", { command: "rm x" }],
      ["/opencode/session/s/command", { command: "x" }],
      ["/opencode/pty", {}],
      ["/opencode/auth/own", { type: "api" }],
      ["/opencode/session", { permission: [{ permission: "bash", pattern: "*", action: "allow" }] }],
      ["/opencode/session/s/message", { tools: { bash: true } }],
      ["/opencode/permission/per_A/reply", { reply: "once" }],
      ["/opencode/session/s/permissions/per_A", { response: "always" }],
      ["/opencode/permission/unknown/reply", { reply: "always" }],
    ] as const) {
      await expect(write(path, body, true), path).rejects.toMatchObject(denied);
    }
    // The counterparts that must pass: a command that matches no pattern, a tool switched off, a
    // rejection, a permission that isn't for "bash", and the engine's own provider.
    await write("/opencode/session/s/shell", { command: "ls" }, true);
    await write("/opencode/session/s/message", { tools: { bash: false } }, true);
    await write("/opencode/permission/per_A/reply", { reply: "reject" }, true);
    await write("/opencode/permission/per_B/reply", { reply: "always" }, true);
    await write("/opencode/auth/opencode", {}, true);
    // Although this is a GET, it opens a terminal, so it isn't exempt as other reading requests
    // are.
    const terminal = new Request("http://127.0.0.1/");
    await expect(
      policy.assertRequest(terminal, readEngineRequest("GET", "/opencode/pty/1/connect")),
    ).rejects.toMatchObject(denied);
  });

  it("names a model of the organisation, as the engine has it from there", async () => {
    cloud.control("set", { policy: { allowCustomProviders: false } });
    await policy.current();
    const prompt = (providerID: string, modelID: string) =>
      write("/opencode/session/s/message", { model: { providerID, modelID } }, true);
    const notAssigned = { code: "organization_model_denied" };
    // Being assigned by the organisation isn't enough. The model must also stand in the engine's
    // configuration, which is still missing here.
    await expect(prompt(LLM, "claude-x")).rejects.toMatchObject(notAssigned);
    const models = { "claude-x": {}, other: {} };
    await writeGlobalRuntimeOpencodeConfig(config, () => ({
      provider: { [LLM]: { models }, own: { models } },
    }));
    await prompt(LLM, "claude-x");
    // Needs no entry in the configuration, as the engine's own provider is ruled by allowZenModel
    // alone.
    await prompt("opencode", "free");
    cloud.control("set", { inferenceProviders: null });
    await prompt(LLM, "claude-x");
    // All three are refused for their own reason. "other" is in the local file only, "constructor"
    // exists merely as an inherited member of plain objects, and "own" isn't a provider of the
    // organisation.
    for (const [provider, model] of [
      [LLM, "other"],
      [LLM, "constructor"],
      ["own", "claude-x"],
    ] as const) {
      await expect(prompt(provider, model)).rejects.toMatchObject(notAssigned);
    }
    // A command names provider and model in one text. It is split at the first slash and must be
    // refused like the pair in a message.
    const command = write("/opencode/session/s/command", { model: "own/claude-x" }, true);
    await expect(command).rejects.toMatchObject(notAssigned);
    // The provider now belongs to another organisation than the session's "org_dev". The next
    // prompt has to notice this without a call of policy.current() in between.
    cloud.control("set", { llmProviders: { [LLM]: { organizationId: "org_other" } } });
    await expect(prompt(LLM, "claude-x")).rejects.toMatchObject(notAssigned);
  });
});

it("reaches the engine's configuration as permissions and as the list of providers", async () => {
  // The empty list still limits the sites, which is why webfetch and websearch are expected as
  // denied below.
  const execution = { commands: "deny", blockedCommands: ["rm *"], browserOrigins: [] };
  cloud.control("set", { policy: { allowControlSettings: null, allowCustomProviders: false, execution } });
  await writeGlobalRuntimeOpencodeConfig(config, () => ({ provider: { [LLM]: {}, own: {} } }));
  await policy.setSession(session);
  const permission = { bash: { "*": "deny", "rm *": "deny" }, webfetch: "deny", websearch: "deny" };
  const built = await buildTidewellRuntimeConfigObject(config);
  // The permissions must stand at the top and again under the agent, so that the agent's own rules
  // can't leave them out.
  expect(built).toMatchObject({ permission, agent: { tidewell: { permission } } });
  // "own" is in the file but not assigned, so it is missing from the list, while the engine's own
  // provider is added.
  expect(built.enabled_providers).toEqual([LLM, "opencode"]);
  expect(built).not.toHaveProperty("managedPolicy");
});
