// Lets the agent work on the files that were attached in its workspace, whatever the rules say of folders outside, and
// keeps it from those of all other workspaces.
import { dirname } from "node:path";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { workspaceConversationFilesDir } from "@tidewell/paths";

/**
 * Fits "external_directory" alone. A key of its own can stand at the end without moving the other rules for folders,
 * and is no exception that anybody has made.
 */
const OUTSIDE = "external_director?";

export function openKeptCopies(config: JsonRecord, workspaceRoot: string): void {
  const own = workspaceConversationFilesDir(workspaceRoot);
  const rules = { [`${dirname(own)}/*`]: "deny", [`${own}/*`]: "allow" };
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
