// Keeps the agent's tools from the files that the person has forbidden. The engine compares a file's path from the top of
// its repository, or from "/" without one. People write it from the folder that they have opened, from their home or in
// full, so that is compared here. What they allow with a click later, such as all reading, lifts no such ban; a later
// rule in their settings does, or one for the agent at work.
import { join, resolve } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { globalOpencodeConfigDir, opencodeDataDirs, workspaceConversationFilesDir } from "@tidewell/paths";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";
import { agentsIn } from "../../workspace/permissions/agent-files.ts";
import { winningRule } from "../../workspace/permissions/effective-permissions.ts";
import { ofAgent, rulesForAll } from "../../workspace/permissions/held-rules.ts";
import type { EngineContext } from "../plugin-host.ts";
import { agentAtWork } from "../rules-of-call.ts";
import { namedFiles } from "./endless-files.ts";
import type { EngineFolder } from "./folder-settings.ts";
import { realPathOf } from "./kept-copies.ts";
import { pathAsThere } from "./spelled-paths.ts";

const MOVED_TO = /^\*\*\* Move to: (.+)$/gm;

export async function refuseForbiddenFile(
  tool: string,
  args: JsonRecord,
  engine: EngineFolder & Pick<EngineContext, "read">,
  sessionId: string,
): Promise<void> {
  const moves = tool === "apply_patch" ? asText(args.patchText).matchAll(MOVED_TO) : [];
  const names = [...namedFiles(tool, args), ...[...moves].map(([, name = ""]) => name.trim())];
  if (names.length === 0) return;
  const realPath = async (name: string) => canonicalPath(await pathAsThere(resolve(engine.directory, name)));
  const files = await Promise.all(names.map(realPath));
  refuseForbidden(tool === "read" ? "read" : "edit", files, engine, await agentAtWork(engine, sessionId));
}

/** Throws if one of the files may not be read, or changed. Takes real paths. */
export function refuseForbidden(
  permission: "read" | "edit",
  files: readonly string[],
  folder: EngineFolder,
  agent: unknown,
): void {
  const forbidden = files.find(forbiddenFiles(permission, folder, agent));
  if (forbidden) throw new Error(`The user has forbidden this file: ${forbidden}`);
}

/** Returns a function that knows the person's bans as they are now, and takes real paths. */
export function forbiddenFiles(
  permission: "read" | "edit",
  { directory, worktree }: EngineFolder,
  agent: unknown,
): (file: string) => boolean {
  const settings = readOwnEngineSettings();
  const ofThisAgent = [...settings, ...agentsIn(globalOpencodeConfigDir())].flatMap(ofAgent(asText(agent)));
  // A ban on all files needs no path, and the engine sees to it.
  const rules = [...rulesForAll(settings), ...ofThisAgent].filter(
    (rule) =>
      !(rule.pattern === "*" && rule.action === "deny") &&
      matchesPermissionPattern(permission, rule.permission),
  );
  // Attached files and long answers of tools are meant for the agent, even if it is kept from all hidden folders.
  const answers = opencodeDataDirs().map((folder) => join(folder, "tool-output"));
  for (const folder of [workspaceConversationFilesDir(directory), ...answers]) {
    rules.push({ permission, pattern: `${folder}/*`, action: "allow" });
  }
  // What is allowed from the repository's top holds against an earlier ban, but not what is allowed from a part of it.
  const lists = [[worktree], [directory, worktree]].map((tops) =>
    rules.flatMap((rule) =>
      tops.map((top) => ({ ...rule, pattern: wholePattern(rule.pattern, top).normalize() })),
    ),
  );
  return (file) => lists.some((list) => winningRule(list, permission, file.normalize())?.action === "deny");
}

function wholePattern(pattern: string, top: string): string {
  if (pattern.startsWith("*")) return pattern;
  const path = resolve(top, pattern);
  const firstStar = path.search(/[/\\][^/\\]*[*?]/);
  return firstStar < 0
    ? realPathOf(path)
    : join(realPathOf(path.slice(0, firstStar + 1)), path.slice(firstStar));
}
