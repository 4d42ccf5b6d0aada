// Reads agents that have files of their own, as the person writes them for all folders.
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";

/** Returns the agents of one of the engine's folders, as they would stand in settings. */
export function agentsIn(place: string): JsonRecord[] {
  return ["agent", "agents", "mode", "modes"].map((kind) => {
    const agents = textsBelow(join(place, kind)).map((name) => {
      const data = headOf(join(place, kind, name));
      return [nonBlank(data.name) ?? name.replaceAll("\\", "/").slice(0, -".md".length), data];
    });
    return { agent: Object.fromEntries(agents) };
  });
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
