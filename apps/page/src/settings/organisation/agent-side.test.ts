import { expect, it } from "vitest";
import { readAgentSide } from "./agent-side.ts";

it.each([
  ["connecting", "stale", true],
  ["connecting", "failed", true],
  ["failed", "registering", true],
  ["failed", "failed", false],
])(
  "takes tools that are %s in the engine, with a delivery that is %s, for coming: %s",
  async (status, state, areComing) => {
    const firstFailure = { code: "opencode_mcp_sync_failed" };
    const health = {
      usable: false,
      desired: { present: true },
      delivery: { state },
      engine: { status },
      firstFailure,
    };
    const read = async (path: string) => (path.includes("/health") ? health : {});
    const other = () => Promise.reject(new Error("Only reads"));
    const server = { read, ask: other, change: other, asHost: other, useHostToken() {} };
    expect(await readAgentSide(server, "/workspace/a", false)).toMatchObject({ areComing, hasTools: false });
  },
);
