// Finds the names by which the engine calls a workspace's commands. If two share a name, the engine silently keeps one
// of them. The files are read, and the engine isn't asked: it neither tells where a command comes from, nor knows of
// files written since it read them.
import { join } from "node:path";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir, resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { walkFolder } from "../files/walk.ts";
import { keptSettingsFiles } from "../records/engine-config-view.ts";
import { opencodeConfigPath } from "../records/files.ts";
import { projectLevels } from "./skills.ts";

/** Far larger than any prompt. */
export const MAX_COMMAND_BYTES = 4 * 1024 * 1024;
/** Limited, as a folder may hold more files than a process may have open. */
export const FILES_AT_A_TIME = 32;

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
  const ownFiles = [await opencodeConfigPath(workspaceRoot), ...(await keptSettingsFiles(workspaceRoot))];
  const places = [globalOpencodeConfigDir(), ...levels.map((level) => join(level, ".opencode"))];
  const found = await Promise.all([
    ...places.flatMap((place) => ["command", "commands"].map((name) => commandsBelow(join(place, name)))),
    ...[resolveGlobalOpencodeConfigPath(), ...ownFiles].map(commandsInSettings),
  ]);
  return found.flat();
}

/** Returns the commands in a folder. The name comes from the front matter, else from the path. */
export async function commandsBelow(folder: string): Promise<NamedCommand[]> {
  const { found } = await walkFolder(folder).catch(() => ({ found: [] }));
  const files = found.filter(({ kind, path }) => kind === "file" && path.endsWith(".md"));
  return mapWithConcurrency(files, FILES_AT_A_TIME, async (file) => {
    const path = join(folder, file.path);
    const own = await readBoundedRegularTextFile(path, { maxBytes: MAX_COMMAND_BYTES })
      .then((text) => nonBlank(parseFrontmatter(text).data.name))
      .catch(() => undefined);
    return { name: own ?? file.path.slice(0, -".md".length), path };
  });
}

async function commandsInSettings(path: string): Promise<NamedCommand[]> {
  const settings = await readJsoncFile(path, {}).catch(() => undefined);
  const { command } = ensurePlainObject(settings?.data);
  return Object.keys(ensurePlainObject(command)).map((name) => ({ name, path }));
}
