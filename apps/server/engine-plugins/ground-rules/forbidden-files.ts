// Keeps the agent's tools from the files that are forbidden in the settings. For the engine, the pattern of a rule
// begins at the top of the repository, or at "/" without one. People also write patterns that begin in the folder of
// their settings file, or in the opened folder, so these count here as well. A ban is lifted by a later rule in the
// settings, or by one for the agent at work, but not by what the person allows with a click, such as all reading.
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { canonicalPath, liesWithin, parentsOf } from "@tidewell/base/contain.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import { globalOpencodeConfigDir, opencodeDataDirs, workspaceConversationFilesDir } from "@tidewell/paths";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";
import type { PermissionRule } from "../../platform/model/permissions.ts";
import { agentsIn } from "../../workspace/permissions/agent-files.ts";
import { ofAgent, rulesIn } from "../../workspace/permissions/held-rules.ts";
import type { EngineContext } from "../plugin-host.ts";
import { agentAtWork } from "../rules-of-call.ts";
import { namedFiles } from "./endless-files.ts";
import { type EngineFolder, settingsOfFolder } from "./folder-settings.ts";
import { realPathOf } from "./kept-copies.ts";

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
  const realPath = async (name: string) => canonicalPath(await asStored(resolve(engine.directory, name)));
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
  const banOn = bansOnFiles(permission, folder, agent);
  const forbidden = files.find(banOn);
  // A person who doesn't remember the rule finds it by its pattern in the settings.
  if (forbidden)
    throw new Error(`The user has forbidden this file by the rule "${banOn(forbidden)}": ${forbidden}`);
}

/** Returns a function that finds the ban on a file, by the settings as they are now. It takes real paths. */
export function bansOnFiles(
  permission: "read" | "edit",
  folder: EngineFolder,
  agent: unknown,
): (file: string) => string | undefined {
  const top = topOf(folder);
  const lists = rulesAboutFiles(permission, folder, top, asText(agent));
  // Attached files and long answers of tools are meant for the agent, even if it is kept from all hidden folders.
  const answers = opencodeDataDirs().map((one) => join(one, "tool-output"));
  const free = [workspaceConversationFilesDir(folder.directory), ...answers].map(realPathOf);
  return (file) => {
    if (free.some((one) => liesWithin(one, file))) return undefined;
    const path = file.normalize();
    const asFolder = withDoubleSlashes(`${path}/`);
    const isWritten = ({ whole }: { whole: string }) => matchesPermissionPattern(path, whole);
    const isMeant = ({ meant }: { meant: string }) => matchesPermissionPattern(asFolder, meant);
    const deciding = lists
      .flatMap((rules) => {
        const fitting = rules.filter((one) => isWritten(one) || isMeant(one));
        // Decide by the rules that fit as they are written, and then by all. So a rule that fits only in the way that
        // people mean it can forbid the file, but can't lift a ban.
        return [fitting.filter(isWritten), fitting];
      })
      // The last rule decides. Of the rules that begin at the top of the repository, the last one decides as well, as a
      // rule for a part of the repository can't lift its ban.
      .flatMap((fitting) => [fitting.at(-1), fitting.findLast(({ from }) => from === top)]);
    return deciding.find((rule) => rule?.action === "deny")?.pattern.replace(`${homedir()}/`, "~/");
  };
}

/** A rule of the settings, with the two forms of its pattern that are compared with a file's path. */
interface RuleAboutFiles extends Pick<PermissionRule, "pattern" | "action"> {
  /** The folder where the pattern begins. */
  from: string;
  /** The pattern taken at its word, for a whole path. */
  whole: string;
  /** What the pattern says to people: see `patternMeantBy`. */
  meant: string;
}

/**
 * Returns the rules of the person's own settings, then those of the folder's. Each rule comes twice: as if its pattern
 * began in the folder of its settings, and as if it began at the top of the repository.
 */
function rulesAboutFiles(
  permission: "read" | "edit",
  folder: EngineFolder,
  top: string,
  agent: string,
): RuleAboutFiles[][] {
  const own = [...readOwnEngineSettings(), ...agentsIn(globalOpencodeConfigDir())];
  // Treat the person's own settings as if they lay in the opened folder, as their patterns are meant for every folder.
  const ofPerson = own.map((settings) => ({
    path: join(folder.directory, ".opencode/opencode.json"),
    settings,
  }));
  return [ofPerson, settingsOfFolder(folder)].map((files) =>
    [rulesOfTools, ofAgent(agent)]
      .flatMap((read) =>
        files.flatMap(({ path, settings }) => read(settings).map((rule) => ({ ...rule, path }))),
      )
      // Skip a ban on all files: the engine enforces it, as it doesn't depend on a path.
      .filter(({ pattern, action }) => pattern !== "*" || action !== "deny")
      .filter((rule) => matchesPermissionPattern(permission, rule.permission))
      .flatMap(({ path, pattern, action }) =>
        [placeOf(path), top].map((from) => {
          // Compare only the person's own "*test*" with whole paths. That of a folder would forbid all files in the
          // folder if it happens to lie below another one called "tests".
          const isForWholePath = files === ofPerson && pattern.startsWith("*");
          const fromThere = wholePattern(pattern, from);
          const whole = isForWholePath ? pattern.normalize() : fromThere;
          // Nobody who writes "home/" or "tmp/" means the system's folder of that name.
          const meant = from === "/" ? "" : patternMeantBy(fromThere);
          return { from, whole, meant, pattern, action };
        }),
      ),
  );
}

/** Leaves out a run mode, which is a rule for every tool and lifts no ban. */
function rulesOfTools(settings: JsonRecord): PermissionRule[] {
  return rulesIn(settings).filter((rule) => rule.permission !== "*" || rule.pattern !== "*");
}

/** Git refuses a repository that belongs to another user, and the engine then takes "/" for its top. */
function topOf({ directory, worktree }: EngineFolder): string {
  if (worktree !== "/") return worktree;
  return [directory, ...parentsOf(directory)].find((one) => existsSync(join(one, ".git"))) ?? worktree;
}

/** Returns the folder to which a file of settings belongs. */
function placeOf(path: string): string {
  return dirname(path.replace(/[/\\]\.opencode(?=[/\\][^/\\]+$)/, ""));
}

/** Returns the pattern as a whole path. Links are followed in the part before its first wildcard. */
function wholePattern(pattern: string, top: string): string {
  const path = resolve(top, pattern);
  const firstStar = path.search(/[/\\][^/\\]*[*?]/);
  const end = firstStar < 0 ? path.length : firstStar + 1;
  return join(realPathOf(path.slice(0, end)), path.slice(end)).normalize();
}

/**
 * Returns what a pattern says to people, who know such patterns from lists of ignored files: a folder's name stands for
 * all that lies in it, and "**" also for no folder at all. It is for paths with a slash at their end, and with double
 * slashes, as those before and behind a "**" can then both find a place between two names.
 */
function patternMeantBy(whole: string): string {
  // What ends in "*.js" names files. A folder may be called "chart.js".
  const endsInName = !/[*?][^/\\]*$/.test(whole);
  return withDoubleSlashes(whole + (endsInName ? "/*" : "/")).replaceAll("//**//", "/*/");
}

function withDoubleSlashes(path: string): string {
  return path.replaceAll(/[/\\]/g, "//");
}
