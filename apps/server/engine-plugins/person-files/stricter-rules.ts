// Finds the files for which a search needs more permission than it has. It would otherwise show them without the
// question that the person wants to be asked.
import { dirname, relative } from "node:path";
import { winningRule } from "../../workspace/permissions/effective-permissions.ts";
import type { EngineContext, ToolCall } from "../plugin-host.ts";
import { rulesOfCall } from "../rules-of-call.ts";

const FROM_FREE_TO_STRICT = ["allow", "ask", "deny"];

export interface StricterRules {
  /** Whether the rules are stricter for reading the searched place than for the search. */
  isMoreToRead: boolean;
  /** Whether they are stricter for reading this file than for both. */
  isProtected(path: string): boolean;
  /** Whether they are stricter for this file's folder than for the searched one. */
  isFarther(path: string): boolean;
}

export async function stricterRules(
  engine: EngineContext,
  call: ToolCall,
  search: { permission: string; pattern: string; folder: string; place: string },
): Promise<StricterRules> {
  const rules = await rulesOfCall(engine, call.agent, call.sessionID);
  // Every agent has some.
  if (rules.length === 0) throw new Error("The engine doesn't say which files may be read. Try again.");
  const strictness = (permission: string, pattern: string) =>
    FROM_FREE_TO_STRICT.indexOf(winningRule(rules, permission, pattern)?.action ?? "ask");
  const ofReading = (path: string) => strictness("read", relative(call.root, path));
  const ofFolder = (folder: string) => strictness("external_directory", `${folder}/*`);
  const [searching, reading] = [strictness(search.permission, search.pattern), ofReading(search.place)];
  const searched = ofFolder(search.folder);
  return {
    isMoreToRead: reading > searching,
    isProtected: (path) => ofReading(path) > Math.max(searching, reading),
    isFarther: (path) => ofFolder(dirname(path)) > searched,
  };
}
