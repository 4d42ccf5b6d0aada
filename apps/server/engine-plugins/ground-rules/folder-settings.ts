// Reads which settings a folder brings for the engine, and which agents the person has written for all folders. The
// engine gives its plugins only what it has made of all of them together.
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { parentsOf } from "@tidewell/base/contain.ts";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { ensurePlainObject, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { workspaceOpencodeConfigCandidates } from "@tidewell/paths";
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
      .flatMap((place) => [...filesIn(place), ...agentsIn(place)]),
  ];
}

/** Returns the agents of one of the engine's folders, as they would stand in settings. */
export function agentsIn(place: string): SettingsFile[] {
  return ["agent", "agents", "mode", "modes"].flatMap((kind) =>
    textsBelow(join(place, kind)).flatMap((name) => {
      const path = join(place, kind, name);
      const data = headOf(path);
      const agent = nonBlank(data.name) ?? name.replaceAll("\\", "/").slice(0, -".md".length);
      return [{ path, settings: { agent: { [agent]: data } } }];
    }),
  );
}

function readSettings(path: string): SettingsFile {
  return { path, settings: ensurePlainObject(parseJsonc(readTextAtOnce(path)).value) };
}

function textsBelow(folder: string): string[] {
  try {
    return readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".md"));
  } catch {
    return [];
  }
}

function headOf(path: string): JsonRecord {
  try {
    return parseFrontmatter(readTextAtOnce(path)).data;
  } catch {
    return {};
  }
}
