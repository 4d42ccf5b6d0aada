// Folders that are kept for conversations. A folder that several conversations share is removed with the last of them.
import { readdir, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ensureDir } from "./own-files.ts";

const SAFE_ID = /^[\w-]{1,100}$/;

/** Notes that the conversation has the folder, and makes the folder if it is missing. */
export async function noteConversation(folder: string, conversation: string): Promise<void> {
  if (!SAFE_ID.test(conversation)) throw new Error("No conversation has such an id");
  await ensureDir(notesIn(folder), 0o700);
  await writeFile(noteOf(folder, conversation), "", { mode: 0o600 });
}

/** Returns when this was noted last, in milliseconds. */
export async function lastNoted(folder: string, conversation: string): Promise<number> {
  return (await stat(noteOf(folder, conversation))).mtimeMs;
}

export function conversationsOf(folder: string): Promise<string[]> {
  return readdir(notesIn(folder)).catch(() => []);
}

/**
 * Removes the notes of conversations that are over from the folders in `parent`. A folder that no conversation has any
 * more is deleted, unless `stays` keeps it.
 */
export async function releaseFolders(
  parent: string,
  isOver: (folder: string, conversation: string) => boolean | Promise<boolean>,
  stays: (folder: string) => Promise<boolean> = async () => false,
): Promise<void> {
  for (const name of await readdir(parent).catch(() => [])) {
    const folder = join(parent, name);
    const over: string[] = [];
    for (const one of await conversationsOf(folder)) if (await isOver(folder, one)) over.push(one);
    // A folder that never had a conversation stays: its conversation may be about to begin.
    if (over.length === 0) continue;
    for (const one of over) await rm(noteOf(folder, one), { force: true });
    // Look again, as others may end at the same time.
    const isFree = (await conversationsOf(folder)).length === 0 && !(await stays(folder));
    if (isFree) await rm(folder, { recursive: true, force: true });
  }
}

const notesIn = (folder: string) => join(folder, "conversations");
const noteOf = (folder: string, conversation: string) => join(notesIn(folder), conversation);
