import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { folderLook } from "../../engine/calls/folder-gate.ts";
import type { FolderGuard, WorkspaceInfo } from "../../platform/model/types.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { guardFolders, withOwnProgram } from "./guard-folders.ts";

it("tells the guard of each program that a person's own write brings, and of nothing else", async () => {
  const noteOwn = vi.fn<FolderGuard["noteOwn"]>(async () => {});
  const { folder, config } = testHome({ folderGuard: { objection: async () => undefined, noteOwn } });
  const workspace = { id: "ws_1", path: folder, workspaceType: "local" } as WorkspaceInfo;
  await mkdir(join(folder, ".opencode/plugins"), { recursive: true });
  await symlink(".opencode/plugins", join(folder, "link"));
  const write = (path: string) =>
    withOwnProgram(config, workspace, join(folder, path), () => writeFile(join(folder, path), ""));
  await write("notes.md");
  await write("link/a.js");
  // This file existed before, and somebody else may have written it.
  await write(".opencode/plugins/a.js");
  expect(noteOwn.mock.calls).toEqual([[folder, join(folder, ".opencode/plugins/a.js")]]);
});

it("closes a folder by itself only for what no yes could mean", async () => {
  const { folder, config } = testHome();
  guardFolders(config);
  await writeFile(join(folder, "AGENTS.md"), "");
  const look = async () => folderLook.get(config)?.(folder);
  await look();
  await mkdir(join(folder, "opencode.json"));
  await expect(look()).rejects.toMatchObject({ code: "workspace_closed" });
});

it("tells the guard whether the folder is a workspace at that moment", async () => {
  const heard: boolean[] = [];
  const objection: FolderGuard["objection"] = async (_, isListed) => {
    heard.push(isListed());
    config.workspaces = [];
    heard.push(isListed());
    return undefined;
  };
  const { folder, config } = testHome({ folderGuard: { objection, noteOwn: async () => {} } });
  config.workspaces = [{ id: "ws_1", path: folder, workspaceType: "local" } as WorkspaceInfo];
  guardFolders(config);
  await folderLook.get(config)?.(folder);
  expect(heard).toEqual([true, false]);
});
