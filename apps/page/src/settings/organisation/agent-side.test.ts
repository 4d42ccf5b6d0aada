/*
 * Checks how `readAgentSide` turns the server's answers into a state for the page. Each test
 * passes a reader that picks its answer by the path, so no server runs. One table covers when
 * tools count as coming, the other when skills count as unknown.
 */
import { expect, it } from "vitest";
import { readAgentSide } from "./agent-side.ts";

function serverOf(read: (path: string) => Promise<unknown>) {
  // Every method that could change something rejects, so a reading that relied on one would not go
  // unnoticed.
  const other = () => Promise.reject(new Error("Only reads"));
  return { read, ask: other, change: other, asHost: other, useHostToken() {} };
}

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
    expect(await readAgentSide(serverOf(read), "/workspace/a", false)).toMatchObject({
      areComing,
      hasTools: false,
    });
  },
);

it.each([
  [{ skills: [], isKnown: false }, undefined],
  [{ skills: [] }, []],
  [{ skills: [{ name: "briefing" }] }, ["briefing"]],
])("tells apart skills that could not be read and an empty list: %j", async (answer, skills) => {
  const read = async (path: string) => (path.endsWith("/skills") ? answer : { desired: { present: true } });
  expect(await readAgentSide(serverOf(read), "/workspace/a", false)).toMatchObject({ skills });
});
