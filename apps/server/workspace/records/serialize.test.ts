import { expect, it } from "vitest";
import { testConfig } from "../../platform/model/config.fixture.ts";
import { buildWorkspaceInfos } from "../../platform/model/workspace-records.ts";
import { serializeWorkspace } from "./serialize.ts";

const [workspace, remote] = buildWorkspaceInfos(
  [
    { path: "/a", opencodeUsername: "user", opencodePassword: "secret", tidewellToken: "secret" },
    { workspaceType: "remote", baseUrl: "http://host" },
  ],
  "/",
);
if (!workspace || !remote) throw new Error("no records");

it("only the host and owners are told credentials", () => {
  for (const actor of [{ type: "host" }, { type: "remote", scope: "owner" }] as const) {
    expect(serializeWorkspace(testConfig(), workspace, actor)).toMatchObject({
      tidewellToken: "secret",
      opencode: { directory: "/a", username: "user", password: "secret" },
    });
  }
  for (const actor of [undefined, { type: "remote", scope: "collaborator" }, { type: "remote" }] as const) {
    const serialized = serializeWorkspace(testConfig(), workspace, actor);
    expect(serialized.opencode).toEqual({ directory: "/a", username: "user" });
    expect(JSON.stringify(serialized)).not.toContain("secret");
  }
});

it("a remote workspace without a directory names its address alone", () => {
  expect(serializeWorkspace(testConfig(), remote).opencode).toEqual({ baseUrl: "http://host" });
});
