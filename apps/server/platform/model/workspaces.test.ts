import { loopbackServerUrl, serverUrl } from "@tidewell/base/http-url.ts";
import { describe, expect, it } from "vitest";
import { testConfig } from "./config.fixture.ts";
import { normalizeOpencodeDirectory, resolveOpencodeDirectory } from "./engine-directory.ts";
import {
  isAuthorizedRoot,
  resolveWorkspaceForInspection,
  resolveWorkspaceWithoutBootstrap,
} from "./workspace-lookup.ts";
import {
  buildWorkspaceInfos,
  findManagedEngineWorkspace,
  persistedWorkspaceEntry,
  resolveEngineRuntimeWorkspace,
  type WorkspaceEntry,
  workspaceIdForRemote,
  workspaceIdForTidewell,
} from "./workspace-records.ts";

const build = (...entries: WorkspaceEntry[]) => buildWorkspaceInfos(entries, "/home/user");
const remote: WorkspaceEntry = { workspaceType: "remote", baseUrl: "http://host:1" };

describe("workspace records", () => {
  it("derive what an entry leaves out", () => {
    expect(build({ path: " work " }, {}, remote, { id: " own ", path: "/", displayName: " Label " })).toEqual(
      [
        {
          id: "ws_ba58499e4e37",
          name: "work",
          path: "/home/user/work",
          preset: "starter",
          workspaceType: "local",
        },
        { id: "ws_e3b0c44298fc", name: "Workspace", path: "", preset: "starter", workspaceType: "local" },
        {
          id: workspaceIdForRemote(" http://host:1 ", " "),
          name: "host:1",
          path: "",
          preset: "remote",
          workspaceType: "remote",
          baseUrl: "http://host:1",
        },
        {
          id: "own",
          name: "Label",
          path: "/",
          preset: "starter",
          workspaceType: "local",
          displayName: " Label ",
        },
      ],
    );
  });

  it("on another server take their id from its address and their id there", () => {
    const entry: WorkspaceEntry = { ...remote, remoteType: "tidewell", tidewellWorkspaceId: "ws_1" };
    expect(build(entry, { ...entry, tidewellHostUrl: "" }).map(({ id }) => id)).toEqual([
      workspaceIdForTidewell("http://host:1", "ws_1"),
      workspaceIdForTidewell("", "ws_1"),
    ]);
  });

  it("are persisted without a local engine connection, but with a remote one", () => {
    const engine = { baseUrl: "http://e", directory: "/d", opencodeUsername: "u", opencodePassword: "p" };
    const [local, other] = build({ path: "/a", ...engine }, { ...remote, ...engine }).map(
      persistedWorkspaceEntry,
    );
    expect(Object.keys(local ?? {})).toEqual(["id", "path", "name", "preset", "workspaceType"]);
    expect(other).toMatchObject(engine);
  });

  it("start the managed engine in the first local folder", () => {
    const workspaces = build({ ...remote, path: "/remote" }, { path: " " }, { path: "/work" });
    expect(findManagedEngineWorkspace(workspaces)?.path).toBe("/work");
    expect(resolveEngineRuntimeWorkspace(testConfig({ workspaces: workspaces.slice(0, 1) }))).toBe(
      workspaces[0],
    );
    expect(() => resolveEngineRuntimeWorkspace(testConfig())).toThrow(
      expect.objectContaining({ status: 400, code: "workspace_missing" }),
    );
  });
});

describe("finding a workspace", () => {
  it("accepts the id with blanks or behind rem_, an exact match first", async () => {
    const workspaces = build(
      { path: "/home/user/work" },
      { path: "/a", id: "x" },
      { path: "/b", id: "rem_x" },
    );
    const config = testConfig({ workspaces, authorizedRoots: ["/"] });
    const pathOf = async (id: string) => (await resolveWorkspaceWithoutBootstrap(config, id)).path;
    expect(await pathOf(" ws_ba58499e4e37 ")).toBe("/home/user/work");
    expect(await pathOf("rem_ws_ba58499e4e37")).toBe("/home/user/work");
    expect([await pathOf("x"), await pathOf("rem_x")]).toEqual(["/a", "/b"]);
    await expect(pathOf("ws_none")).rejects.toMatchObject({ status: 404, code: "workspace_not_found" });
  });

  it("refuses what lies outside the authorized roots, except a remote one for inspection", async () => {
    const config = testConfig({
      workspaces: build({ id: "l", path: "/other" }, { ...remote, id: "r" }),
      authorizedRoots: ["/work", process.cwd()],
    });
    const refusal = { status: 403, code: "workspace_unauthorized" };
    await expect(resolveWorkspaceWithoutBootstrap(config, "l")).rejects.toMatchObject(refusal);
    await expect(resolveWorkspaceWithoutBootstrap(config, "r")).rejects.toMatchObject(refusal);
    await expect(resolveWorkspaceForInspection(config, "l")).rejects.toMatchObject(refusal);
    expect(await resolveWorkspaceForInspection(config, "r")).toEqual(config.workspaces[1]);
  });

  it.each([
    ["/work", ["/work/"], true],
    ["/work/a/../b", ["/work"], true],
    ["/work/../b", ["/work"], false],
    ["/worker", ["/work"], false],
    ["/any", ["/"], true],
    ["/any", [], false],
    ["", ["/"], false],
    [process.cwd(), ["", " "], false],
  ])("the folder %j under %j: %s", (path, roots, expected) => {
    expect(isAuthorizedRoot(path, roots)).toBe(expected);
  });
});

it("the engine directory is the explicit one, else a local folder", () => {
  const [local, own, other] = build({ path: "/a" }, { path: "/c", directory: " /b " }, remote);
  expect([local, own, other].map((workspace) => workspace && resolveOpencodeDirectory(workspace))).toEqual([
    "/a",
    "/b",
    null,
  ]);
  expect(normalizeOpencodeDirectory("\\\\?\\C:\\a", "win32")).toBe("C:\\a");
  expect(normalizeOpencodeDirectory("//?/C:/a", "linux")).toBe("//?/C:/a");
});

it("server addresses have brackets around IPv6 hosts", () => {
  expect(serverUrl("::1", 80)).toBe("http://[::1]:80");
  expect(["0.0.0.0", "::", "10.0.0.1"].map((host) => loopbackServerUrl(host, 1))).toEqual([
    "http://127.0.0.1:1",
    "http://127.0.0.1:1",
    "http://10.0.0.1:1",
  ]);
});
