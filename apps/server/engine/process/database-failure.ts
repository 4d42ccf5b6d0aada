// The engine keeps all conversations in one file, and doesn't start without it. It only says what SQLite says.
import { statSync } from "node:fs";
import { stripVTControlCharacters } from "node:util";
import { opencodeDatabasePath } from "@tidewell/paths";

export const DAMAGED_CONVERSATIONS = "conversations_damaged";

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
    "disk_full",
    (file) => `The engine can't start, as the disk of ${file} is full. Make room and start again.`,
  ],
  [
    // The last of them is all that it says of a file that can only be read.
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

/** From what an engine has printed before it ended, and its environment; nothing when it ended for another reason. */
export function databaseFailure(output: string, env: NodeJS.ProcessEnv): DatabaseFailure | undefined {
  const [, code, words] = SIGNS.find(([signs]) => signs.test(output)) ?? [];
  if (!code || !words) return undefined;
  const file = opencodeDatabasePath({ env, homeDir: env.HOME || undefined });
  return new DatabaseFailure(code, file, `${words(file)}\n${stripVTControlCharacters(output).trim()}`);
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}
