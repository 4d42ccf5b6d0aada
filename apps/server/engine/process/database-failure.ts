// Explains why an engine can't use its database. The engine keeps all conversations in this one file, and doesn't start
// without it, but only prints SQLite's own message.
import { statfsSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { stripVTControlCharacters } from "node:util";
import { ApiError } from "@tidewell/base/errors.ts";
import { opencodeDatabasePath } from "@tidewell/paths";

export const DAMAGED_CONVERSATIONS = "conversations_damaged";
const DISK_FULL = "disk_full";
/** The least room for a step of a conversation, which changes some pages of the file and adds as much to its log. */
const NEEDED_BYTES = 1_000_000;

const SIGNS: readonly (readonly [signs: RegExp, code: string, words: (file: string) => string])[] = [
  [
    /file is not a database|disk image is malformed/,
    DAMAGED_CONVERSATIONS,
    (file) =>
      `The file with all conversations, ${file}, is damaged. Move it away, with all files beside it whose names ` +
      "begin like its own, and put back all of those from a backup; or begin without conversations.",
  ],
  [
    /disk is full|disk I\/O error|ENOSPC|no space left/i,
    DISK_FULL,
    (file) => `The engine can't start, as the disk of ${file} is full. Make room and start again.`,
  ],
  [
    // "Failed query: PRAGMA" is all that the engine prints about a file that it may only read.
    /readonly database|unable to open database file|Failed query: PRAGMA/,
    "file_not_permitted",
    (file) =>
      isFolder(file)
        ? `The engine can't start, as a folder stands where its file ${file} should be. Move that folder away.`
        : `The engine can't start, as it may not write to ${file}. Change the permissions of that file.`,
  ],
];

class DatabaseFailure extends Error {
  readonly code: string;
  readonly path: string;

  constructor(code: string, path: string, message: string) {
    super(message);
    this.code = code;
    this.path = path;
  }
}

/**
 * Finds the failure in the output of an engine that has ended. `env` is the engine's environment. Returns undefined if
 * the engine ended for another reason.
 */
export function databaseFailure(output: string, env: NodeJS.ProcessEnv): DatabaseFailure | undefined {
  const file = databaseOf(env);
  const failed = SIGNS.find(([signs]) => signs.test(output));
  // Look at the disk, too: on a full one, SQLite may say that it can't open or write the file.
  const sign = failed && isDiskFull(file) ? SIGNS.find(([, code]) => code === DISK_FULL) : failed;
  if (!sign) return undefined;
  const [, code, words] = sign;
  return new DatabaseFailure(code, file, `${words(file)}\n${stripVTControlCharacters(output).trim()}`);
}

/**
 * Throws if the disk is full. Called before a message goes to an engine, which would accept the message and then lose
 * it.
 */
export function requireDiskRoom(env: NodeJS.ProcessEnv = process.env): void {
  const file = databaseOf(env);
  if (!isDiskFull(file)) return;
  const words = `The disk with your conversations, that of ${file}, is full. Make room, then try again.`;
  throw new ApiError(507, DISK_FULL, words);
}

function databaseOf(env: NodeJS.ProcessEnv): string {
  return opencodeDatabasePath({ env, homeDir: env.HOME || undefined });
}

function isDiskFull(file: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(dirname(file));
    return bavail * bsize < NEEDED_BYTES;
  } catch {
    return false;
  }
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}
