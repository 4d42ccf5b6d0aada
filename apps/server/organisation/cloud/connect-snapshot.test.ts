/*
 * Checks which workspace a query means, and what the two kinds of snapshot say about the cloud.
 * The full snapshot joins the stored switch with the health of one workspace. The passive one only
 * looks at stored data, so its tests vary how much may be read. The last test covers the answer
 * that replaces the retired Google Workspace actions.
 */
import { describe, expect, it } from "vitest";
import { testConfig } from "../../platform/model/config.fixture.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { cloudEntry, storeCloudEntry } from "./cloud.fixture.ts";
import {
  getConnectSnapshot,
  googleWorkspaceCloudRequired,
  inspectConnectSnapshot,
} from "./connect-snapshot.ts";
import { resolveConnectWorkspace } from "./connect-workspace.ts";
import { writeConnectCloudMcp, writeConnectState } from "./entry/connect-state.ts";

const local = (id: string, path = `/w/${id}`): WorkspaceInfo => ({
  id,
  name: id,
  path,
  preset: "starter",
  workspaceType: "local",
});
const entry = cloudEntry("https://cloud.example");

describe("the workspace that is meant", () => {
  // Two workspaces share the directory "/w/b", so that directory alone can't tell which one is
  // meant.
  const config = testConfig({ workspaces: [local("a"), local("b"), local("c", "/w/b")] });

  // A known id wins over the directory, and white space around it is ignored. An unknown id isn't
  // replaced by a guess from the directory. Trailing slashes don't matter, even 100,000 of them,
  // but upper and lower case do.
  it.each([
    [{ workspaceId: " a ", directory: "/w/b" }, { directory: "/w/a" }],
    [{ directory: `/w/a${"/".repeat(100_000)}` }, { directory: "/w/a" }],
    [
      { workspaceId: "rem_a", directory: "/w/b/" },
      { resolution: "unknown", directory: "/w/b" },
    ],
    [{ directory: "/w/b" }, { resolution: "ambiguous", directory: "/w/b" }],
    [{ directory: "/W/a" }, { resolution: "unknown", directory: "/W/a" }],
    [{ workspaceId: " " }, { resolution: "unknown", directory: null }],
  ])("%#", async (query, expected) => {
    expect(await resolveConnectWorkspace(config, query)).toMatchObject(expected);
  });
});

it("joins the switch with the health of the one workspace", async () => {
  const { config } = testHome({ workspaces: [local("a")] });
  await writeConnectState(config, { connectEnabled: true });
  // The query is empty, but with a single workspace there is no doubt which one is meant.
  await expect(getConnectSnapshot(config)).resolves.toMatchObject({
    status: "available",
    connectEnabled: true,
    connectCatalogEnabled: true,
    cloudMcpPresent: false,
    cloudHealth: { phase: "missing_desired" },
    workspace: { resolution: "resolved", id: "a", directory: "/w/a" },
  });
});

it("looks without touching anything, and says when it could not see all", async () => {
  const { config } = testHome({ workspaces: [local("a"), local("b")] });
  const inspect = async (options = {}) => {
    const { status, snapshot } = await inspectConnectSnapshot(config, options);
    // The first status covers all that was looked at, the second only the stored switch. They
    // differ when a row of the engine's configuration can't be judged.
    return [status, snapshot.status, snapshot.cloudMcpPresent];
  };
  await expect(inspect()).resolves.toEqual(["missing", "missing", false]);
  // The host's own copy doesn't prove that the engine has an entry.
  await writeConnectCloudMcp(config, entry);
  await expect(inspect()).resolves.toEqual(["available", "available", false]);
  await storeCloudEntry(config, entry, "b");
  // Only the first workspace's row may be read, and the entry is in the second. So the answer is
  // open, not "absent".
  await expect(inspect({ maxRuntimeRows: 1 })).resolves.toEqual(["unreadable", "available", false]);
  await expect(inspect({ maxRuntimeRows: 2 })).resolves.toEqual(["available", "available", true]);
  // The row with the entry is larger than 64 bytes, so it isn't read and proves nothing.
  await expect(inspect({ runtimeConfigMaxBytes: 64 })).resolves.toEqual(["unreadable", "available", false]);
});

it("sends the retired Google Workspace actions to the cloud, or to what keeps it from working", () => {
  const next = (health: Parameters<typeof googleWorkspaceCloudRequired>[0]) =>
    googleWorkspaceCloudRequired(health).nextAction;
  const firstFailure = {
    code: "cloud_mcp_missing",
    stage: "desired_config",
    retryable: false,
    recommendedAction: "Connect TideWell Cloud",
    message: "",
  } as const;
  expect(next({ usable: true, firstFailure: null })).toMatchObject({ tool: "search_capabilities" });
  // The message and the retry flag of the failure aren't passed on.
  expect(next({ usable: false, firstFailure })).toEqual({
    code: "cloud_mcp_missing",
    stage: "desired_config",
    recommendedAction: "Connect TideWell Cloud",
  });
  // Without any health there is no failure to name, so the member is sent to the settings.
  expect(next(null)).toEqual({ recommendedAction: expect.stringContaining("Settings > Library") });
});
