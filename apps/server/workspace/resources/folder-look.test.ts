/*
 * Sets up a server through `asOwnWrite`, then runs the look registered for the folder and compares
 * the finds each hands to the guard. Both must use the same config object, since the look is
 * stored under it.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { folderLook } from "../../engine/calls/folder-gate.ts";
import type { FolderGuard, WorkspaceInfo } from "../../platform/model/types.ts";
import { writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { asOwnWrite, guardFolders } from "./folder-look.ts";

it("looks at what servers run in the folder that were set up in the app, once that has changed", async () => {
  // Undefined means no objection, so the look resolves instead of throwing.
  const objection = vi.fn<FolderGuard["objection"]>(async () => undefined);
  const noteOwn = vi.fn<FolderGuard["noteOwn"]>(async () => {});
  const { folder, config } = testHome({ folderGuard: { objection, noteOwn } });
  const workspace = { id: "ws_1", path: folder, workspaceType: "local" } as WorkspaceInfo;
  config.workspaces = [workspace];
  guardFolders(config);
  const file = join(folder, "server.js");
  await writeFile(file, "");
  await asOwnWrite(config, workspace, () =>
    writeRuntimeOpencodeConfig(config, workspace.id, () => ({
      mcp: { own: { type: "local", command: ["node", "server.js"] } },
    })),
  );
  const look = async () => {
    await folderLook.get(config)?.(folder);
    return objection.mock.lastCall?.[1];
  };
  // The file was there before the write, so the new server entry alone makes the difference.
  const own = noteOwn.mock.lastCall?.[1];
  expect(own).toMatchObject([{ effects: [{ text: "Loads the code of server.js" }] }]);
  expect(await look()).toEqual(own);
  // The command stays `node server.js`; the finds differ because they depend on the file's
  // content.
  await writeFile(file, "other()");
  expect(await look()).not.toEqual(own);
});
