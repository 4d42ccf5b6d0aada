// Slash commands: Markdown files whose front matter says which agent and model run them. Their body is the prompt.
import { readdir, rm, stat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { assertNameLength, canonicalPath, resolveWithinRoot } from "@tidewell/base/contain.ts";
import { ApiError, errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { changeFile, editTextFile, writeFileAtomic } from "@tidewell/base/files.ts";
import { buildFrontmatter, parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { fileTooLarge, ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import { projectCommandsDir } from "../records/files.ts";
import { commandsBelow, FILES_AT_A_TIME, MAX_COMMAND_BYTES } from "./command-names.ts";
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
  /** Repairs files of the old form when they are read. */
  repair?: boolean;
}

/** The change time of each file that was checked for repair, by folder and file. */
const inspected = new Map<string, Map<string, number>>();

/** Lists the commands. Those of a workspace must lie in the workspace, the user's own may lie anywhere. */
export async function listCommands(
  workspaceRoot: string,
  scope: CommandScope,
  { repair = true }: ListCommandsOptions = {},
): Promise<CommandItem[]> {
  const isGlobal = scope === "global";
  const folder = isGlobal ? join(globalOpencodeConfigDir(), "commands") : projectCommandsDir(workspaceRoot);
  const commands = await readCommandFiles(await commandPaths(folder), isGlobal ? undefined : workspaceRoot);
  if (repair) await repairAll(commands);
  return commands.map(({ path, data, body }) => ({
    ...data,
    name: basename(path, ".md"),
    description: typeof data.description === "string" ? data.description : "",
    template: body,
    model: data.model ?? null,
  }));
}

/** Returns the path of a command's file. Throws if the name or a linked folder leads elsewhere. */
export async function commandFilePath(workspaceRoot: string, name: string): Promise<string> {
  const fileName = sanitizeCommandName(name);
  validateCommandName(fileName);
  const folder = projectCommandsDir(workspaceRoot);
  await resolveWithinRoot(workspaceRoot, folder);
  assertNameLength(`${fileName}.md`);
  return join(folder, `${fileName}.md`);
}

export function commandText({ description, agent, model, subtask, template }: CommandInput): string {
  const fields = Object.entries({ description, agent, model, subtask }).filter(([, value]) => value != null);
  const body = template.endsWith("\n") ? template : `${template}\n`;
  return `${buildFrontmatter(Object.fromEntries(fields))}${body}`;
}

export async function upsertCommand(workspaceRoot: string, command: CommandInput): Promise<string> {
  const path = await commandFilePath(workspaceRoot, command.name);
  await resolveWithinRoot(workspaceRoot, path);
  const text = commandText(command);
  if (Buffer.byteLength(text) > MAX_COMMAND_BYTES) throw fileTooLarge(path, MAX_COMMAND_BYTES);
  await requireFreeName(workspaceRoot, path);
  await changeFile(path, () => writeFileAtomic(path, text));
  return path;
}

/** Refuses a name that a plugin's command has, as that would run instead. */
async function requireFreeName(workspaceRoot: string, path: string): Promise<void> {
  const name = basename(path, ".md");
  const folder = dirname(path);
  const rival = (await commandsBelow(folder)).find(
    (one) => one.name === name && dirname(one.path) !== folder,
  );
  if (!rival) return;
  const message = `There is a command /${name} already, in ${relative(workspaceRoot, rival.path)}. Take another name.`;
  throw new ApiError(409, "command_name_taken", message);
}

/** Deletes a command. If it is a link, only the link is deleted. */
export async function deleteCommand(workspaceRoot: string, name: string): Promise<void> {
  const path = await commandFilePath(workspaceRoot, name);
  await changeFile(path, () => rm(path, { force: true }));
}

/**
 * Repairs files of the old form, and returns whether there were any. Called with nearly every request, so only new or
 * changed files are read.
 */
export async function repairCommands(workspaceRoot: string): Promise<boolean> {
  const folder = projectCommandsDir(workspaceRoot);
  const paths = await commandPaths(folder);
  const changes = await mapWithConcurrency(paths, FILES_AT_A_TIME, async (path) => {
    const found = await stat(path).catch(() => undefined);
    return [path, found?.ctimeMs ?? 0] as const;
  });
  const known = inspected.get(folder);
  if (paths.length > 0) inspected.set(folder, new Map(changes));
  else inspected.delete(folder);
  const changed = changes.filter(([path, changedAt]) => known?.get(path) !== changedAt);
  return repairAll(
    await readCommandFiles(
      changed.map(([path]) => path),
      workspaceRoot,
    ),
  );
}

interface CommandFile {
  path: string;
  data: JsonRecord;
  body: string;
}

async function commandPaths(folder: string): Promise<string[]> {
  const names = (await readdir(folder).catch(ifMissing)) ?? [];
  return names
    .filter((name) => name.endsWith(".md"))
    .sort()
    .map((name) => join(folder, name));
}

async function readCommandFiles(paths: readonly string[], within?: string): Promise<CommandFile[]> {
  const read = (path: string) => readCommandFile(path, within);
  const commands = await mapWithConcurrency(paths, FILES_AT_A_TIME, read);
  return commands.filter((command) => command !== undefined);
}

async function readCommandFile(path: string, within?: string): Promise<CommandFile | undefined> {
  try {
    const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_COMMAND_BYTES, within });
    return { path, ...parseFrontmatter(text) };
  } catch (error) {
    // The file was deleted since the folder was read.
    if (errorCode(error) === "ENOENT") return undefined;
    console.warn("[tidewell:commands] Skipping unreadable command file", {
      path,
      error: errorMessage(error),
    });
    return undefined;
  }
}

/** Repairs files with "model: null", which the engine refuses. Returns whether there were any. */
async function repairAll(commands: readonly CommandFile[]): Promise<boolean> {
  const old = commands.filter(({ data }) => data.model === null);
  const repaired = await mapWithConcurrency(old, FILES_AT_A_TIME, ({ path }) => repairCommand(path));
  return repaired.includes(true);
}

/** Repairs one file. A read-only one stays as it is, which is no reason to refuse the workspace. */
async function repairCommand(path: string): Promise<boolean> {
  try {
    // Don't repair through a link, as its target may belong to somebody else.
    const ownPlace = join(await canonicalPath(dirname(path)), basename(path));
    if ((await canonicalPath(path)) !== ownPlace) return false;
    return await editTextFile(path, withoutNullModel, { maxBytes: MAX_COMMAND_BYTES });
  } catch (error) {
    console.warn("[tidewell:commands] Old command file not repaired", { path, error: errorMessage(error) });
    return false;
  }
}

const NULL_MODEL = /^model[ \t]*:[ \t]*(?:null|~)?[ \t]*(#.*)?(\r?\n)/m;

/** Removes the null model and leaves every other byte. Returns undefined if the model can't be removed by itself. */
function withoutNullModel(text: string | undefined): string | undefined {
  if (text === undefined) return undefined;
  const old = parseFrontmatter(text);
  const { model, ...kept } = old.data;
  if (model !== null) return undefined;
  const isResult = (edited: string) => isDeepStrictEqual(parseFrontmatter(edited), { ...old, data: kept });
  const withoutLine = text.replace(NULL_MODEL, (_line, comment, end) => (comment ? comment + end : ""));
  // If the model was the only line, leave an empty one. Without it, the block would be no front matter any more.
  return [withoutLine, text.replace(NULL_MODEL, "$2")].find(isResult);
}
