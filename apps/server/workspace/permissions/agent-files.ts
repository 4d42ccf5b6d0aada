// Reads agents that have files of their own: the person's for all folders, and those that a folder brings.
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { SettingsFile } from "./held-rules.ts";

/** Returns the agents of one of the engine's folders, as they would stand in settings. */
export function agentsIn(place: string): JsonRecord[] {
  return agentFilesIn(place).map(({ settings }) => settings);
}

/** Returns each of these agents with its file. */
export function agentFilesIn(place: string): SettingsFile[] {
  return ["agent", "agents", "mode", "modes"].flatMap((kind) =>
    textsBelow(join(place, kind)).map((text) => {
      const path = join(place, kind, text);
      const data = headOf(path);
      const name = nonBlank(data.name) ?? text.replaceAll("\\", "/").slice(0, -".md".length);
      return { path, settings: { agent: { [name]: data } } };
    }),
  );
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
