// Moves a file into a folder of the person, and never in the place of another file.
import { constants } from "node:fs";
import { copyFile, link, rm } from "node:fs/promises";
import { extname, join } from "node:path";
import { errorCode } from "./errors.ts";
import { ensureDir } from "./own-files.ts";

/** Returns the new path. If the name is taken, the file gets a number. */
export async function moveBeside(source: string, folder: string, name: string): Promise<string> {
  await ensureDir(folder);
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  for (let copy = 0; ; copy++) {
    const path = join(folder, copy === 0 ? name : `${stem} (${copy})${extension}`);
    try {
      // Both ways fail if a file of that name is already there.
      await link(source, path).catch((error) => {
        if (errorCode(error) === "EEXIST") throw error;
        return copyFile(source, path, constants.COPYFILE_EXCL);
      });
      await rm(source, { force: true });
      return path;
    } catch (error) {
      if (errorCode(error) !== "EEXIST" || copy === 9_999) throw error;
    }
  }
}
