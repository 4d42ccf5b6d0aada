// Slash commands: Markdown files whose front matter says who runs them, and whose body is the prompt.
import { readdir, readFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import { errorCode, errorMessage } from "../base/errors.ts";
import { writeFileAtomic } from "../base/files.ts";
import type { JsonRecord } from "../base/util.ts";
import { projectCommandsDir } from "./files.ts";
import { buildFrontmatter, parseFrontmatter } from "./front-matter.ts";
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
  description?: string;
  agent?: string;
  model?: string | null;
  subtask?: boolean;
}

export interface ListCommandsOptions {
  /** Rewrite files of the old form that are met. */
  repair?: boolean;
}

export async function listCommands(
  workspaceRoot: string,
  scope: CommandScope,
  { repair = true }: ListCommandsOptions = {},
): Promise<CommandItem[]> {
  const folder = scope === "global" ? globalCommandsDir() : projectCommandsDir(workspaceRoot);
  const commands = await readCommandFiles(folder);
  if (repair) for (const command of commands) await repairCommand(command);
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
  await writeFileAtomic(
    path,
    `${buildFrontmatter(Object.fromEntries(fields))}${template.replace(/\n*$/, "\n")}`,
  );
  return path;
}

export async function deleteCommand(workspaceRoot: string, name: string): Promise<void> {
  await rm(commandFilePath(workspaceRoot, name), { force: true });
}

/** True when a file of the old form was rewritten. */
export async function repairCommands(workspaceRoot: string): Promise<boolean> {
  let changed = false;
  for (const command of await readCommandFiles(projectCommandsDir(workspaceRoot))) {
    if (await repairCommand(command)) changed = true;
  }
  return changed;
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
    const { data, body } = parseFrontmatter(await readFile(path, "utf8"));
    return { path, data, body };
  } catch (error) {
    console.warn("[tidewell:commands] Skipping unreadable command file", {
      path,
      error: errorMessage(error),
    });
    return undefined;
  }
}

/** Old files say "model: null", which the engine does not take. */
async function repairCommand({ path, data, body }: CommandFile): Promise<boolean> {
  if (data.model !== null) return false;
  const { model: _model, ...kept } = data;
  await writeFileAtomic(path, `${buildFrontmatter(kept)}${body}`);
  return true;
}
