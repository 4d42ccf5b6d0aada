/*
 * Runs the sign-in check, the renewal of the session and the start of the Automations against a
 * faked server and desktop. Some tests call the check directly and look at the store. Others start
 * keepSignedIn and then move the phase, because it begins its work only when the phase changes.
 * The faked desktop remembers what is kept through it, so that an answer stored by one check is
 * seen by the next.
 */
import type { ReadBootstrapConfig } from "@tidewell/types";
import { expect, it, onTestFinished, vi } from "vitest";
import { createMemory } from "../../model/memory.ts";
import { createStore } from "../../model/state.ts";
import { keepHandOver, recallOrganisation } from "./hand-over.ts";
import { checkNewSession, keepSignedIn, requireSignIn } from "./required-sign-in.ts";

/**
 * The path /api is missing from the address in LINKED. The two still belong together, as only
 * their origins are compared.
 */
const SESSION = { baseUrl: "https://cloud.example/api", token: "t", orgId: "o" };
const LINKED = { baseUrl: "https://cloud.example", requireSignin: true, fromFile: true };

/**
 * An object is kept as JSON, as the desktop would return it. null and "" pass through unchanged:
 * null means that there is no session, "" that it can't be decrypted at the moment.
 */
function needs(kept: object | string | null, verdict: string, config: ReadBootstrapConfig = LINKED) {
  const answers: Record<string, unknown> = {
    getDesktopBootstrapConfig: config,
    organisationSessionRead: kept && JSON.stringify(kept),
  };
  const invokeDesktop = vi.fn(async (command: string, value?: unknown) => {
    // Writes the kept value back into the answers, so that the next read returns it. Without this,
    // no test could see a stored refusal take effect.
    if (command === "organisationSessionKeep") answers.organisationSessionRead = value;
    return answers[command];
  });
  const asHost = vi.fn(async () => ({ verdict }));
  // With hasSession true, renewSession has nothing to do. The count of 1 equals the one that the
  // tests pass to keepHandOver, so that by default no sign-out seems to have been missed.
  const read = vi.fn(async () => ({ hasSession: true, signOuts: 1 }));
  const server = { asHost, read };
  const store = createStore();
  const values = new Map<string, string>();
  const memory = createMemory({
    getItem: (name) => values.get(name) ?? null,
    setItem: (name, value) => void values.set(name, value),
    removeItem: (name) => void values.delete(name),
  });
  const disableForManagedContext = vi.fn(async () => {});
  const desktop = {
    invokeDesktop,
    browserLogins: { disableForManagedContext },
    meta: { desktopBootstrap: config },
  };
  // biome-ignore lint/suspicious/noExplicitAny: only what a sign-in touches
  const all: any = { store, server, desktop, memory };
  return { store, asHost, read, invokeDesktop, disableForManagedContext, memory, needs: all };
}

// The two rows with "unanswered" differ only in isConfirmed, which alone decides whether somebody
// may go on while the cloud is away. In the last row the server would accept, but the origin
// differs from the linked one, so it isn't even asked.
it.each([
  ["nobody", null, "accepted", "needed"],
  ["whom the cloud accepts", SESSION, "accepted", "fine"],
  ["whom the cloud refuses", SESSION, "refused", "needed"],
  ["who is no member any more", SESSION, "membership_ended", "needed"],
  ["whom it had accepted, while it is away", { ...SESSION, isConfirmed: true }, "unanswered", "fine"],
  ["whom it has never seen, while it is away", { ...SESSION, isConfirmed: false }, "unanswered", "needed"],
  ["of another cloud", { ...SESSION, baseUrl: "https://other.example" }, "accepted", "needed"],
])("where a sign-in is required, %s", async (_, kept, verdict, signIn) => {
  const { store, needs: all } = needs(kept, verdict);
  await requireSignIn(all);
  expect(store.get()).toMatchObject({ signIn, isLinked: true });
});

// A first sign-in has no earlier acceptance to rely on. Where one is required, that makes it fail.
// Where none is, the session may be used, and false says that it is not confirmed yet.
it("nobody signs in for the first time while the cloud is away, unless no sign-in is required", async () => {
  await expect(checkNewSession(needs(null, "unanswered").needs, SESSION)).rejects.toThrow("can't be reached");
  const free = { ...LINKED, requireSignin: false };
  expect(await checkNewSession(needs(null, "unanswered", free).needs, SESSION)).toBe(false);
});

it("where a sign-in is required, none comes from other browsers any more", async () => {
  for (const requireSignin of [true, false]) {
    const { disableForManagedContext, needs: all } = needs(null, "accepted", { ...LINKED, requireSignin });
    await requireSignIn(all);
    expect(disableForManagedContext).toHaveBeenCalledTimes(requireSignin ? 1 : 0);
  }
});

it("one failed request shuts nobody out", async () => {
  const { store, asHost, needs: all } = needs(SESSION, "accepted");
  // Only the first request fails. The second comes from untilDone, which repeats the check, and
  // makes the two calls expected below. The renewal adds none, as the server already has a
  // session.
  asHost.mockRejectedValueOnce(new Error("The local server can't be reached."));
  keepSignedIn(all);
  // This is set at once, before any phase arrives, so that nobody is let in while the answer is
  // still open.
  expect(store.get().signIn).toBe("unchecked");
  store.set({ phase: { name: "ready" } });
  await expect.poll(() => store.get().signIn).toBe("fine");
  expect(asHost).toHaveBeenCalledTimes(2);
});

const RUNNER = { token: "r" };
const FREE = { ...LINKED, requireSignin: false };

// The columns are the kept session, the runners handed over earlier, and the configurations
// expected. An empty list of runners means that no organisation is remembered, [undefined] that
// one is remembered without Automations. The expected {} is the unusable credential that makes the
// window tell of the missing sign-in.
it.each([
  ["begin although the workspace on screen stays away", { ...SESSION, runner: RUNNER }, [RUNNER], [RUNNER]],
  ["are missed when the computer has forgotten the sign-in", null, [RUNNER], [{}]],
  ["are not missed while the password store is closed", "", [RUNNER], []],
  ["are not missed where there were none", null, [undefined], []],
  ["are not missed after a sign-out", null, [], []],
])("Automations %s", async (_, kept, handedOver, configured) => {
  const { store, read, invokeDesktop, memory, needs: all } = needs(kept, "accepted", FREE);
  read.mockResolvedValue({ hasSession: false, signOuts: 1 });
  for (const runner of handedOver) keepHandOver(memory, { session: SESSION, runner, plugins: [] }, 1);
  // The state "in" lasts only briefly, so each value is collected. Having seen "in" and then
  // nothing shows that the renewal has run to its end, which matters for the rows that expect no
  // call.
  const signing = new Set<unknown>();
  store.subscribe(() => signing.add(store.get().signing));
  keepSignedIn(all);
  store.set({ phase: { name: "lost", reason: "", isElsewhere: true } });
  await expect.poll(() => signing.has("in") && !store.get().signing).toBe(true);
  const calls = invokeDesktop.mock.calls.filter(([command]) => command === "automationRunnerConfigure");
  expect(calls.map(([, configuration]) => configuration)).toEqual(configured);
});

it("who is removed while the app is open is kept out, and let in again without a restart", async () => {
  // The checks come every 45 seconds. Each step of 60 seconds therefore contains at least one: at
  // 45, at 90, and at 135 and 180.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { store, asHost, needs: all } = needs(SESSION, "accepted");
  keepSignedIn(all);
  store.set({ phase: { name: "ready" } });
  for (const [verdict, signIn] of [
    ["accepted", "fine"],
    ["membership_ended", "needed"],
    ["accepted", "fine"],
  ] as const) {
    asHost.mockResolvedValue({ verdict });
    await vi.advanceTimersByTimeAsync(60_000);
    expect(store.get().signIn).toBe(signIn);
    expect(store.get().notice !== undefined, "says why").toBe(signIn === "needed");
  }
});

// The refusal is stored in the first round, so the next two rounds, without an answer, still give
// its reason. Acceptance clears it and sets isConfirmed, which is why the last unanswered round
// ends well.
it("whom the cloud has refused gets in again only by its own word, not by keeping it from being asked", async () => {
  const { store, asHost, needs: all } = needs({ ...SESSION, runner: { token: "r" } }, "accepted");
  for (const [verdict, signIn] of [
    ["membership_ended", "needed"],
    ["unanswered", "needed"],
    ["certificate_untrusted", "needed"],
    ["accepted", "fine"],
    ["unanswered", "fine"],
  ] as const) {
    asHost.mockResolvedValue({ verdict });
    await requireSignIn(all);
    expect([verdict, store.get().signIn]).toEqual([verdict, signIn]);
    if (signIn === "needed") expect(store.get().notice?.text).toContain("you are not its member");
  }
  // Storing an answer writes the whole session anew, so the token and the runner must survive it.
  const kept = await all.desktop.invokeDesktop("organisationSessionRead");
  expect(JSON.parse(kept)).toMatchObject({ ...SESSION, runner: { token: "r" } });
});

it("a sign-out in another window ends what this one does for the organisation", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { store, read, invokeDesktop, memory, needs: all } = needs(SESSION, "accepted");
  keepHandOver(memory, { session: SESSION, plugins: [] }, 1);
  keepSignedIn(all);
  store.set({ phase: { name: "ready" } });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(recallOrganisation(memory)).toMatchObject({ id: "o" });

  // The count is now above the 1 remembered at the sign-in, which is how a sign-out made elsewhere
  // is noticed.
  read.mockResolvedValue({ hasSession: false, signOuts: 2 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(recallOrganisation(memory)).toBeUndefined();
  expect(invokeDesktop.mock.calls).toContainEqual(["organisationSessionKeep", null]);
  expect(invokeDesktop.mock.calls).toContainEqual(["automationRunnerConfigure", null]);
});
