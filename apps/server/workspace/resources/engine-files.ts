// The settings that the engine reads for a folder, there and above it.
import { stat } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import type { RefusedFile } from "@tidewell/types/refused-settings.ts";
import { RESERVED_REASON, reservedEntries } from "../../engine/configuration/reserved-names.ts";
import { walkFolder } from "../files/walk.ts";
import { PACKAGES_FOLDER, useOf } from "../records/engine-places.ts";
import { placeholdersIn } from "../records/settings-effects.ts";
import { foldersAbove, listPlaces, opensOtherFrontmatter } from "./folder-effects.ts";

const FILES_AT_A_TIME = 8;

export interface EngineSettings {
  file: string;
  /** Those of an agent's file as they would stand in a file of settings. None where the engine may find others. */
  settings: JsonRecord | undefined;
}

interface Place {
  file: string;
  /** From the folder in which the engine looks for it. */
  path: string;
}

export async function readEngineSettings(folder: string): Promise<EngineSettings[]> {
  const folders = [resolve(folder), ...(await foldersAbove(folder))];
  return (await Promise.all(folders.map(async (root) => readSettings(await placesIn(root))))).flat();
}

async function placesIn(root: string): Promise<Place[]> {
  // It fails for what no engine may open.
  const { paths } = await listPlaces(root).catch(() => ({ paths: ["."] }));
  const places = await mapWithConcurrency(paths, FILES_AT_A_TIME, async (path) => {
    const file = join(root, path);
    // A folder is listed only where nobody can look into it.
    const isMeant = holdsSettings(path) || (await stat(file).catch(() => undefined))?.isDirectory();
    return isMeant ? [{ file, path }] : [];
  });
  return places.flat();
}

/** In the user's own folder of the engine, what lies in ".opencode" elsewhere. */
async function ownPlaces(): Promise<Place[]> {
  const folder = globalOpencodeConfigDir();
  const without = new Set([basename(PACKAGES_FOLDER)]);
  const { found } = await walkFolder(folder, { without }).catch(() => ({ found: [] }));
  const places = found.map(({ path }) => ({ file: join(folder, path), path: `.opencode/${path}` }));
  return places.filter(({ path }) => holdsSettings(path));
}

function holdsSettings(path: string): boolean {
  return ["settings", "agent"].includes(useOf(path) ?? "");
}

async function readSettings(places: readonly Place[]): Promise<EngineSettings[]> {
  const files = await mapWithConcurrency(places, FILES_AT_A_TIME, async ({ file, path }) => {
    try {
      const text = await readBoundedRegularTextFile(file, { maxBytes: MAX_CONFIG_BYTES });
      return [{ file, settings: useOf(path) === "agent" ? agentIn(path, text) : allIn(text) }];
    } catch (error) {
      const isGone = ["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "");
      return isGone ? [] : [{ file, settings: undefined }];
    }
  });
  return files.flat();
}

function allIn(text: string): JsonRecord | undefined {
  if (text.trim() === "") return {};
  const { value } = parseJsonc(text);
  // One in a comment can bring anything.
  const isClear = placeholdersIn(text).every((placeholder) => JSON.stringify(value)?.includes(placeholder));
  return isRecord(value) && isClear ? value : undefined;
}

function agentIn(path: string, text: string): JsonRecord | undefined {
  if (opensOtherFrontmatter(text)) return undefined;
  try {
    const { data } = parseFrontmatter(text);
    const name = nonBlank(data.name) ?? path.split("/").slice(2).join("/").replace(/\.md$/i, "");
    // It fails for what contains itself.
    return { agent: { [name]: JSON.parse(JSON.stringify(data)) } };
  } catch {
    return undefined;
  }
}

/** What the engine goes without there because of its name. */
export async function readUnusableNames(folder: string): Promise<RefusedFile[]> {
  const read = [readEngineSettings(folder), ownPlaces().then(readSettings)];
  return (await Promise.all(read)).flat().flatMap(({ file, settings = {} }) => {
    const keys = reservedEntries(settings).map((way) => plainLine(way.join(".")));
    return keys.length > 0 ? [{ file, values: keys.map((key) => ({ key, reason: RESERVED_REASON })) }] : [];
  });
}
