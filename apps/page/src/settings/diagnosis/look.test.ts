/*
 * Checks which cause `diagnose` names when the report, the list of MCP servers and the engine's
 * statuses say different things. Each case gives only what matters to it, and `lookAt` fills in
 * the rest, plays the server, and returns the cause's title.
 */
import { expect, it } from "vitest";
import type { SettingsClient } from "../../server/settings-client.ts";
import { diagnose } from "./look.ts";

type Found = Partial<{ codes: string[]; servers: object; statuses: object | Error }>;

const entry = (name: string, config = {}) => ({ name, config: { type: "remote", ...config } });

function lookAt({ codes = [], servers = [], statuses = {} }: Found) {
  const checks = codes.map((code) => ({ id: code, code, status: "failed" }));
  const answers = new Map<string, unknown>([
    ["/w/mcp", { items: servers }],
    ["/w/opencode/mcp", statuses],
    ["/cloud-provider-sync/status", { hasSession: true }],
  ]);
  const answer = async (path: string) => {
    const given = answers.get(path);
    // An error given as the answer is thrown, which is how a silent engine is played. A path
    // without an answer fails with a plain `Error`, not a `Refusal`, so the missing tool list
    // doesn't count as a broken tool.
    if (given === undefined || given instanceof Error) throw given ?? new Error(path);
    return given;
  };
  const client: SettingsClient = {
    read: answer,
    ask: async () => ({ checks }),
    change: async () => ({}),
    asHost: async () => ({}),
    useHostToken() {},
  };
  // The template turns a missing cause into the text "undefined", which the patterns below can
  // match.
  return diagnose(client, "/w").then(({ cause }) => `${cause?.title}`);
}

// In the first two cases the engine is connected: that discounts "dns_error", but not "timeout",
// so only the silent cloud is named.
it.each<[string, Found, RegExp]>([
  ["a cloud that has fallen silent", { codes: ["timeout", "runtime_failed_engine_connected"] }, /^Your org/],
  ["a cloud that the engine reaches", { codes: ["dns_error", "runtime_failed_engine_connected"] }, /^undef/],
  ["an agent of one's own", { codes: ["effective_prompt_markers_missing"] }, /^undefined/],
  ["a fault behind it", { codes: ["effective_prompt_digest_mismatch", "forbidden"] }, /doesn't let you/],
  [
    "a silent server among others",
    {
      servers: [entry("off", { enabled: false }), { ...entry("denied"), disabledByTools: true }, entry("a")],
      statuses: { off: { status: "disabled" }, denied: { status: "disabled" }, a: { status: "disabled" } },
    },
    /"a" hasn't answered/,
  ],
  ...["connected", "failed"].map((status): [string, Found, RegExp] => [
    `a sign-in that has ended, of which the engine says "${status}"`,
    {
      servers: [{ ...entry("mail"), managedOAuth: { status: "reconnect_required" } }],
      statuses: { notes: { status: "connected" }, mail: { status, error: "Failed to get tools" } },
    },
    /"mail" doesn't work. It wants you to sign in/,
  ]),
  ["a silent engine", { statuses: new DOMException("The server is silent", "TimeoutError") }, /^The engine/],
])("of %s", async (_what, found, title) => {
  expect(await lookAt(found)).toMatch(title);
});
