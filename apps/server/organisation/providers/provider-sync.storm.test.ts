// Makes random changes, and kills the server at random moments. In the end, nothing of an earlier organisation may
// remain, and nothing of the user may be missing. For a long run: STORM_ROUNDS=5000 STORM_SEED=7.
import { setImmediate } from "node:timers/promises";
import { afterEach, expect, it, vi } from "vitest";
import { until } from "../../../../tests/support/until.ts";
import { writeGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { sessionOf, World } from "./provider-sync.fixture.ts";

const rounds = Number(process.env.STORM_ROUNDS ?? 300);
/**
 * The fixed default makes the same choices in every run. The timing of disk work can still differ.
 */
const seed = Number(process.env.STORM_SEED ?? 20_260_801);

const ORGANISATIONS = ["a", "b", "c"] as const;
const FAULTS = ["controlPlane", "credentials", "reload", "variables"] as const;
const USERS_ENTRY = { env: ["MY_API_KEY"], name: "Mine" };

afterEach(() => vi.unstubAllEnvs());

// One world serves all rounds, so each begins with what the last one left. The time limit grows
// with the rounds: 300 give 900,000 + 300 × 400 = 1,020,000 ms, which is 17 minutes.
it(`ends clean after ${rounds} random sequences`, { timeout: 900_000 + rounds * 400 }, async () => {
  // Set before the world is made, as that already starts a server.
  vi.stubEnv("TIDEWELL_ENGINE_RELOAD_RETRY_MS", "1");
  const random = randomNumbers(seed);
  const pick = <T>(list: readonly [T, ...T[]]): T => list[Math.floor(random() * list.length)] ?? list[0];
  const world = new World();
  // Each offer has a new number in its keys, so a key left from an earlier offer of the same
  // organisation shows as a difference.
  let keys = 0;
  const offer = (org: string) => {
    keys += 1;
    world.organisations.set(org, offerOf(org, keys, random() < 0.5));
  };
  for (const org of ORGANISATIONS) offer(org);
  // Put into the engine directly, so it never passes through the server, which must leave it
  // there.
  world.engine.credentials.set("users-own", "sk-user-engine");
  await world.server.env.upsertMany([{ key: "MY_API_KEY", value: "sk-user" }]);
  await writeGlobalRuntimeOpencodeConfig(world.server.config, () => ({ provider: { mine: USERS_ENTRY } }));

  const signIn = () => world.server.sync.setSession(sessionOf(pick(ORGANISATIONS)));
  // `signIn` and `switch` are the same function, so 2 of the 10 steps are sign-ins.
  const steps: Record<string, () => unknown> = {
    signIn,
    switch: signIn,
    suspend: () => world.server.sync.suspend(),
    signOut: () => world.server.sync.clearSession(),
    run: () => world.server.sync.run(),
    offer: () => offer(pick(ORGANISATIONS)),
    fail: () => world.faults.add(pick(FAULTS)),
    mend: () => world.faults.clear(),
    busy: () => {
      world.engine.isBusy = !world.engine.isBusy;
    },
    kill: () => world.restart(),
  };
  const names = Object.keys(steps);

  for (let round = 0; round < rounds; round += 1) {
    const taken: string[] = [];
    // Takes two to six steps: 0.5 gives 2 + 2 = 4.
    for (let left = 2 + Math.floor(random() * 5); left > 0; left -= 1) {
      const name = names[Math.floor(random() * names.length)] ?? "";
      taken.push(name);
      // A step may fail through a fault or a kill. That is ignored here, as the state at the end
      // of the round is what counts.
      const done = Promise.resolve(steps[name]?.()).catch(() => {});
      // About three in ten steps are awaited. After the others, the loop goes on after 0 to 59
      // turns, more often after few: 0.5 gives 0.25 × 60 = 15. The next step, perhaps a kill, can
      // thus land in the middle of this one.
      if (random() < 0.3) await done;
      else for (let turns = Math.floor(random() ** 2 * 60); turns > 0; turns -= 1) await setImmediate();
    }

    const org = pick([...ORGANISATIONS, undefined]);
    const label = `round ${round}: ${taken.join(", ")}, then ${org ?? "signed out"}`;
    // Read after the steps, as a kill replaces `world.server`.
    const { sync, isUpToDate } = world.server;
    // Remove the faults. A failed sign-out must then finish without a further request.
    if (!org) await sync.clearSession();
    world.faults.clear();
    world.engine.isBusy = false;
    if (org) {
      await sync.setSession(sessionOf(org));
      // Run twice: the first run may have begun before the last offer.
      await sync.run();
      expect(await sync.run(), label).not.toMatchObject({ status: "failed" });
    }
    // A deferred reload lands by itself some time later, so the comparison has to wait for it.
    await until(isUpToDate);
    expect(await found(world), label).toEqual(expected(world, org));
  }
});

/**
 * The user's entry is compared in full, and the organisation's providers by their ids. The ledger
 * must name exactly the providers that are stored.
 */
async function found({ engine, server }: World) {
  const { providerIds } = await server.ledger();
  const { mine, ...providers } = await server.providers();
  return {
    mine,
    providers: Object.keys(providers).sort(),
    owned: [providerIds].flat().sort(),
    variables: await server.variables(),
    credentials: Object.fromEntries(engine.credentials),
  };
}

/**
 * Works from the present offer and not from earlier rounds, so anything left behind shows as a
 * surplus. A row with the source "tidewell" is stored under that fixed id, whichever organisation
 * it comes from.
 */
function expected({ organisations }: World, org: string | undefined) {
  const { llm = [], gateway } = organisations.get(org ?? "") ?? {};
  const rows = [...llm, ...(gateway ?? [])].map((row) => ({
    ...row,
    id: row.source === "tidewell" ? "tidewell" : row.id,
  }));
  const ids = rows.map(({ id }) => id).sort();
  const values = Object.fromEntries(rows.flatMap(({ env, apiKey }) => env.map((name) => [name, apiKey])));
  return {
    mine: USERS_ENTRY,
    providers: ids,
    owned: ids,
    variables: {
      MY_API_KEY: "sk-user",
      ...values,
      ...(org && { TIDEWELL_INFERENCE_BASE_URL: expect.stringContaining(org) }),
    },
    credentials: {
      mine: values.MY_API_KEY ?? "sk-user",
      "users-own": "sk-user-engine",
      ...Object.fromEntries(rows.map(({ id, apiKey }) => [id, apiKey])),
    },
  };
}

/**
 * Makes an organisation's offer: a provider of its own, one with the same variable names in all organisations, and
 * perhaps the gateway. The first organisation also has a provider that takes its key from the user's variable.
 */
function offerOf(org: string, key: number, hasGateway: boolean) {
  // The organisation's letter and the number make ids unique. For "a", `id("1")` ends with
  // "4t6a1", so the scope is "LPR_4T6A1_".
  const id = (end: string) => `01hzx3v9k2m4n6p8q0r2s4t6${org}${end}`;
  const scope = `LPR_${id("1").slice(-5).toUpperCase()}_`;
  const gateway = `ipr_${id("3")}`;
  return {
    llm: [
      { id: `lpr_${id("1")}`, env: [`${scope}OPENAI_API_KEY`], apiKey: `sk-${org}-${key}` },
      { id: `lpr_${id("2")}`, source: "tidewell", env: ["TIDEWELL_API_KEY"], apiKey: `tw_inf_${org}-${key}` },
      ...(org === "a" ? [{ id: `lpr_${id("4")}`, env: ["MY_API_KEY"], apiKey: `sk-mine-${key}` }] : []),
    ],
    gateway: hasGateway
      ? [{ id: gateway, env: [`${gateway.toUpperCase()}_API_KEY`], apiKey: `tw_gw_${org}-${key}` }]
      : [],
  };
}

/** Returns the same numbers in every run. */
function randomNumbers(seed: number): () => number {
  // A linear congruential generator. `Math.imul` keeps the low 32 bits of the product and `>>> 0`
  // makes the sum unsigned, so the result is at least 0 and below 1.
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}
