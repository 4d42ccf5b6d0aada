/*
 * Checks which branch the agent is expected to be told about, for combinations of cloud health,
 * catalog switch and workspace resolution.
 */
import { expect, it } from "vitest";
import { expectedConnectBranch } from "./connect.ts";

const workspace = { resolution: "resolved", id: "ws", directory: "/w" } as const;
/**
 * Null must not count against the cloud; only an explicit false does, as the second row shows.
 */
const healthy = { usable: true, usableByCurrentModel: null };

it.each([
  ["cloud-active", { cloudHealth: healthy, connectCatalogEnabled: false }],
  [
    "cloud-disconnected",
    { cloudHealth: { ...healthy, usableByCurrentModel: false }, connectCatalogEnabled: false },
  ],
  ["extensions-only", { cloudHealth: null, connectCatalogEnabled: false }],
  ["cloud-disconnected", { cloudHealth: null, connectCatalogEnabled: true }],
])("expects the branch %s for %j", (branch, snapshot) => {
  expect(expectedConnectBranch({ ...snapshot, workspace })).toBe(branch);
  // An unresolved workspace overrides each row, even healthy ones.
  const unknown = { ...workspace, resolution: "unknown" } as const;
  expect(expectedConnectBranch({ ...snapshot, workspace: unknown })).toBe("cloud-disconnected");
});
