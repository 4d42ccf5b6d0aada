// Keeps the agent's tools from the files that the person has forbidden. The engine compares a file's path from the top of
// its repository, or from "/" without one. People write it from the folder that they have opened, from their home or in
// full, so that is compared here. What they allow with a click later, such as all reading, lifts no such ban.
import { join, resolve } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";
import { winningRule } from "../../workspace/permissions/effective-permissions.ts";
import { rulesIn } from "../../workspace/permissions/held-rules.ts";
import { namedFiles } from "./endless-files.ts";
import type { EngineFolder } from "./folder-settings.ts";
import { realPathOf } from "./kept-copies.ts";
import { pathAsThere } from "./spelled-paths.ts";

export async function refuseForbiddenFile(
  tool: string,
  args: JsonRecord,
  folder: EngineFolder,
): Promise<void> {
  const names = namedFiles(tool, args);
  if (names.length === 0) return;
  const realPath = async (name: string) => canonicalPath(await pathAsThere(resolve(folder.directory, name)));
  refuseForbidden(tool === "read" ? "read" : "edit", await Promise.all(names.map(realPath)), folder);
}

/** Throws if one of the files may not be read, or changed. Takes real paths. */
export function refuseForbidden(
  permission: "read" | "edit",
  files: readonly string[],
  folder: EngineFolder,
): void {
  const forbidden = files.find(forbiddenFiles(permission, folder));
  if (forbidden) throw new Error(`The user has forbidden this file: ${forbidden}`);
}

/** Returns a function that knows the person's bans as they are now, and takes real paths. */
export function forbiddenFiles(
  permission: "read" | "edit",
  { directory, worktree }: EngineFolder,
): (file: string) => boolean {
  // What holds for all files needs no path, and the engine sees to it.
  const rules = readOwnEngineSettings()
    .flatMap(rulesIn)
    .filter((rule) => rule.pattern !== "*" && matchesPermissionPattern(permission, rule.permission));
  const lists = [directory, worktree].map((top) =>
    rules.map((rule) => ({ ...rule, pattern: wholePattern(rule.pattern, top) })),
  );
  return (file) => lists.some((list) => winningRule(list, permission, file)?.action === "deny");
}

function wholePattern(pattern: string, top: string): string {
  if (pattern.startsWith("*")) return pattern;
  const path = resolve(top, pattern);
  const firstStar = path.search(/[/\\][^/\\]*[*?]/);
  return firstStar < 0
    ? realPathOf(path)
    : join(realPathOf(path.slice(0, firstStar + 1)), path.slice(firstStar));
}
