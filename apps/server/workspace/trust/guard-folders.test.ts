/*
 * Calls the look that guardFolders registers in folderLook for a config, and checks when it
 * rejects, what it tells the guard and how often it asks. Each test must call guardFolders first:
 * the optional calls would otherwise yield undefined, which is also what a permitted folder
 * yields.
 */
import { mkdir, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { folderLook } from "../../engine/calls/folder-gate.ts";
import type { FolderGuard, WorkspaceInfo } from "../../platform/model/types.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { guardFolders } from "./guard-folders.ts";

it("closes a folder by itself only for what no yes could mean", async () => {
  const { folder, config } = testHome();
  guardFolders(config);
  await writeFile(join(folder, "AGENTS.md"), "");
  const look = async () => folderLook.get(config)?.(folder, false);
  await look();
  await mkdir(join(folder, "opencode.json"));
  await expect(look()).rejects.toMatchObject({ code: "workspace_closed" });
  await rm(join(folder, "opencode.json"), { recursive: true });
  await look();
  // With each message, the engine reads these files anew.
  await mkdir(join(folder, "old"));
  // For a loaded folder with unchanged texts the look ends early only if isSearchable agrees, and
  // this endless file makes it fail.
  await symlink("/dev/zero", join(folder, "old/.gitignore"));
  // On a busy computer, the search may be given up.
  await expect.poll(() => folderLook.get(config)?.(folder, true).catch(String)).toContain("old/.gitignore");
});

it("tells the guard whether the folder is a workspace at that moment", async () => {
  const heard: boolean[] = [];
  // The answer of isListed is worked out at each call, so emptying the workspaces in between turns
  // true into false.
  const objection: FolderGuard["objection"] = async (_, isListed) => {
    heard.push(isListed());
    config.workspaces = [];
    heard.push(isListed());
    return undefined;
  };
  const { folder, config } = testHome({
    folderGuard: { objection, isAgreed: async () => false, noteOwn: async () => {} },
  });
  config.workspaces = [{ id: "ws_1", path: folder, workspaceType: "local" } as WorkspaceInfo];
  guardFolders(config);
  await folderLook.get(config)?.(folder, false);
  expect(heard).toEqual([true, false]);
});

it("looks at a loaded folder again once its instructions, or those above it, have changed", async () => {
  let looks = 0;
  const objection = async () => {
    looks += 1;
    return undefined;
  };
  const { folder, config } = testHome({
    folderGuard: { objection, isAgreed: async () => false, noteOwn: async () => {} },
  });
  guardFolders(config);
  const inner = join(folder, "inner");
  await mkdir(inner);
  const look = async (isLoaded: boolean) => {
    await folderLook.get(config)?.(inner, isLoaded);
    return looks;
  };
  // The first look asks the guard and records the texts; the second finds them unchanged and
  // returns before asking.
  expect([await look(false), await look(true)]).toEqual([1, 1]);
  await writeFile(join(inner, "AGENTS.md"), "a");
  expect([await look(true), await look(true)]).toEqual([2, 2]);
  await writeFile(join(folder, "CLAUDE.md"), "a");
  // A changed text above the folder counts as well, which gives 3. A folder that isn't loaded is
  // put to the guard even without a change, which gives 4.
  expect([await look(true), await look(false)]).toEqual([3, 4]);
});
