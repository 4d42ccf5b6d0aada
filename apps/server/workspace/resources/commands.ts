// Slash commands: Markdown files whose front matter says which agent and model run them. Their body is the prompt.
import { readdir, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { assertNameLength, canonicalPath, liesWithin, resolveWithinRoot } from "@tidewell/base/contain.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { changeFile, editTextFile, writeFileAtomic } from "@tidewell/base/files.ts";
import { buildFrontmatter, changeFrontmatter, parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { fileTooLarge, ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import { projectCommandsDir } from "../records/files.ts";
import {
  type CommandFile,
  commandsFor,
  commandsIn,
  FILES_AT_A_TIME,
  MAX_COMMAND_BYTES,
  parseCommand,
  readCommand,
} from "./command-names.ts";
import { fileInTheWay, sanitizeCommandName, validateCommandName } from "./validators.ts";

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

/** Lists the commands. Those of a workspace must lie there or in its repository, the user's own may lie anywhere. */
export async function listCommands(
  workspaceRoot: string,
  scope: CommandScope,
  { repair = true }: ListCommandsOptions = {},
): Promise<CommandItem[]> {
  const commands =
    scope === "global" ? await commandsIn(globalOpencodeConfigDir()) : await commandsFor(workspaceRoot);
  // Files of the folders above are only read.
  const isOpened = ({ path }: CommandFile) => scope === "global" || liesWithin(workspaceRoot, path);
  if (repair) await repairAll(commands.filter(isOpened));
  return commands.map(({ name, data, body }) => ({
    ...data,
    name,
    description: typeof data.description === "string" ? data.description : "",
    template: body,
    model: data.model ?? null,
  }));
}

/** Returns the path of a command's file, or of a new one. Throws if the name or a linked folder leads elsewhere. */
export async function commandFilePath(workspaceRoot: string, name: string): Promise<string> {
  const fileName = sanitizeCommandName(name);
  const folder = projectCommandsDir(workspaceRoot);
  await resolveWithinRoot(workspaceRoot, folder);
  const known = (await commandsFor(workspaceRoot)).find((one) => one.name === fileName);
  if (known && !liesWithin(workspaceRoot, known.path)) {
    const message = `This command belongs to a folder above. Open that one to change ${known.path}.`;
    throw new ApiError(409, "command_of_repository", message);
  }
  if (known) return known.path;
  validateCommandName(fileName);
  assertNameLength(`${fileName}.md`);
  const path = join(folder, `${fileName}.md`);
  if (await exists(path)) throw fileInTheWay(workspaceRoot, path);
  return path;
}

/** Returns the text that a command's file will have. What else stands there stays as it is. */
export async function commandText(path: string, command: CommandInput): Promise<string> {
  const { template, description, agent, model, subtask } = command;
  const fields = { description, agent, model: model ?? undefined, subtask };
  const before = await readBoundedRegularTextFile(path, { maxBytes: MAX_COMMAND_BYTES }).catch(ifMissing);
  const { body } = before === undefined ? { body: "\n" } : parseCommand(before);
  const text = body.endsWith("\n") && !template.endsWith("\n") ? `${template}\n` : template;
  if (before === undefined) {
    const given = Object.entries(fields).filter(([, value]) => value !== undefined);
    return buildFrontmatter(Object.fromEntries(given)) + text;
  }
  const head = changeFrontmatter(before.slice(0, before.length - body.length), fields);
  return head + (body.includes("\r\n") ? text.replace(/\r?\n/g, "\r\n") : text);
}

export async function upsertCommand(workspaceRoot: string, command: CommandInput): Promise<string> {
  const path = await commandFilePath(workspaceRoot, command.name);
  await resolveWithinRoot(workspaceRoot, path);
  await changeFile(path, async () => {
    const text = await commandText(path, command);
    if (Buffer.byteLength(text) > MAX_COMMAND_BYTES) throw fileTooLarge(path, MAX_COMMAND_BYTES);
    await writeFileAtomic(path, text);
  });
  return path;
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
  const entries = (await readdir(folder, { withFileTypes: true }).catch(ifMissing)) ?? [];
  // Nothing is repaired through a link, which may lead to a drive that hangs.
  const files = entries.filter((entry) => entry.isFile() && entry.name.endsWith(".md"));
  const paths = files.map(({ name }) => join(folder, name));
  const changes = await mapWithConcurrency(paths, FILES_AT_A_TIME, async (path) => {
    const found = await stat(path).catch(() => undefined);
    return [path, found?.ctimeMs ?? 0] as const;
  });
  const known = inspected.get(folder);
  if (paths.length > 0) inspected.set(folder, new Map(changes));
  else inspected.delete(folder);
  const changed = changes.filter(([path, changedAt]) => known?.get(path) !== changedAt);
  const read = ([path]: readonly [string, number]) => readCommand(path, workspaceRoot);
  return repairAll((await mapWithConcurrency(changed, FILES_AT_A_TIME, read)).flat());
}

/** Repairs files with "model: null", which the engine refuses. Returns whether there were any. */
async function repairAll(commands: readonly Pick<CommandFile, "path" | "data">[]): Promise<boolean> {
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
