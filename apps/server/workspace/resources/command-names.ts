// The names by which the engine calls a workspace's commands. Of two with one name it silently keeps either. The files
// are asked, not the engine: it doesn't say where a command comes from, nor knows what was written since it read them.
import { join } from "node:path";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir, resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { walkFolder } from "../files/walk.ts";
import { opencodeConfigPath } from "../records/files.ts";
import { projectLevels } from "./skills.ts";

/** Far above any prompt. */
export const MAX_COMMAND_BYTES = 4 * 1024 * 1024;
/** A folder may hold more files than a process may have open. */
export const FILES_AT_A_TIME = 32;

/** The engine's own. Any command of these names silently takes their place. */
export const ENGINE_COMMANDS = ["init", "review"];

export interface NamedCommand {
  name: string;
  /** The file that holds it. */
  path: string;
}

/** Those of the workspace, of the folders above it and of the user, in files of their own or in settings. */
export async function namedCommands(workspaceRoot: string): Promise<NamedCommand[]> {
  const { levels } = await projectLevels(workspaceRoot);
  const places = [globalOpencodeConfigDir(), ...levels.map((level) => join(level, ".opencode"))];
  const found = await Promise.all([
    ...places.flatMap((place) => ["command", "commands"].map((name) => commandsBelow(join(place, name)))),
    ...[resolveGlobalOpencodeConfigPath(), await opencodeConfigPath(workspaceRoot)].map(commandsInSettings),
  ]);
  return found.flat();
}

/** Each is called as its front matter says, else by its path. */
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
