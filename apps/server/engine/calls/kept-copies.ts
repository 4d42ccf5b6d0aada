// Copies of files that were attached from elsewhere. They may be private, and the workspace's folder may belong to
// others, so they lie in the person's own data folder. Each has a folder of its own there:
//   copy/<name>     the file, on which the agent may work
//   original        the path of the file that the person has chosen; a link would let the agent through to it
//   state           what "copy" held at the beginning
//   conversations/  the conversations that have it
import { existsSync, realpathSync } from "node:fs";
import {
  chmod,
  lstat,
  mkdir,
  readdir,
  readFile,
  realpath,
  rm,
  stat,
  symlink,
  writeFile,
} from "node:fs/promises";
import { basename, dirname, isAbsolute, join, parse, resolve, sep } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { liesWithin } from "@tidewell/base/contain.ts";
import { conversationsOf, noteConversation, releaseFolders } from "@tidewell/base/conversation-folders.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { portableFileName } from "@tidewell/base/file-name.ts";
import { ensureDir, exists } from "@tidewell/base/own-files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { conversationFilesDir, workspaceConversationFilesDir } from "@tidewell/paths";

const COPY = "copy";
const ORIGINAL = "original";
const STATE = "state";

/** Makes the folder for all copies of a workspace. */
export async function makeCopiesFolder(workspaceRoot: string): Promise<string> {
  const folder = workspaceConversationFilesDir(workspaceRoot);
  await ensureDir(folder, 0o700);
  // A search from outside, as in the home folder, passes over all copies; one in here finds them.
  await writeFile(join(dirname(folder), ".ignore"), "*\n", { mode: 0o600 });
  await writeFile(join(folder, ".ignore"), "!*\n", { mode: 0o600 });
  return folder;
}

/**
 * Lets a workspace keep its copies when its folder was moved and a link was left in its place. The name of the folder
 * for copies comes from the workspace's path, so the new name becomes a link to the old folder.
 */
export async function keepCopiesOfMoved(workspaceRoot: string, namedPath: string): Promise<void> {
  const before = workspaceConversationFilesDir(namedPath);
  if (await exists(before)) await symlink(basename(before), workspaceConversationFilesDir(workspaceRoot));
}

export interface NewCopy {
  name: string;
  /** Writes the file at this path. */
  bring: (path: string) => Promise<void>;
  /** The path of the file that the person has chosen, if it lies on this computer. */
  original?: string | undefined;
}

/** Keeps a copy, and returns its path. */
export async function addCopy(
  workspaceRoot: string,
  { name, bring, original = "" }: NewCopy,
): Promise<string> {
  const folder = await makeFolderByTime(await makeCopiesFolder(workspaceRoot));
  try {
    const path = await fill(folder, name, bring);
    if (isAbsolute(original)) {
      await writeFile(join(folder, ORIGINAL), original, { mode: 0o600 });
      await takeMode(path, original);
    }
    return path;
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

/**
 * Gives a copy the mode of the person's file. The folder around it is private, but programs take the mode along when
 * they copy a file, and colleagues should be able to read what the agent puts into a shared folder.
 */
async function takeMode(copy: string, original: string): Promise<void> {
  if ((await askFolder(dirname(original))).isSilent) return;
  const chosen = await stat(original).catch(() => undefined);
  if (chosen?.isFile()) await chmod(copy, (chosen.mode & 0o777) | 0o600);
}

/** Keeps the content of a message's part, unless that was done before. Returns the copy's path. */
export async function addContent(
  workspaceRoot: string,
  part: { id: string; name: string; content: Uint8Array },
): Promise<string> {
  const folder = join(await makeCopiesFolder(workspaceRoot), portableFileName(part.id));
  const path = join(folder, COPY, portableFileName(part.name));
  if (await exists(join(folder, STATE))) return path;
  await ensureDir(folder, 0o700);
  return fill(folder, part.name, (place) => writeFile(place, part.content));
}

async function fill(folder: string, name: string, bring: NewCopy["bring"]): Promise<string> {
  await ensureDir(join(folder, COPY), 0o700);
  const path = join(folder, COPY, portableFileName(name));
  await bring(path);
  await writeFile(join(folder, STATE), await stateOf(folder), { mode: 0o600 });
  return path;
}

/** Makes a folder whose name no other copy ever has, as the names of results contain it. */
async function makeFolderByTime(parent: string): Promise<string> {
  // Swedish dates are those of ISO 8601, in local time.
  const time = new Date().toLocaleString("sv").replace(" ", "-").replaceAll(":", "");
  for (let count = 1; ; count++) {
    const folder = join(parent, count === 1 ? time : `${time}-${count}`);
    try {
      await mkdir(folder, { mode: 0o700 });
      return folder;
    } catch (error) {
      if (errorCode(error) !== "EEXIST") throw error;
    }
  }
}

/** Notes that a conversation has the file at this path, if it is a copy. */
export async function noteCopy(workspaceRoot: string, path: string, conversation: string): Promise<void> {
  const folder = folderOf(workspaceRoot, path);
  if (folder && (await exists(folder))) await noteConversation(folder, conversation);
}

/** Gives a copy of a conversation the files of that conversation, too. */
export async function shareCopies(workspaceRoot: string, from: string, to: string): Promise<void> {
  for (const folder of await foldersOf(workspaceRoot, from)) await noteConversation(folder, to);
}

/** Removes a copy that was never sent. One with work of the agent's has outlasted its conversation, and stays. */
export async function removeUnsentCopy(workspaceRoot: string, path: string): Promise<void> {
  const folder = folderOf(workspaceRoot, path);
  if (!folder || (await conversationsOf(folder)).length > 0 || (await isChanged(folder))) return;
  await rm(folder, { recursive: true, force: true });
}

/** Removes what is kept for these conversations alone. Copies with work of the agent's stay. */
export async function forgetCopies(workspaceRoot: string, conversations: readonly string[]): Promise<void> {
  const folder = workspaceConversationFilesDir(workspaceRoot);
  await releaseFolders(folder, (_, one) => conversations.includes(one), isChanged);
}

/** Returns the folders of the copies that will stay when the conversation is deleted. */
export async function changedCopies(workspaceRoot: string, conversation: string): Promise<string[]> {
  const changed: string[] = [];
  for (const folder of await foldersOf(workspaceRoot, conversation)) {
    if (await isChanged(folder)) changed.push(join(folder, COPY));
  }
  return changed;
}

/** Returns the paths of all copies that a conversation has. */
export async function copiesOf(workspaceRoot: string, conversation: string): Promise<string[]> {
  const copies = (await foldersOf(workspaceRoot, conversation)).map(async (folder) => {
    const names = await readdir(join(folder, COPY)).catch(() => []);
    return names.map((name) => join(folder, COPY, name));
  });
  return (await Promise.all(copies)).flat();
}

/**
 * Returns the path for what becomes of a copy: in the workspace, where the person looks for it, and with a name that no
 * other file has. Returns undefined for any other path.
 */
export function placeForResult(path: string, workspaceRoot: string): string | undefined {
  const folder = folderOf(workspaceRoot, path);
  if (!folder) return undefined;
  const { name, ext } = parse(path);
  return join(workspaceRoot, portableFileName(`${name} (${basename(folder)})${ext}`));
}

/** Returns the real folder around the copy at this path, where links may not lead out. Undefined for any other path. */
export async function realFolderOfCopy(workspaceRoot: string, path: string): Promise<string | undefined> {
  const folder = folderOf(workspaceRoot, path);
  return folder && realpath(join(folder, COPY)).catch(ifMissing);
}

/**
 * Returns the file to open for the path of a copy. If that names "original" in place of "copy", it is the person's own
 * file as long as that exists. Returns undefined for any other path. Throws if the file's drive hangs.
 */
export async function attachedFile(named: string): Promise<string | undefined> {
  const path = resolve(named);
  const place = dirname(path);
  const isKept = [COPY, ORIGINAL].includes(basename(place)) && liesWithin(conversationFilesDir(), place);
  if (!isKept) return undefined;
  const copy = join(dirname(place), COPY, basename(path));
  const file = basename(place) === ORIGINAL ? await readFile(place, "utf8").catch(() => copy) : copy;
  if ((await askFolder(dirname(file))).isSilent) throw new Error(`The drive with ${file} doesn't answer.`);
  return (await exists(file)) ? file : copy;
}

/** Returns the folder of the copy at this path. Undefined if the path is none of a copy. */
function folderOf(workspaceRoot: string, path: string): string | undefined {
  const all = workspaceConversationFilesDir(workspaceRoot);
  // A workspace that was moved has copies under its former name, too.
  for (const place of [all, existsSync(all) ? realpathSync(all) : all]) {
    // Links may lead to the data folder, so only the part from its last, unmistakable name on counts.
    const [, below = ""] = resolve(path).split(sep + basename(place) + sep);
    const [folder = "", copy, name] = below.split(sep);
    if (copy === COPY && name) return join(all, folder);
  }
  return undefined;
}

async function foldersOf(workspaceRoot: string, conversation: string): Promise<string[]> {
  const all = workspaceConversationFilesDir(workspaceRoot);
  const found: string[] = [];
  for (const name of await readdir(all).catch(() => [])) {
    const folder = join(all, name);
    if ((await conversationsOf(folder)).includes(conversation)) found.push(folder);
  }
  return found.sort();
}

async function isChanged(folder: string): Promise<boolean> {
  const before = await readFile(join(folder, STATE), "utf8").catch(() => undefined);
  return before !== undefined && before !== (await stateOf(folder));
}

/** Describes the files by their times in seconds, as backups keep no finer ones. */
async function stateOf(folder: string): Promise<string> {
  const names = (await readdir(join(folder, COPY)).catch(() => [])).sort();
  const facts = names.map(async (name) => {
    const { mtimeMs, size } = await lstat(join(folder, COPY, name));
    return [name, Math.floor(mtimeMs / 1000), size];
  });
  return JSON.stringify(await Promise.all(facts));
}
