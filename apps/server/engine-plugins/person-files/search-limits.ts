// Finds the files for which a search needs more permission than it has. It would otherwise show them without the
// question that the person wants to be asked.
import { dirname, relative } from "node:path";
import { winningRule } from "../../workspace/permissions/effective-permissions.ts";
import { bansOnFiles } from "../ground-rules/forbidden-files.ts";
import type { EngineContext, ToolCall } from "../plugin-host.ts";
import { rulesOfCall } from "../rules-of-call.ts";

const FROM_FREE_TO_STRICT = ["allow", "ask", "deny"];

export interface SearchLimits {
  /** Whether the rules are stricter for reading the searched place than for the search. */
  isReadingStricter: boolean;
  /** Whether they are stricter for reading this file than for the searched place. */
  isProtected(path: string): boolean;
  /** Whether they are stricter for this file's folder than for the searched one. */
  isFarther(path: string): boolean;
}

export async function searchLimits(
  engine: EngineContext,
  call: ToolCall,
  search: { permission: string; pattern: string; folder: string; place: string },
): Promise<SearchLimits> {
  const rules = await rulesOfCall(engine, call.agent, call.sessionID);
  const strictness = (permission: string, pattern: string) => {
    const rule = winningRule(rules, permission, pattern);
    // Every agent has a rule for everything. Without one, the engine hasn't told the agent's rules.
    if (!rule) throw new Error("The engine doesn't say which files may be read. Try again.");
    return FROM_FREE_TO_STRICT.indexOf(rule.action);
  };
  const ofReading = (path: string) => strictness("read", relative(call.root, path));
  const ofFolder = (folder: string) => strictness("external_directory", `${folder}/*`);
  const ofPlace = ofReading(search.place);
  // In a folder that is forbidden as a whole, single files may be free.
  const isOpenInParts = search.place === search.folder && FROM_FREE_TO_STRICT[ofPlace] === "deny";
  const reading = isOpenInParts ? 0 : ofPlace;
  const searched = ofFolder(search.folder);
  const rulesByName = rules.filter(({ pattern }) => pattern !== "*");
  /**
   * Whether a file has a stricter rule of its own, as .env files do. Even where the person is asked about every file, a
   * yes to a search doesn't open it.
   */
  const isHeldByName = (path: string) => {
    const rule = winningRule(rulesByName, "read", relative(call.root, path));
    return rule !== null && rule.action !== "allow" && ofReading(path) > 0;
  };
  const banOn = bansOnFiles("read", engine, call.agent);
  const isPlaceHeld = !isOpenInParts && isHeldByName(search.place);
  return {
    isReadingStricter: isPlaceHeld || reading > strictness(search.permission, search.pattern),
    isProtected: (path) =>
      banOn(path) !== undefined || ofReading(path) > reading || (!isPlaceHeld && isHeldByName(path)),
    isFarther: (path) => ofFolder(dirname(path)) > searched,
  };
}
