// Slash commands: Markdown files whose front matter says who runs them, and whose body is the prompt.
import { readdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import { errorCode, errorMessage } from "../../platform/base/errors.ts";
import { writeFileAtomic } from "../../platform/base/files.ts";
import { buildFrontmatter, parseFrontmatter } from "../../platform/base/front-matter.ts";
import { KeyedChain } from "../../platform/base/keyed-chain.ts";
import type { JsonRecord } from "../../platform/base/util.ts";
import { readBoundedRegularTextFile } from "../../platform/store/jsonc.ts";
import { projectCommandsDir } from "../records/files.ts";
import { sanitizeCommandName, validateCommandName } from "./validators.ts";

export type CommandScope = "workspace" | "global";

export interface CommandItem extends JsonRecord {
  name: string;
  description: string;
  template: string;
  model: unknown;
}

export interface CommandInput {
  name: string;
  template: string;
  description?: string | undefined;
  agent?: string | undefined;
  model?: string | null | undefined;
  subtask?: boolean | undefined;
}

export interface ListCommandsOptions {
  /** Rewrite files of the old form that are met. */
  repair?: boolean;
}

/** Far above any prompt: a link to a device must not hold up every request for the workspace. */
const MAX_COMMAND_BYTES = 4 * 1024 * 1024;

/** By file: a repair must neither undo a write nor bring back a file that was deleted meanwhile. */
const changes = new KeyedChain();

export async function listCommands(
  workspaceRoot: string,
  scope: CommandScope,
  { repair = true }: ListCommandsOptions = {},
): Promise<CommandItem[]> {
  const folder = scope === "global" ? globalCommandsDir() : projectCommandsDir(workspaceRoot);
  const commands = await readCommandFiles(folder);
  if (repair) await repairAll(commands);
  return commands.map(({ path, data, body }) => ({
    ...data,
    name: basename(path, ".md"),
    description: typeof data.description === "string" ? data.description : "",
    template: body,
    model: data.model ?? null,
  }));
}

/** Where the command of that name lies; a name that could lead elsewhere is refused. */
export function commandFilePath(workspaceRoot: string, name: string): string {
  const fileName = sanitizeCommandName(name);
  validateCommandName(fileName);
  return join(projectCommandsDir(workspaceRoot), `${fileName}.md`);
}

export async function upsertCommand(workspaceRoot: string, command: CommandInput): Promise<string> {
  const path = commandFilePath(workspaceRoot, command.name);
  const { description, agent, model, subtask, template } = command;
  const fields = Object.entries({ description, agent, model, subtask }).filter(([, value]) => value != null);
  const body = template.endsWith("\n") ? template : `${template}\n`;
  const text = `${buildFrontmatter(Object.fromEntries(fields))}${body}`;
  await changes.run(path, () => writeFileAtomic(path, text));
  return path;
}

export async function deleteCommand(workspaceRoot: string, name: string): Promise<void> {
  const path = commandFilePath(workspaceRoot, name);
  await changes.run(path, () => rm(path, { force: true }));
}

/** True when a file of the old form was rewritten. */
export async function repairCommands(workspaceRoot: string): Promise<boolean> {
  return repairAll(await readCommandFiles(projectCommandsDir(workspaceRoot)));
}

interface CommandFile {
  path: string;
  data: JsonRecord;
  body: string;
}

function globalCommandsDir(): string {
  return join(globalOpencodeConfigDir(), "commands");
}

async function readCommandFiles(folder: string): Promise<CommandFile[]> {
  const names = await readdir(folder).catch((error: unknown) => {
    if (errorCode(error) === "ENOENT" || errorCode(error) === "ENOTDIR") return [];
    throw error;
  });
  const files = names.filter((name) => name.endsWith(".md")).sort();
  const commands = await Promise.all(files.map((name) => readCommandFile(join(folder, name))));
  return commands.filter((command) => command !== undefined);
}

async function readCommandFile(path: string): Promise<CommandFile | undefined> {
  try {
    const { data, body } = parseFrontmatter(
      await readBoundedRegularTextFile(path, { maxBytes: MAX_COMMAND_BYTES }),
    );
    return { path, data, body };
  } catch (error) {
    console.warn("[tidewell:commands] Skipping unreadable command file", {
      path,
      error: errorMessage(error),
    });
    return undefined;
  }
}

/** Old files say "model: null", which the engine does not take. True when one was rewritten. */
async function repairAll(commands: readonly CommandFile[]): Promise<boolean> {
  const old = commands.filter(({ data }) => data.model === null);
  const repaired = await Promise.all(old.map(({ path }) => changes.run(path, () => repairCommand(path))));
  return repaired.includes(true);
}

/** A file that cannot be written stays as it is: that is no reason to refuse the workspace. */
async function repairCommand(path: string): Promise<boolean> {
  const command = await readCommandFile(path);
  if (command?.data.model !== null) return false;
  const { model: _model, ...kept } = command.data;
  try {
    await writeFileAtomic(path, `${buildFrontmatter(kept)}${command.body}`);
    return true;
  } catch (error) {
    console.warn("[tidewell:commands] Old command file not repaired", { path, error: errorMessage(error) });
    return false;
  }
}
