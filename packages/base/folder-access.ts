// What a folder allows, asked before anything is done there.
import { access, constants, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { ApiError } from "./errors.ts";

/** Fails unless the folder is there: a slip in a typed path must not make a new one. */
export async function requireTypedFolder(path: string): Promise<void> {
  const found = await stat(path).catch(() => undefined);
  if (found?.isDirectory()) return;
  const words = found
    ? `${path} is a file. Choose the folder that it lies in.`
    : `There is no folder ${path}.`;
  throw new ApiError(400, "folder_not_found", words);
}

/** Whether a file can be taken out of its folder. */
export async function canRemove(path: string): Promise<boolean> {
  return access(dirname(path), constants.W_OK).then(
    () => true,
    () => false,
  );
}
