// Reads which settings a folder brings for the engine, which gives its plugins only what it has made of all settings
// together.
import { basename } from "node:path";
import { parentsOf } from "@tidewell/base/contain.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { agentsIn } from "../../workspace/permissions/agent-files.ts";
import type { SettingsFile } from "../../workspace/permissions/held-rules.ts";
import { foldersWithSettings, settingsFilesIn } from "../../workspace/records/engine-settings-places.ts";
import type { EngineContext } from "../plugin-host.ts";

export type EngineFolder = Pick<EngineContext, "directory" | "worktree">;

/** Returns the folder's files and those above it, as far up as the engine goes. Later ones win. */
export function settingsOfFolder({ directory, worktree }: EngineFolder): SettingsFile[] {
  const above = [directory, ...parentsOf(directory)];
  const top = above.indexOf(worktree);
  const levels = top < 0 ? above : above.slice(0, top + 1);
  return foldersWithSettings(levels).flatMap((path) => {
    const agents = basename(path) === ".opencode" ? agentsIn(path) : [];
    return [...settingsFilesIn(path).map(readSettings), ...agents.map((settings) => ({ path, settings }))];
  });
}

function readSettings(path: string): SettingsFile {
  return { path, settings: ensurePlainObject(parseJsonc(readTextAtOnce(path)).value) };
}
