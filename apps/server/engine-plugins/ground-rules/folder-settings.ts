// Reads which settings a folder brings for the engine, which gives its plugins only what it has made of all settings
// together.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { parentsOf } from "@tidewell/base/contain.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { workspaceOpencodeConfigCandidates } from "@tidewell/paths";
import { agentsIn } from "../../workspace/permissions/agent-files.ts";
import type { SettingsFile } from "../../workspace/permissions/held-rules.ts";

/** Returns the folder's files and those above it that belong to the same repository. The engine takes later ones last. */
export function settingsOfFolder(folder: string): SettingsFile[] {
  const above = [folder, ...parentsOf(folder)];
  const top = above.findIndex((level) => existsSync(join(level, ".git")));
  const levels = above.slice(0, Math.max(top, 0) + 1);
  const filesIn = (place: string) => workspaceOpencodeConfigCandidates(place).toReversed().map(readSettings);
  return [
    ...levels.toReversed().flatMap(filesIn),
    ...levels
      .map((level) => join(level, ".opencode"))
      .flatMap((path) => [...filesIn(path), ...agentsIn(path).map((settings) => ({ path, settings }))]),
  ];
}

function readSettings(path: string): SettingsFile {
  return { path, settings: ensurePlainObject(parseJsonc(readTextAtOnce(path)).value) };
}
