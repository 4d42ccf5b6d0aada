// Lets the agent work on the files that were attached in its workspace, whatever the rules say of folders outside, and
// keeps it from those of all other workspaces.
import { realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { workspaceConversationFilesDir } from "@tidewell/paths";
import { KEPT_COPIES_RULE } from "../../engine/calls/kept-copies.ts";

export function openKeptCopies(config: JsonRecord, workspaceRoot: string): void {
  const own = workspaceConversationFilesDir(workspaceRoot);
  const rules: JsonRecord = {};
  // The engine compares paths as texts, and links may lead to both folders.
  for (const all of [dirname(own), realPathOf(dirname(own))]) rules[`${all}/*`] = "deny";
  for (const folder of [own, realPathOf(own)]) rules[`${folder}/*`] = "allow";
  const withRules = (permission: unknown) => {
    const { [KEPT_COPIES_RULE]: _, ...others } =
      typeof permission === "string" ? { "*": permission } : ensurePlainObject(permission);
    return { ...others, [KEPT_COPIES_RULE]: rules };
  };
  config.permission = withRules(config.permission);
  // An agent's own rules come after the general ones.
  for (const agent of Object.values(ensurePlainObject(config.agent)).map(ensurePlainObject)) {
    if (agent.permission !== undefined) agent.permission = withRules(agent.permission);
  }
}

/** Also for a folder that is only made later. */
function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return join(realPathOf(dirname(path)), basename(path));
  }
}
