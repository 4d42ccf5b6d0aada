/*
 * Checks which entries `mapRuntimeMcpToV2` translates and which it refuses with undefined.
 */
import { expect, it } from "vitest";
import { mapRuntimeMcpToV2 } from "./mcp.ts";

it("translates local and remote entries", () => {
  const local = { type: "local", command: ["server", "--stdio"], environment: { A: "1", B: 2 }, cwd: "/w" };
  // `B` holds a number, so it is dropped while the entry itself stays.
  expect(mapRuntimeMcpToV2(local)).toEqual({ ...local, environment: { A: "1" } });
  const remote = mapRuntimeMcpToV2({
    type: "remote",
    url: "https://mcp.example/",
    headers: { "x-key": "k", "x-count": 3 },
    oauth: { clientId: "id", scope: "all" },
    timeout: 2000,
    enabled: true,
    unknown: 1,
  });
  // Compares text because `toEqual` ignores the order of members. The single timeout of 2000
  // becomes all three limits.
  expect(JSON.stringify(remote)).toBe(
    '{"type":"remote","url":"https://mcp.example/","headers":{"x-key":"k"},' +
      '"oauth":{"client_id":"id","scope":"all"},"timeout":{"startup":2000,"catalog":2000,"execution":2000}}',
  );
  // The scheme matches in either case, and `oauth: false` must survive, as it differs from a
  // missing member.
  expect(mapRuntimeMcpToV2({ type: "remote", url: "HTTP://a", oauth: false })).toMatchObject({
    oauth: false,
  });
});

it.each([
  null,
  [],
  { type: "remote", url: "file:///etc/passwd" },
  { type: "local", command: [] },
  { type: "local", command: ["server", " "] },
  { type: "local", command: ["server"], enabled: false },
  { type: "remote", url: "https://a", disabled: true },
])("leaves out %j", (value) => {
  expect(mapRuntimeMcpToV2(value)).toBeUndefined();
});
