import { expect, test } from "vitest";
import { Automations } from "./automations.ts";
import { createStore } from "./state.ts";

test("programs can connect Automations of this computer alone, and only to an app in development mode", async () => {
  const calls: unknown[] = [];
  const build = { tidewellDevMode: true };
  const automationRunner = { onCredentialRejected: () => () => {} };
  // biome-ignore lint/suspicious/noExplicitAny: a stand-in for all commands
  const invokeDesktop = async (...call: unknown[]): Promise<any> =>
    call[0] === "appBuildInfo" ? build : void calls.push(call);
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
  expect(calls.splice(0)).toMatchObject([
    ["automationRunnerConfigure", { baseUrl: "http://127.0.0.1:8791" }],
    ["automationRunnerActivity"],
  ]);
  // Otherwise the agent could send itself to a workspace in which it need not ask.
  build.tidewellDevMode = false;
  expect(await connect("http://127.0.0.1:8791")).toBe(false);
  expect(calls).toEqual([]);
});
