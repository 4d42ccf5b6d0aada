// Lets the agent work on the files that were attached in its workspace, whatever the rules say of folders outside, and
// keeps it from those of all other workspaces.
import { realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { hashToken } from "@tidewell/base/digests.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { workspaceConversationFilesDir } from "@tidewell/paths";

/**
 * A pattern that matches only the permission "external_directory". Under a key of their own, these rules can stand at
 * the end while all others for folders keep their place, and aren't taken for exceptions that the person has made.
 */
const OUTSIDE = "external_director?";

export function openKeptCopies(config: JsonRecord, workspaceRoot: string): void {
  const own = workspaceConversationFilesDir(workspaceRoot);
  // Add a rule that matches no path. The server recognises our rules by it, as no folder's settings can contain it.
  const mark = hashToken(process.env.OPENCODE_SERVER_PASSWORD ?? "");
  const rules: JsonRecord = { [mark]: "deny" };
  // The engine compares paths as texts, and links may lead to both folders.
  for (const all of [dirname(own), realPathOf(dirname(own))]) rules[`${all}/*`] = "deny";
  for (const folder of [own, realPathOf(own)]) rules[`${folder}/*`] = "allow";
  const withRules = (permission: unknown) => {
    const { [OUTSIDE]: _, ...others } =
      typeof permission === "string" ? { "*": permission } : ensurePlainObject(permission);
    return { ...others, [OUTSIDE]: rules };
  };
  config.permission = withRules(config.permission);
  // An agent's own rules come after the general ones.
  for (const agent of Object.values(ensurePlainObject(config.agent)).map(ensurePlainObject)) {
    if (agent.permission !== undefined) agent.permission = withRules(agent.permission);
  }
}

/** Returns the path without links, also that of a folder that doesn't exist yet. */
export function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return join(realPathOf(dirname(path)), basename(path));
  }
}
