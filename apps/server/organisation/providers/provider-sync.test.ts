/*
 * Checks what the provider sync leaves in the store and in the engine when sessions change, when a
 * side fails, when the server restarts and when somebody signs out elsewhere. Each test gets a new
 * world, in which organisation "a" offers a provider with its own key and "b" offers a gateway
 * provider. `setSession` begins a run without waiting for its end, so a test awaits `run()` before
 * it reads the results. Repeated reloads and unfinished sign-outs go on in the background, and
 * tests wait for them with `until`.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { until } from "../../../../tests/support/until.ts";
import {
  readRuntimeOpencodeConfig,
  runtimeDbPath,
  writeGlobalRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { byHand } from "../../platform/store/store.fixture.ts";
import {
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../platform/store/workspace-config.ts";
import { type Row, sessionOf, World } from "./provider-sync.fixture.ts";
import { finishSignOuts, KnownSignOuts, readSignOuts } from "./sign-outs.ts";

/**
 * The variable's name carries the last five characters of the id in capitals: "4t6v8" gives
 * "LPR_4T6V8_". The test of providers without a record depends on this match.
 */
const OPENAI: Row = {
  id: "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8",
  env: ["LPR_4T6V8_OPENAI_API_KEY"],
  apiKey: "sk-a",
};
const GATEWAY: Row = { id: "ipr_b", env: ["IPR_B_API_KEY"], apiKey: "tw_gw_b" };

let world: World;

// The retry delay is set before the world starts its server. Vitest calls the returned function
// after each test.
beforeEach(() => {
  vi.stubEnv("TIDEWELL_ENGINE_RELOAD_RETRY_MS", "5");
  world = new World();
  world.organisations.set("a", { llm: [OPENAI], gateway: null });
  world.organisations.set("b", { llm: [], gateway: [GATEWAY] });
  return () => vi.unstubAllEnvs();
});

/**
 * Gives the result of `run()`, which joins a run that the new session has already begun.
 */
async function signIn(org: string) {
  await world.server.sync.setSession(sessionOf(org));
  return world.server.sync.run();
}

/** Stops the control plane's answers until the returned function is called. */
function holdControlPlane() {
  // `asked` resolves once any GET has been noted, including one from before the hold. A test that
  // needs a new request must empty `calls` first.
  let release = () => {};
  world.gate = new Promise<void>((resolve) => {
    release = resolve;
  });
  return { release, asked: () => until(() => world.calls.some((call) => call.startsWith("GET "))) };
}

/**
 * Expects empty stores, so it suits only tests in which the user has stored nothing.
 */
async function expectNothingLeft() {
  const { providers, variables } = world.server;
  expect([await providers(), await variables(), [...world.engine.credentials]]).toEqual([{}, {}, []]);
}

/**
 * Compares the whole path, so requests for a single provider don't count as listings.
 */
const listings = () => world.calls.filter((call) => call === "GET /v1/llm-providers");
const reloads = () => world.calls.filter((call) => call === "reload");

it("takes the last of several sessions, and asks once for those who hand over the same", async () => {
  const { sync, providers } = world.server;
  const { release, asked } = holdControlPlane();
  await sync.setSession(sessionOf("a"));
  await asked();
  const joined = sync.run();
  await sync.setSession(sessionOf("a"));
  // Not awaited one by one, so the three switches overlap while the control plane is held. The
  // status shows no session at once, and a run asked for in between ends without one.
  const switches = ["b", "a", "b"].map((org) => sync.setSession(sessionOf(org)));
  expect(sync.status()).toMatchObject({ hasSession: false, lastRun: null });
  await expect(sync.run()).resolves.toEqual({ status: "no_session" });
  release();
  await Promise.all(switches);
  // This run belonged to the first session, so it must not report the result of the session that
  // replaced it.
  await expect(joined).resolves.toEqual({ status: "no_session" });
  const results = await Promise.all([sync.run(), sync.run()]);
  expect(results).toEqual([{ status: "applied" }, { status: "applied" }]);
  expect(Object.keys(await providers())).toEqual([GATEWAY.id]);
  // One listing is for the first session and one for the last. Neither the repeated hand-over of
  // "a" nor the sessions in between have asked.
  expect(listings()).toHaveLength(2);

  // The first session returns before the other one has begun, so nothing was removed.
  world.calls.length = 0;
  void sync.setSession(sessionOf("a"));
  const [back] = [sync.setSession(sessionOf("b")), sync.setSession(sessionOf("b"))];
  await back;
  expect(sync.status().hasSession).toBe(true);
  await expect(sync.run()).resolves.toEqual({ status: "noop" });
  // No PUT, DELETE or reload was made, so the engine never noticed the short change of session.
  expect(world.calls.every((call) => call.startsWith("GET "))).toBe(true);
});

it("does nothing while suspended, and goes on where it was for the same session", async () => {
  await signIn("a");
  const { sync, variables } = world.server;
  const { asked } = holdControlPlane();
  // Without this, `asked` would be satisfied by the requests of the first sign-in, and the
  // suspension could come before the new run has asked anything.
  world.calls.length = 0;
  const cancelled = sync.run();
  await asked();
  await sync.suspend();
  await expect(cancelled).resolves.toEqual({ status: "no_session" });
  expect(world.calls).toContain("cancelled: The session was suspended");
  await expect(sync.run()).resolves.toEqual({ status: "no_session" });
  // Fakes only these two timers, so disk work goes on as usual. A whole minute passes where the
  // retry delay is 5 ms, and still no reload may happen.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  sync.markReloadPending();
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  expect(sync.status()).toMatchObject({ hasSession: false, providers: [], reloadPending: true });
  expect(reloads()).toEqual([]);

  world.gate = Promise.resolve();
  // Nothing has changed for the same session, hence "noop", but the reload owed since the
  // suspension is now made.
  await expect(signIn("a")).resolves.toEqual({ status: "noop" });
  expect(reloads()).toHaveLength(1);
  expect(await variables()).toEqual({ LPR_4T6V8_OPENAI_API_KEY: "sk-a" });

  // A suspension keeps what the organisation brought. A different organisation must have it
  // removed, even though its own list can't be fetched.
  await sync.suspend();
  world.faults.add("controlPlane");
  await expect(signIn("b")).resolves.toEqual({ status: "failed", message: "orvik_request_failed_503" });
  await expectNothingLeft();
});

it("reloads once the engine is idle, and after a failure until it succeeds", async () => {
  // A busy engine isn't a failure: the run counts as applied, and the reload is kept for later
  // without a call to the engine.
  world.engine.isBusy = true;
  await expect(signIn("a")).resolves.toEqual({ status: "applied" });
  const { sync } = world.server;
  expect(sync.status()).toMatchObject({ reloadPending: true, lastRun: { detail: { reloadDeferred: true } } });
  expect(reloads()).toEqual([]);
  world.engine.isBusy = false;
  await until(() => !sync.status().reloadPending);
  expect(reloads()).toHaveLength(1);

  world.faults.add("reload");
  world.organisations.set("a", { llm: [{ ...OPENAI, apiKey: "sk-rotated" }], gateway: null });
  await expect(sync.run()).resolves.toEqual({ status: "failed", message: "the engine is away" });
  // The reload failed after the provider was written, so the provider is listed while the reload
  // is still pending.
  expect(sync.status()).toMatchObject({ reloadPending: true, providers: [{ cloudProviderId: OPENAI.id }] });
  // The successful reload must not hide another failure.
  world.faults.add("controlPlane");
  await sync.run();
  const before = reloads().length;
  // Waits for two further reloads, which shows that the retries go on and don't stop after one.
  await until(() => reloads().length > before + 1);
  world.faults.delete("reload");
  await until(() => !sync.status().reloadPending);
  expect(sync.status().lastRun).toMatchObject({ status: "failed", message: "orvik_request_failed_503" });

  world.faults.clear();
  // An engine that skips the reload hasn't read the settings, so this counts as a failure and the
  // reload stays pending.
  world.engine.outcome = { action: "skipped", reason: "unchanged" };
  sync.markReloadPending();
  const message = "cloud_provider_engine_reload_skipped: unchanged";
  await expect(sync.run()).resolves.toEqual({ status: "failed", message });
  world.engine.outcome = undefined;
  await until(() => !sync.status().reloadPending);
  // The last failure was the reload's own, so a later success replaces it. The outage of the
  // control plane above had to stay.
  expect(sync.status().lastRun).toMatchObject({
    status: "applied",
    message: "deferred engine reload landed",
  });
  await expect(sync.run()).resolves.toEqual({ status: "noop" });

  world.calls.length = 0;
  // Mark a change during the reload: the engine may have read everything before it.
  world.engine.onReload = () => {
    // The call is noted before `onReload` runs, so the count is 1 during the first reload. The
    // mark is set once, and exactly one more reload must follow.
    if (reloads().length === 1) sync.markReloadPending();
  };
  sync.markReloadPending();
  await until(() => !sync.status().reloadPending);
  expect(reloads()).toHaveLength(2);
});

it("stays signed out when that comes while another organisation is taken away", async () => {
  await signIn("a");
  const { sync, providers } = world.server;
  let signedOut: Promise<void> | undefined;
  world.engine.onReload = () => {
    // `??=` signs out at the first reload and not again at later ones. The switch to "b" is still
    // under way then, and must not bring its session back.
    signedOut ??= sync.clearSession();
  };
  await sync.setSession(sessionOf("b"));
  await signedOut;
  expect(sync.status().hasSession).toBe(false);
  await expect(sync.run()).resolves.toEqual({ status: "no_session" });
  expect(await providers()).toEqual({});
});

it.each(["by itself", "after a restart", "at the next sign-in"])(
  "finishes a sign-out that has failed %s",
  async (when) => {
    // The variables can't be written, so the sign-out stays unfinished and its variable is still
    // stored. `clearSession` doesn't reject for this.
    await signIn("a");
    world.faults.add("variables");
    await world.server.sync.clearSession();
    expect(await world.server.variables()).not.toEqual({});
    if (when === "after a restart") world.restart();
    world.faults.clear();
    if (when === "at the next sign-in") {
      // The control plane is away, so the removal can't depend on the list of the next
      // organisation.
      world.faults.add("controlPlane");
      await signIn("b");
    }
    await until(async () => !(await readSignOuts(world.server.config)).isUnfinished);
    await expectNothingLeft();
  },
);

it("stays signed in when the sign-out can't be recorded", async () => {
  await signIn("a");
  const { config, sync, variables } = world.server;
  const rename = (from: string, to: string) =>
    byHand(runtimeDbPath(config), (db) => db.exec(`ALTER TABLE ${from} RENAME TO ${to}`));
  // Takes away the table in which the sign-out is recorded. The record comes before any removal,
  // so when it fails, the session and the variable must both be untouched.
  rename("tidewell_workspace_configs", "away");
  await expect(sync.clearSession()).rejects.toThrow("no such table");
  expect([sync.status().hasSession, await variables()]).toEqual([true, { [OPENAI.env[0] ?? ""]: "sk-a" }]);
  rename("away", "tidewell_workspace_configs");
  await sync.clearSession();
  expect(sync.status().hasSession).toBe(false);
  await expectNothingLeft();
});

it("writes nothing once somebody has signed out elsewhere, and then ends the session, not a later one", async () => {
  await signIn("a");
  const { config, sync } = world.server;
  // Adds a sign-out to the same store through a copy of the config, as another server would.
  const elsewhere = () => new KnownSignOuts({ ...config }).add();
  const { release, asked } = holdControlPlane();
  world.organisations.set("a", { llm: [{ ...OPENAI, apiKey: "sk-late" }], gateway: null });
  const late = sync.run();
  await asked();
  await elsewhere();
  release();
  // The answer with "sk-late" came after the sign-out, so it must not be written. The older key
  // stays until `followSignOut` ends the session and takes everything away.
  await expect(late).resolves.toEqual({ status: "no_session" });
  expect(await world.server.variables()).toEqual({ [OPENAI.env[0] ?? ""]: "sk-a" });
  expect(await sync.followSignOut()).toBe(true);
  expect(sync.status().hasSession).toBe(false);
  await expectNothingLeft();

  await elsewhere();
  await signIn("a");
  // This session began after the recorded sign-out, so it isn't ended by it.
  expect(await sync.followSignOut()).toBe(false);
  expect(await world.server.variables()).toEqual({ [OPENAI.env[0] ?? ""]: "sk-late" });
});

it("leaves what is there when another server has finished its sign-out, and may be signed in again", async () => {
  await signIn("a");
  const { config, sync, providers, variables } = world.server;
  const before = [await providers(), await variables()];
  // Here the other server has also finished the removal. What is stored now may come from a later
  // sign-in there, so this server ends its own session and removes nothing.
  await finishSignOuts(config, await new KnownSignOuts({ ...config }).add());
  expect(await sync.followSignOut()).toBe(true);
  expect([await providers(), await variables()]).toEqual(before);
  expect(sync.status().hasSession).toBe(false);
});

it("repeats a delivery, and a removal, until the engine can be reached", async () => {
  world.faults.add("credentials").add("reload");
  await signIn("a");
  const { sync } = world.server;
  // Counts refused calls too, as the engine notes a call before it answers.
  const attempts = (call: string) => world.calls.filter((made) => made === `${call} ${OPENAI.id}`).length;
  await until(() => attempts("PUT") > 2);
  expect([...world.engine.credentials]).toEqual([]);
  world.faults.clear();
  await until(() => !sync.status().reloadPending);
  expect([...world.engine.credentials]).toEqual([[OPENAI.id, "sk-a"]]);

  world.faults.add("credentials");
  const before = reloads().length;
  await sync.clearSession();
  await until(() => attempts("DELETE") > 3);
  // More than three attempts to remove the credential go with exactly two reloads, so the engine
  // isn't reloaded for each attempt.
  expect(reloads().length - before).toBe(2);
  // The next run of the server goes on trying, though the sign-out itself is finished.
  world.restart();
  // The recorded calls outlive the restart, so the new server's attempts are counted from here.
  const asked = attempts("DELETE");
  await until(() => attempts("DELETE") > asked + 2);
  world.faults.clear();
  await until(() => world.engine.credentials.size === 0);
});

it("does not wait for the control plane to take away what another session has brought", async () => {
  // Clears the other faults first, so that the removal can write to the store while the control
  // plane is away.
  const signInWithout = async (org: string) => {
    world.faults.clear();
    world.faults.add("controlPlane");
    await signIn(org);
  };
  await signIn("b");
  // The new server has no session in memory, so it must learn from the stored files what "b" has
  // brought.
  world.restart();
  await signInWithout("a");
  await expectNothingLeft();

  world.faults.clear();
  world.faults.add("variables");
  // The provider is written before its variable, so this failure leaves a provider without its
  // key. The next sign-in must clear away such a half-finished run as well.
  await expect(world.server.sync.run()).resolves.toEqual({ status: "failed", message: "the disk is full" });
  expect(await world.server.providers()).toHaveProperty(OPENAI.id);
  await signInWithout("b");
  await expectNothingLeft();
});

it("leaves the providers of another server's session when the cloud refuses this server's", async () => {
  await signIn("b");
  const before = await world.server.providers();
  world.restart();
  // The control plane answers 401 to this token. A refusal says nothing about what the
  // organisation offers, so it must not be taken for an empty list.
  await world.server.sync.setSession(sessionOf("b", "revoked"));
  await expect(world.server.sync.run()).resolves.toMatchObject({ status: "failed" });
  expect(await world.server.providers()).toEqual(before);
});

it("leaves alone what the user has stored, before and after", async () => {
  const { env, sync, variables, ledger } = world.server;
  const [key = ""] = OPENAI.env;
  world.organisations.set("a", { llm: [{ ...OPENAI, apiKey: null }], gateway: null });
  await signIn("a");
  expect(sync.status().skippedProviders).toMatchObject([{ reason: "missing_credentials" }]);
  await env.upsertMany([{ key, value: "sk-user" }]);
  await sync.run();
  expect(sync.status().providers).toMatchObject([{ providerId: OPENAI.id, sourceProviderId: "openai" }]);
  // The provider belongs to the organisation but its variable to the user. No hash is recorded for
  // the variable, so the sign-out leaves it.
  expect(await ledger()).toMatchObject({ providerIds: [OPENAI.id], envHashes: {} });
  await sync.clearSession();
  expect(await variables()).toEqual({ [key]: "sk-user" });

  world.organisations.set("a", { llm: [OPENAI], gateway: null });
  await signIn("a");
  // The organisation's key takes the place of the user's, which must be kept aside, as it comes
  // back once the organisation has none.
  expect(await variables()).toEqual({ [key]: "sk-a" });
  world.organisations.set("a", { llm: [{ ...OPENAI, apiKey: null }], gateway: null });
  await sync.run();
  // The user's own key was ignored as long as the organisation had one.
  expect([sync.status().providers, await variables()]).toEqual([[], { [key]: "sk-user" }]);

  world.organisations.set("a", { llm: [OPENAI], gateway: null });
  await sync.run();
  // The user writes over the organisation's key. The stored value is then no longer the one that
  // was brought, so the sign-out must not remove it.
  await env.upsertMany([{ key, value: "sk-user-again" }]);
  await sync.clearSession();
  expect(await variables()).toEqual({ [key]: "sk-user-again" });

  await signIn("a");
  // Bound before the spy is set, so it still calls the real method. The user's new value is
  // written just after the sign-out has read the old one, so a decision based on that reading
  // alone would delete the user's key.
  const list = env.list.bind(env);
  vi.spyOn(env, "list").mockImplementationOnce(async () => {
    const stored = await list();
    void env.upsertMany([{ key, value: "sk-user-at-last" }]);
    return stored;
  });
  await sync.clearSession();
  expect(await variables()).toEqual({ [key]: "sk-user-at-last" });
});

it("still knows the old key for its own when the server ends before the new one is stored", async () => {
  await signIn("a");
  world.organisations.set("a", { llm: [{ ...OPENAI, apiKey: "sk-rotated" }], gateway: null });
  world.faults.add("variables");
  // The run ends between the old key and the new one: "sk-a" is still stored while "sk-rotated"
  // was due. After the restart, the sign-out must recognise "sk-a" as the organisation's, or it
  // would stay as if it were the user's.
  await expect(world.server.sync.run()).resolves.toEqual({ status: "failed", message: "the disk is full" });
  world.restart();
  world.faults.clear();
  await world.server.sync.clearSession();
  await expectNothingLeft();
});

it("takes the gateway's providers away for an empty list, not for a missing one", async () => {
  await signIn("b");
  const { sync, providers } = world.server;
  // The listing now gives 404. The same answer is accepted from "a", which has no gateway
  // providers, but here it would remove a provider that is in use.
  world.organisations.set("b", { llm: [], gateway: null });
  const message = "orvik_inference_provider_list_unavailable";
  await expect(sync.run()).resolves.toEqual({ status: "failed", message });
  expect(await providers()).toHaveProperty(GATEWAY.id);
  world.organisations.set("b", { llm: [], gateway: [] });
  await expect(sync.run()).resolves.toEqual({ status: "applied" });
  expect(await providers()).toEqual({});
});

it("writes nothing when one part can't be written", async () => {
  const { env, sync, providers, variables, ledger } = world.server;
  const stored = { IPR_B_API_KEY: "tw_inf_somebody" };
  // The gateway's variable name is already taken by a foreign value. The conflict must be found
  // before the first write, so the provider and the ledger stay empty too.
  await env.upsertMany([{ key: "IPR_B_API_KEY", value: stored.IPR_B_API_KEY }]);
  await signIn("b");
  expect(sync.status().lastRun?.message).toMatch(/^gateway_credential_ownership_conflict: /);
  expect([await providers(), await variables(), (await ledger()).providerIds]).toEqual([{}, stored, []]);
});

it("brings the others when the variable of one can't be stored, and names that one", async () => {
  const { sync, providers, variables } = world.server;
  // Gives `lpr_0` and `lpr_1`, whose variable names the store refuses. Each is reported under the
  // key "env", and neither may hold up the valid provider.
  const odd = ["OPENCODE_KEY", "MY KEY"].map((name, index) => ({
    ...OPENAI,
    id: `lpr_${index}`,
    env: [name],
  }));
  world.organisations.set("a", { llm: [OPENAI, ...odd], gateway: null });
  await signIn("a");
  expect(Object.keys(await providers())).toEqual([OPENAI.id]);
  expect(Object.keys(await variables())).toEqual(OPENAI.env);
  expect(sync.status().refusedSettings).toMatchObject(
    odd.map(({ id }) => ({ cloudProviderId: id, key: "env" })),
  );
});

it.each(["a sign-out", "an organisation without providers"])(
  "removes at %s what a release without a record has left, and nothing that only looks alike",
  async (end) => {
    const entry = { id: "openai", npm: "@ai-sdk/openai", env: OPENAI.env };
    // All share one entry, so the id decides. The first ends with "4t6v9" while its variable says
    // "4T6V8", the second has the right ending but another prefix, and the third has no such id at
    // all.
    const lookalikes = {
      lpr_01hzx3v9k2m4n6p8q0r2s4t6v9: entry,
      ipr_01hzx3v9k2m4n6p8q0r2s4t6v8: entry,
      tidewell: entry,
    };
    const provider = { [OPENAI.id]: entry, ...lookalikes };
    for (const id of Object.keys(provider)) world.engine.credentials.set(id, "sk-old");
    await writeGlobalRuntimeOpencodeConfig(world.server.config, () => ({ provider }));
    // An organisation that offers nothing, so its run has no provider to write and only the
    // removal is seen.
    world.organisations.set("c", { llm: [], gateway: null });
    if (end === "a sign-out") await world.server.sync.clearSession();
    else await signIn("c");
    expect(await world.server.providers()).toEqual(lookalikes);
    expect([...world.engine.credentials.keys()]).toEqual(Object.keys(lookalikes));
  },
);

it("removes the organisation's providers from the workspace's own row and document", async () => {
  const { config, sync } = world.server;
  const mine = { name: "Mine" };
  const marketplaces = { m: { name: "M" } };
  // Puts the organisation's provider beside the user's own data, in both places. It is called
  // again before the sign-out, as the sign-in has already cleaned up the first time.
  const spoil = async () => {
    await writeRuntimeOpencodeConfig(config, "ws", () => ({ provider: { [OPENAI.id]: {}, mine } }));
    const cloudImports = { providers: { [OPENAI.id]: {} }, marketplaces };
    await writeTidewellWorkspaceConfig(config, "ws", () => ({ cloudImports, other: 1 }));
  };
  const expectClean = async () => {
    expect(await readRuntimeOpencodeConfig(config, "ws")).toEqual({ provider: { mine } });
    // Only the provider's entry goes. The emptied `providers` object and its neighbours stay.
    const cloudImports = { providers: {}, marketplaces };
    expect(await readTidewellWorkspaceConfig(config, "ws")).toEqual({ cloudImports, other: 1 });
  };
  await spoil();
  await signIn("a");
  await expectClean();
  await spoil();
  await sync.clearSession();
  await expectClean();
});

it("owes no reload where there is no workspace, and brings everything once there is one", async () => {
  const { config, sync, providers } = world.server;
  // Empties the array in place, so the running server sees the change, and keeps the workspaces
  // for later.
  const workspaces = config.workspaces.splice(0);
  await expect(signIn("a")).resolves.toEqual({ status: "applied" });
  expect(Object.keys(await providers())).toEqual([OPENAI.id]);
  await sync.setSession(sessionOf("b"));
  await sync.setSession(sessionOf("a"));
  await sync.run();
  // Without a workspace there is no engine to inform, so neither the sign-in nor the two switches
  // may call it.
  expect(world.calls.filter((call) => !call.startsWith("GET "))).toEqual([]);
  config.workspaces.push(...workspaces);
  await sync.run();
  // The credential goes to the engine before the reload, so the engine already has the key when it
  // reads the provider.
  expect(world.calls.slice(-2)).toEqual([`PUT ${OPENAI.id}`, "reload"]);
  expect(sync.status().reloadPending).toBe(false);
});
