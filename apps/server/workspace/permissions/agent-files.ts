// Reads agents that have files of their own: the person's for all folders, and those that a folder brings.
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { agentFilesBelow, MAX_TEXT_BYTES } from "../trust/engine-walk.ts";
import type { SettingsFile } from "./held-rules.ts";

/** Names of the folders with agents. */
const FOLDERS = ["agent", "agents", "mode", "modes"];
const FILES_AT_A_TIME = 16;

/**
 * Returns the agents of one of the engine's folders, as they would stand in settings. Holds up all other work, so it is
 * only for the engine's plugins: the engine has read the same files at once, too.
 */
export function agentsIn(place: string): JsonRecord[] {
  return FOLDERS.flatMap((folder) =>
    textsBelow(join(place, folder)).map((name) => agentOf(name, readTextAtOnce(join(place, folder, name)))),
  );
}

/**
 * Returns each of these agents with its file. Leaves out folders that the engine never comes through, such as one with a
 * link to a drive that doesn't answer.
 */
export async function agentFilesIn(place: string): Promise<SettingsFile[]> {
  const found = await Promise.all(
    FOLDERS.map(async (folder) => {
      const paths = await agentFilesBelow(place, folder).catch(() => []);
      return paths.map((path) => ({ path: join(place, path), name: path.slice(folder.length + 1) }));
    }),
  );
  return mapWithConcurrency(found.flat(), FILES_AT_A_TIME, async ({ path, name }) => {
    const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_TEXT_BYTES }).catch(() => "");
    return { path, settings: agentOf(name, text) };
  });
}

function textsBelow(folder: string): string[] {
  try {
    return readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".md"));
  } catch {
    return [];
  }
}

function agentOf(file: string, text: string): JsonRecord {
  const data = headOf(text);
  const name = nonBlank(data.name) ?? file.replaceAll("\\", "/").slice(0, -".md".length);
  return { agent: { [name]: data } };
}

function headOf(text: string): JsonRecord {
  try {
    return parseFrontmatter(text).data;
  } catch {
    return {};
  }
}
