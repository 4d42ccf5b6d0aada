import { expect, test } from "vitest";
import { Automations } from "./automations.ts";
import { createStore } from "./state.ts";

test("programs can connect Automations of this computer alone", async () => {
  const calls: unknown[] = [];
  const automationRunner = { onCredentialRejected: () => () => {} };
  // biome-ignore lint/suspicious/noExplicitAny: a stand-in for all commands
  const invokeDesktop = async (...call: unknown[]): Promise<any> => void calls.push(call);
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
  expect(calls[0]).toMatchObject(["automationRunnerConfigure", { baseUrl: "http://127.0.0.1:8791" }]);
});
