// Finds all settings that an engine could take up for a folder, those of agents' files among them, and says of each file
// whether it can be sure of what the engine makes of it. For the settings that count, see "engine-settings-places.ts".
import { basename, join } from "node:path";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { canonicalPath, parentsOf } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { parseFrontmatter, withoutByteOrderMark, withoutFrontmatter } from "@tidewell/base/front-matter.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import type { RefusedFile } from "@tidewell/types/refused-settings.ts";
import { RESERVED_REASON, reservedEntries } from "../../engine/configuration/reserved-names.ts";
import { walkFolder } from "../files/walk.ts";
import { kindOf, PACKAGES_FOLDER } from "../trust/engine-places.ts";
import { listEngineFiles } from "../trust/engine-walk.ts";
import { placeholdersIn } from "../trust/settings-effects.ts";

const FILES_AT_A_TIME = 8;
const SETTINGS = new Set(["settings", "agent"]);
/**
 * Matches a first line that opens front matter for the engine. Our parser doesn't know all of them, such as "---js",
 * behind which the engine runs a program.
 */
const OTHER_FRONTMATTER = /^\uFEFF*---(?!-|\r?\n---)/;

export interface EngineSettings {
  file: string;
  /**
   * The file's settings. Those of an agent's file are given as they would stand in a file of settings. Undefined if the
   * engine may read the file differently.
   */
  settings: JsonRecord | undefined;
}

interface Place {
  file: string;
  /** Path from the folder in which the engine looks for the file. */
  path: string;
}

/** Looks in all folders above: what seems to be the top of a repository needn't be one for the engine. */
export async function readEngineSettings(folder: string): Promise<EngineSettings[]> {
  const root = await canonicalPath(folder);
  const folders = [root, ...parentsOf(root)];
  return (await Promise.all(folders.map(async (one) => readSettings(await placesIn(one))))).flat();
}

async function placesIn(root: string): Promise<Place[]> {
  // Throws for a folder that no engine may open. That then counts as a file that can't be read.
  const files = await listEngineFiles(root).catch(() => [{ kind: "settings", path: "." }]);
  const places = files.filter(({ kind }) => SETTINGS.has(kind));
  return places.map(({ path }) => ({ file: join(root, path), path }));
}

/**
 * Returns the files in the user's own folder of the engine. It has the same structure as ".opencode" in other folders.
 */
async function ownPlaces(): Promise<Place[]> {
  const folder = globalOpencodeConfigDir();
  const without = new Set([basename(PACKAGES_FOLDER)]);
  const { found } = await walkFolder(folder, { without }).catch(() => ({ found: [] }));
  const places = found.map(({ path }) => ({ file: join(folder, path), path: `.opencode/${path}` }));
  return places.filter(({ path }) => holdsSettings(path));
}

function holdsSettings(path: string): boolean {
  return SETTINGS.has(kindOf(path) ?? "");
}

async function readSettings(places: readonly Place[]): Promise<EngineSettings[]> {
  const files = await mapWithConcurrency(places, FILES_AT_A_TIME, async ({ file, path }) => {
    try {
      const text = await readBoundedRegularTextFile(file, { maxBytes: MAX_CONFIG_BYTES });
      return [{ file, settings: kindOf(path) === "agent" ? agentIn(path, text) : allIn(text) }];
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
  // A placeholder in a comment can bring in any setting.
  const isClear = placeholdersIn(text).every((placeholder) => JSON.stringify(value)?.includes(placeholder));
  return isRecord(value) && isClear ? value : undefined;
}

function agentIn(path: string, text: string): JsonRecord | undefined {
  if (opensOtherFrontmatter(text)) return undefined;
  try {
    const { data } = parseFrontmatter(text);
    const name = nonBlank(data.name) ?? path.split("/").slice(2).join("/").replace(/\.md$/i, "");
    // Throws for a value that contains itself, which YAML allows.
    return { agent: { [name]: JSON.parse(JSON.stringify(data)) } };
  } catch {
    return undefined;
  }
}

function opensOtherFrontmatter(text: string): boolean {
  return withoutFrontmatter(text) === withoutByteOrderMark(text) && OTHER_FRONTMATTER.test(text);
}

/** Finds settings that the engine ignores because of their reserved names. */
export async function readUnusableNames(folder: string): Promise<RefusedFile[]> {
  const read = [readEngineSettings(folder), ownPlaces().then(readSettings)];
  return (await Promise.all(read)).flat().flatMap(({ file, settings = {} }) => {
    const keys = reservedEntries(settings).map((way) => plainLine(way.join(".")));
    return keys.length > 0 ? [{ file, values: keys.map((key) => ({ key, reason: RESERVED_REASON })) }] : [];
  });
}
