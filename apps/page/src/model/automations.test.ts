/*
 * Checks Automations against a fake desktop: which addresses a program may connect it to, and
 * which failed runs are shown as news arrives. The first test judges by the commands that reach
 * the desktop, the second by what ends up in the store.
 */
import { expect, test, vi } from "vitest";
import { Automations } from "./automations.ts";
import { createStore } from "./state.ts";

test("programs can connect Automations of this computer alone, and only to an app in development mode", async () => {
  const calls: unknown[] = [];
  const build = { tidewellDevMode: true };
  const automationRunner = { onCredentialRejected: () => () => {} };
  // biome-ignore lint/suspicious/noExplicitAny: a stand-in for all commands
  const invokeDesktop = async (...call: unknown[]): Promise<any> =>
    call[0] === "appBuildInfo" ? build : { failed: [], calls: calls.push(call) };
  const desktop = { invokeDesktop, automationRunner, meta: { distribution: null } };
  const automations = new Automations(desktop, createStore());
  const connect = (baseUrl: string) => automations.connect({ baseUrl, token: "t", runnerId: "r" });
  for (const address of [
    "https://cloud.example",
    "http://127.0.0.1.cloud.example",
    "http://127.0.0.1@cloud.example",
    "x",
  ])
    expect(await connect(address)).toBe(false);
  expect(calls).toEqual([]);
  expect(await connect("http://127.0.0.1:8791")).toBe(true);
  // The splice also empties the list, so the check at the end sees only what the refused attempt
  // adds.
  expect(calls.splice(0)).toMatchObject([
    ["automationRunnerConfigure", { baseUrl: "http://127.0.0.1:8791" }],
    ["automationRunnerActivity"],
  ]);
  // Otherwise the agent could send itself to a workspace in which it need not ask.
  build.tidewellDevMode = false;
  expect(await connect("http://127.0.0.1:8791")).toBe(false);
  expect(calls).toEqual([]);
});

test("what the person has dismissed doesn't come back with the next news of other Automations", async () => {
  vi.stubGlobal("window", new EventTarget());
  const activity = {
    running: null,
    failed: [{ runId: "r1", name: "Evening", reason: "" }],
    needsSignIn: false,
  };
  const automationRunner = { onCredentialRejected: () => () => {} };
  // biome-ignore lint/suspicious/noExplicitAny: a stand-in for all commands
  const invokeDesktop = async (): Promise<any> => structuredClone(activity);
  const store = createStore();
  new Automations({ invokeDesktop, automationRunner }, store).watch();
  const shown = () => store.get().automations.failed.map(({ runId }) => runId);
  await expect.poll(shown).toEqual(["r1"]);
  // Stands for the dismissal: r1 leaves the store while the desktop goes on reporting it.
  store.set({ automations: { ...store.get().automations, failed: [] } });
  const news = async () => {
    window.dispatchEvent(new Event("tidewell:automation-runner:activity"));
    // Gives the reading that the event has started time to reach the store.
    await new Promise((done) => setTimeout(done));
  };
  await news();
  expect(shown()).toEqual([]);
  for (const runId of ["r2", "r3"]) {
    activity.failed.push({ runId, name: runId, reason: "" });
    await news();
  }
  expect(shown()).toEqual(["r2", "r3"]);
  // The next attempt of a run has the same id.
  const attempt = activity.failed.pop();
  // This news without r3 has to come in between. It takes r3 off the list, so that its return
  // counts as a new failure although the id was seen before.
  await news();
  expect(shown()).toEqual(["r2"]);
  if (attempt) activity.failed.push(attempt);
  await news();
  expect(shown()).toEqual(["r2", "r3"]);
  vi.unstubAllGlobals();
});
