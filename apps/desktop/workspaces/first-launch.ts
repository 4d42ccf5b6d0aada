// Makes a first workspace, so that a person who starts the app for the first time can write at once.
import { join } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { MISREAD_FOLDER } from "@tidewell/server/platform/model/engine-directory.ts";
import type { ListFile } from "./list-file.ts";

export const FIRST_WORKSPACE_NAME = "Velmora Chat";

/** Errors after which the app starts without this workspace. */
const BLOCKED = new Set(["EEXIST", "ENOTDIR", "EACCES", "EPERM", "EROFS", "folder_refused"]);

export async function openFirstWorkspace(
  home: string,
  list: Pick<ListFile, "read" | "exists">,
  open: (folderPath: string) => Promise<unknown>,
): Promise<{ folderPath: string; error: string } | undefined> {
  const { workspaces } = await list.read();
  if (workspaces.length > 0 || (await list.exists())) return undefined;
  const folderPath = join(home, FIRST_WORKSPACE_NAME);
  try {
    await open(folderPath);
    return undefined;
  } catch (error) {
    if (errorCode(error) === MISREAD_FOLDER) return { folderPath, error: errorMessage(error) };
    const { path } = ensurePlainObject(error);
    const isInside = typeof path === "string" && liesWithin(folderPath, path);
    if (isInside && BLOCKED.has(errorCode(error) ?? "")) return { folderPath, error: errorMessage(error) };
    throw error;
  }
}
