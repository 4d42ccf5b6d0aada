// Slash commands of a workspace or of the user: one Markdown file each.
import { readdir, rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import { resolveWithinRoot } from "@tidewell/base/contain.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import type { ExecResult } from "@tidewell/types";
import { textOf } from "../../bridge/command-table.ts";
import { done, refused } from "../exec-result.ts";
import type { WithOwnWork } from "./with-own-work.ts";

const ENDING = ".md";

export async function listCommandNames(scope: string, projectDir: string): Promise<string[]> {
  // A missing folder means no commands. A wrong scope still rejects, because commandsDir throws
  // before there is a promise to catch.
  const entries = await readdir(commandsDir(scope, projectDir), { withFileTypes: true }).catch(ifMissing);
  return (entries ?? [])
    .filter((entry) => entry.isFile() && entry.name.endsWith(ENDING))
    .map(({ name }) => name.slice(0, -ENDING.length))
    .sort();
}

export async function writeCommandFile(
  scope: string,
  projectDir: string,
  command: JsonRecord,
  withOwnWork: WithOwnWork,
): Promise<ExecResult> {
  const name = sanitizeCommandName(command.name);
  if (!name) throw new Error("command.name is required");
  const folder = commandsDir(scope, projectDir);
  // The project's folder is made before the check and the commands folder only after it, so a link
  // that leads outside is refused before anything is created behind it.
  if (scope === "workspace") await ensureDir(resolve(projectDir));
  const path = await ownPath(scope, projectDir, join(folder, name + ENDING));
  await ensureDir(folder);
  // commandText runs before writeFileAtomic is called, so a blank template throws while an
  // existing file is still whole.
  await withOwnWork(projectDir, path, () => writeFileAtomic(path, commandText(command)));
  return done(`Wrote ${path}`);
}

/** Refuses a name that no command can have: cleaned of its wrong characters, it could name another command's file. */
export async function deleteCommandFile(
  scope: string,
  projectDir: string,
  given: string,
): Promise<ExecResult> {
  const name = sanitizeCommandName(given);
  if (!name) throw new Error("name is required");
  const folder = commandsDir(scope, projectDir);
  // "code review" cleans to "codereview" and differs from what was given, so it is refused;
  // "/codereview" loses only its slash and passes.
  if (name !== withoutSlashes(given)) return refused(`There is no command "${given}"`);
  const path = join(folder, name + ENDING);
  // Checks the folder and not the file: rm removes a link itself, never its target, so only the
  // way to the file has to stay inside. If the folder is missing, nothing is left to delete.
  const isThere = await ownPath(scope, projectDir, folder).catch(ifMissing);
  // With force a missing file is no error, so deleting twice gives the same answer.
  if (isThere) await rm(path, { force: true });
  return done(`Deleted ${path}`);
}

function commandsDir(scope: string, projectDir: string): string {
  if (scope === "global") return join(globalOpencodeConfigDir(), "commands");
  if (scope !== "workspace") throw new Error("scope must be 'workspace' or 'global'");
  if (!projectDir) throw new Error("projectDir is required");
  return join(resolve(projectDir), ".opencode/commands");
}

/**
 * Checks that writing stays in the workspace, whatever links lie there. The user's own folder may be linked to
 * anywhere.
 */
async function ownPath(scope: string, projectDir: string, path: string): Promise<string> {
  if (scope === "workspace") await resolveWithinRoot(projectDir, path);
  return path;
}

function sanitizeCommandName(name: unknown): string {
  // Whatever is left holds only letters, digits, "_" and "-", so it can't form a path. It may be
  // empty, which both callers refuse.
  return withoutSlashes(textOf(name)).replace(/[^A-Za-z0-9_-]/g, "");
}

function withoutSlashes(name: string): string {
  return name.replace(/^\/+/, "");
}

function commandText({ description, agent, model, subtask, template }: JsonRecord): string {
  const body = textOf(template);
  if (!body) throw new Error("command.template is required");
  const fields = Object.entries({ description, agent, model }).flatMap(([key, value]) => {
    const text = nonBlank(value);
    // Quoting as JSON keeps a value on one line: a line break becomes \n and can't end the front
    // matter early.
    return text ? [`${key}: ${JSON.stringify(text)}`] : [];
  });
  // The last empty entry gives the file its final line break.
  return ["---", ...fields, ...(subtask === true ? ["subtask: true"] : []), "---", "", body, ""].join("\n");
}
