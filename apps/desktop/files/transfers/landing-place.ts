// The place where a download appears: directly in a workspace's folder, under a name that nobody uses yet. Other
// programs may put links and folders there at any moment.
import { constants, type Stats } from "node:fs";
import { copyFile, link, lstat, realpath, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { shortId } from "@tidewell/base/digests.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { changeFile } from "@tidewell/base/files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { TransferError } from "./transfer-error.ts";

export interface LandingPlace {
  path: string;
  /** Puts the finished file at its destination in one step. */
  land(file: string, signal: AbortSignal): Promise<void>;
}

export async function openLandingPlace(
  destination: string,
  authorizedRoots: readonly string[],
): Promise<LandingPlace> {
  const path = resolve(destination);
  const folder = dirname(path);
  const roots = authorizedRoots.map((root) => resolve(root));
  if (!isAbsolute(destination) || !roots.includes(folder)) {
    const isNested = isAbsolute(destination) && roots.some((root) => path !== root && liesWithin(root, path));
    throw isNested
      ? new TransferError(
          "nested-destination",
          "A file can only be put directly inside a workspace's folder.",
        )
      : new TransferError("unauthorized-path", "The file's place lies in none of your workspaces.");
  }
  const identity = await identify(folder);
  if (!identity) throw new TransferError("unauthorized-path", "The workspace's folder is missing.");
  await requireNothingAt(path);
  const requireSameFolder = async () => {
    if ((await identify(folder)) !== identity) throw placeChanged();
  };
  return {
    path,
    land: (file, signal) =>
      changeFile(path, async () => {
        await requireSameFolder();
        const beside = join(folder, `.download-${shortId()}.tmp`);
        try {
          await moveFile(file, beside);
          signal.throwIfAborted();
          const own = await lstat(beside);
          await appear(beside, path);
          await requireSameFolder().catch(async (error) => {
            // Another folder may have taken the workspace's place meanwhile. The file must not stay there.
            if (isSameFile(own, await lstat(path).catch(ifMissing))) await rm(path);
            throw error;
          });
        } finally {
          await rm(beside, { force: true });
        }
      }),
  };
}

/** Returns the folder's identity, or undefined if there is no folder. */
async function identify(folder: string): Promise<string | undefined> {
  try {
    const [real, found] = await Promise.all([realpath(folder), stat(folder)]);
    return found.isDirectory() ? `${found.dev} ${found.ino} ${real}` : undefined;
  } catch {
    return undefined;
  }
}

async function requireNothingAt(path: string): Promise<void> {
  const found = await lstat(path).catch(ifMissing);
  if (!found) return;
  throw found.isSymbolicLink()
    ? new TransferError("symlink-path", `A link stands at ${path}.`)
    : new TransferError("destination-exists", `${basename(path)} already exists.`);
}

async function moveFile(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    // EXDEV: the destination lies on another disk, so the file has to be copied.
    if (errorCode(error) !== "EXDEV") throw error;
    await copyFile(from, to, constants.COPYFILE_EXCL);
  }
}

/** Gives the file its final name with a hard link, which never replaces anything and follows no link. */
async function appear(file: string, path: string): Promise<void> {
  try {
    await link(file, path);
  } catch (error) {
    await requireNothingAt(path);
    if (errorCode(error) === "EEXIST") throw error;
    // Some disks have no hard links.
    await rename(file, path);
  }
}

function isSameFile(one: Stats, other: Stats | undefined): boolean {
  return one.ino === other?.ino && one.dev === other.dev;
}

function placeChanged(): TransferError {
  return new TransferError("path-changed", "The workspace's folder has changed meanwhile.");
}
