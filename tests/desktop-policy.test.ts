// Tests that the product does not enforce policies: nothing is fetched, and everything is allowed. Also tests what the
// desktop tells the server about the organisation's resources.
import { expect, it } from "vitest";
import { managedDesktopPolicy } from "../apps/server/organisation/policy/service.ts";
import { writeManagedDesktopPolicy } from "../apps/server/platform/store/engine-config.ts";
import { startCloud } from "./support/cloud.ts";
import { call as callUrl, startTestServer } from "./support/server.ts";

const evaluate = "/managed-policy/evaluate";

it("allows every action and asks the control plane nothing", async () => {
  const cloud = await startCloud({ state: { policy: { allowControlSettings: false } } });
  const { config, id, call } = await startTestServer();
  // The refusal stands in two places, at the control plane and in the stored policy. The allowed
  // answers below therefore show that neither is applied.
  await writeManagedDesktopPolicy(config, { allowControlSettings: false, execution: { commands: "deny" } });
  const policy = managedDesktopPolicy(config);
  // With a session there is an address and a token to ask with, so the empty list of calls at the
  // end says something.
  await policy.setSession({ baseUrl: cloud.origin, token: "dev-session", orgId: "org_dev" });
  const shell = { action: "shell", input: { command: "ls" } };
  expect(await call("POST", evaluate, { body: shell })).toMatchObject({
    status: 200,
    body: { allowed: true },
  });
  expect(await call("GET", "/managed-policy")).toMatchObject({ status: 200, body: { policy: null } });
  const settings = { opencode: { provider: { own: {} } } };
  expect(await call("PATCH", `/workspace/${id}/config`, { body: settings })).toMatchObject({ status: 200 });
  expect(cloud.calls).toEqual([]);
});

it("takes the evaluation credential for verdicts alone", async () => {
  const { config, id, call } = await startTestServer();
  const as = managedDesktopPolicy(config).evaluationToken;
  const sync = { action: "sync", input: {} };
  expect((await call("POST", evaluate, { as, body: sync })).status).toBe(200);
  // The right token with one letter more must fail too, which a comparison of beginnings alone
  // would let through.
  expect((await call("POST", evaluate, { as: `${as}x`, body: sync })).status).toBe(401);
  expect((await call("POST", evaluate, { as: "nobody", body: sync })).status).toBe(401);
  // Three ways to be malformed: no object at all, an unknown action, and a list where the input
  // must be an object.
  for (const body of [null, { action: "odd", input: {} }, { action: "sync", input: [] }]) {
    expect(await call("POST", evaluate, { as, body })).toMatchObject({ body: { code: "invalid_payload" } });
  }
  // The same token that has just got a verdict opens none of these routes. The path is passed
  // along so that a failure names the route.
  for (const path of ["/workspaces", "/managed-policy", `/workspace/${id}/config`, "/opencode/session"]) {
    expect((await call("GET", path, { as })).status, path).toBe(401);
  }
});

it("keeps what the organisation has changed since the installation, beside the import itself", async () => {
  const cloud = await startCloud();
  const { resources: snapshot } = (await callUrl(`${cloud.origin}/handover`, "GET")).body;
  const { id, call } = await startTestServer();
  const path = `/workspace/${id}/desktop-cloud-sync`;
  expect((await call("GET", path)).body).toEqual({ version: 1, updatedAt: 0, entries: {} });
  const [provider = ""] = Object.keys(snapshot.resources.llmProviders);
  // The import says "before" as its time of change, while the snapshot carries its own. That
  // difference is what makes the provider count as modified.
  const cloudImports = {
    providers: { [provider]: { name: "Anthropic", updatedAt: "before", modelIds: ["x"] } },
  };
  await call("PATCH", `/workspace/${id}/config`, { body: { tidewell: { cloudImports } } });

  // Two syncs run at the same time with the same snapshot. Each must report the change, and
  // neither may take it as settled because the other has seen it.
  const runs = await Promise.all([1, 2].map(() => call("POST", path, { body: { snapshot } })));
  const change = {
    id: provider,
    kind: "modified",
    resourceKind: "llmProvider",
    previousLastUpdatedAt: "before",
  };
  for (const { body } of runs) expect(body.changes).toMatchObject([change]);
  const entry = { organizationId: "org_dev", orgMemberId: "mem_dev", pendingChanges: [change] };
  // Entries are keyed by organisation and member, joined by "::". The list must match in length as
  // well, so two syncs leave one pending change, not two.
  expect((await call("GET", path)).body.entries).toMatchObject({ "org_dev::mem_dev": entry });
  const { tidewell } = (await call("GET", `/workspace/${id}/config`)).body;
  // A sync only notes the change. The import keeps its old time, "before", and its models.
  expect(tidewell.cloudImports).toEqual(cloudImports);
  expect(await call("POST", path, { body: null })).toMatchObject({
    status: 400,
    body: { code: "invalid_payload" },
  });
});
