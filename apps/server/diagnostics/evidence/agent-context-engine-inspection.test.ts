/*
 * Pins down how the engine's answers are fetched, reduced to a snapshot and asked about tools.
 * Plain objects and a stub transport stand in for the engine, so no test needs a running one. The
 * tests share no state and may run in any order.
 */
import { expect, test } from "vitest";
import type { PermissionRule } from "../../platform/model/permissions.ts";
import {
  createAgentDiagnosticsEngineFetch,
  effectiveToolDecision,
  validateEffectiveEngineSnapshot,
} from "./agent-context-engine-inspection.ts";

test("the snapshot holds what may be looked at and nothing else", () => {
  // The same object is placed beside a plugin and inside an agent, so the exact comparison below
  // fails if either path lets options through.
  const options = { key: "secret" };
  const rule = { permission: "*", pattern: "*", action: "allow" };
  const snapshot = validateEffectiveEngineSnapshot({
    config: {
      default_agent: "tidewell",
      plugin: [["file:///p.js", options], "q", 1],
      mcp: { cloud: { type: "remote", url: "https://a.example", headers: { Authorization: "secret" } } },
    },
    agents: [{ name: "tidewell", mode: "primary", prompt: "Hi", options, permission: [rule, "noise"] }, null],
  });
  // The malformed entries 1, "noise" and null vanish without spoiling their neighbours, the absent
  // `hidden` becomes false, and the headers survive only as `hasHeaders`.
  expect(snapshot).toEqual({
    defaultAgent: "tidewell",
    pluginSpecs: ["file:///p.js", "q"],
    agents: [{ name: "tidewell", mode: "primary", hidden: false, prompt: "Hi", permission: [rule] }],
    mcps: [{ name: "cloud", config: { type: "remote", url: "https://a.example", hasHeaders: true } }],
  });
  expect(validateEffectiveEngineSnapshot({ config: [], agents: [] })).toBeNull();
  expect(validateEffectiveEngineSnapshot({ config: {}, agents: {} })).toBeNull();
});

test("the last rule for a tool as a whole decides whether it is visible", () => {
  const rule = (permission: string, pattern: string, action: PermissionRule["action"]) => {
    return { permission, pattern, action };
  };
  // "cloud_search_all" matches the first two rules, but the second covers one resource only and is
  // passed over, which leaves "allow". "cloud_run" matches the first and third, and the later
  // "deny" wins. "bash" matches none.
  const rules = [
    rule("cloud_*", "*", "allow"),
    rule("cloud_search_*", "tenant-a", "deny"),
    rule("cloud_run", "*", "deny"),
  ];
  const decisions = ["cloud_search_all", "cloud_run", "bash"].map((id) => effectiveToolDecision(rules, id));
  expect(decisions).toEqual(["allow", "deny", undefined]);
});

test("a read follows no redirect and buffers no more than its cap", async () => {
  const read = async (response: Response) => {
    const fetch = createAgentDiagnosticsEngineFetch(async (_input, init) => {
      expect(init?.redirect).toBe("manual");
      return response;
    }, 8);
    return (await fetch("http://127.0.0.1/agent")).text();
  };
  // Eight bytes are exactly the cap and pass; nine are too many. The empty body after that is
  // refused because of its declared length alone.
  expect(await read(new Response("12345678"))).toBe("12345678");
  const tooLarge = "agent_diagnostics_engine_response_too_large";
  await expect(read(new Response("123456789"))).rejects.toThrow(tooLarge);
  await expect(read(new Response("", { headers: { "content-length": "9" } }))).rejects.toThrow(tooLarge);
  const elsewhere = new Response(null, { status: 302, headers: { location: "http://127.0.0.2/" } });
  await expect(read(elsewhere)).rejects.toThrow("agent_diagnostics_engine_redirect_rejected");
});
