// Finds a workspace's commands by the names under which the engine calls them. If two share a name, the engine silently
// keeps one of them. The files are read, and the engine isn't asked: it neither tells where a command comes from, nor
// knows of files written since it read them.
import { join } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { projectLevels } from "@tidewell/base/repository.ts";
import { ensurePlainObject, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir, resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { walkFolder } from "../files/walk.ts";
import { folderSettingsFiles } from "../records/engine-config-view.ts";
import { opencodeConfigPath } from "../records/files.ts";

/** Far larger than any prompt. */
export const MAX_COMMAND_BYTES = 4 * 1024 * 1024;
/** Limited, as a folder may hold more files than a process may have open. */
export const FILES_AT_A_TIME = 32;

/** Folders in which the engine looks for commands. */
const FOLDERS = ["command", "commands"];

/** The engine's own commands. Any other command with such a name silently replaces them. */
export const ENGINE_COMMANDS = ["init", "review"];

export interface NamedCommand {
  name: string;
  /** The file that contains the command. */
  path: string;
}

/**
 * Returns the commands of the workspace, of the folders above it and of the user, from Markdown files and from
 * settings.
 */
export async function namedCommands(workspaceRoot: string): Promise<NamedCommand[]> {
  const { levels } = await projectLevels(workspaceRoot);
  const ownFiles = [await opencodeConfigPath(workspaceRoot), ...(await folderSettingsFiles(workspaceRoot))];
  const places = [globalOpencodeConfigDir(), ...levels.map((level) => join(level, ".opencode"))];
  const found = await Promise.all<NamedCommand[]>([
    ...places.map((place) => commandsIn(place)),
    ...[resolveGlobalOpencodeConfigPath(), ...ownFiles].map(commandsInSettings),
  ]);
  return found.flat();
}

export interface CommandFile extends NamedCommand, Command {}

interface Command {
  data: JsonRecord;
  body: string;
}

/**
 * Reads the commands of a workspace, and of its repository around it. Of two with one name, the engine takes the outer.
 */
export async function commandsFor(workspaceRoot: string): Promise<CommandFile[]> {
  const { levels: all, repository } = await projectLevels(workspaceRoot);
  const levels = repository === undefined ? [workspaceRoot] : all;
  const found = await Promise.all(
    levels.map((level) => commandsIn(join(level, ".opencode"), repository ?? level)),
  );
  return [...new Map(found.flat().map((command) => [command.name, command])).values()];
}

/** Reads the commands of an engine's folder. The real files must lie within `within`. */
export async function commandsIn(place: string, within?: string): Promise<CommandFile[]> {
  const found = await Promise.all(FOLDERS.map((name) => commandsBelow(join(place, name), within)));
  return found.flat().sort((one, other) => (one.name < other.name ? -1 : 1));
}

async function commandsBelow(folder: string, within: string | undefined): Promise<CommandFile[]> {
  const { found } = await walkFolder(folder, { withLinks: true }).catch(() => ({ found: [] }));
  const files = found.filter(({ kind, path }) => kind === "file" && path.endsWith(".md"));
  const commands = await mapWithConcurrency(files, FILES_AT_A_TIME, async ({ path, isLink }) => {
    if (isLink && (await askFolder(join(folder, path))).isSilent) return [];
    const read = await readCommand(join(folder, path), within);
    // The name comes from the front matter, else from the path.
    return read.map((file) => ({ ...file, name: nonBlank(file.data.name) ?? path.slice(0, -".md".length) }));
  });
  return commands.flat();
}

/** Reads one file, or none if nobody may read it here. */
export async function readCommand(
  path: string,
  within: string | undefined,
): Promise<(Command & { path: string })[]> {
  try {
    const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_COMMAND_BYTES, within });
    return [{ path, ...parseCommand(text) }];
  } catch (error) {
    // The file may have been deleted since the folder was read.
    if (errorCode(error) !== "ENOENT") {
      const facts = { path, error: errorMessage(error) };
      console.warn("[tidewell:commands] Skipping unreadable command file", facts);
    }
    return [];
  }
}

/** Splits a command's text. If its front matter is malformed, all of it is the prompt, as for the engine. */
export function parseCommand(text: string): Command {
  try {
    return parseFrontmatter(text);
  } catch {
    return { data: {}, body: text };
  }
}

async function commandsInSettings(path: string): Promise<NamedCommand[]> {
  const settings = await readJsoncFile(path, {}).catch(() => undefined);
  const { command } = ensurePlainObject(settings?.data);
  return Object.keys(ensurePlainObject(command)).map((name) => ({ name, path }));
}
