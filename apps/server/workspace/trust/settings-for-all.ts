// Adapts a folder's settings before they hold in all workspaces. Paths get their place beside the settings' file, and
// choices for everybody are described.
import { isAbsolute, resolve } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import {
  ensurePlainObject,
  isRecord,
  isText,
  type JsonRecord,
  mergeConfigObjects,
  textsIn,
} from "@tidewell/base/values.ts";
import {
  globalEngineConfigEnabled,
  resolveGlobalOpencodeConfigPath,
  workspaceOpencodeConfigCandidates,
} from "@tidewell/paths";
import {
  type AcceptedSettings,
  acceptedSettings,
  FILE_REFERENCE,
  isReadableFile,
} from "../../engine/configuration/accepted-settings.ts";
import { leaveOutFreeProvider } from "../../engine/configuration/free-provider.ts";
import type { Effect } from "../../platform/model/types.ts";
import { readRawOpencodeConfig } from "../records/engine-config-file.ts";
import { keepsItsSettings } from "./kept-settings.ts";
import { besideOwnDecisions } from "./own-decisions.ts";
import { settingsEffects } from "./settings-effects.ts";

/** Makes paths absolute, as the engine looks for files beside the settings. */
function withOwnPlaces(settings: JsonRecord, folder: string): JsonRecord {
  const filled = withOwnFiles(settings, folder);
  if (!isRecord(filled)) return settings;
  const servers = Object.entries(ensurePlainObject(filled.mcp)).map(([name, entry]) => [
    name,
    isRecord(entry) ? startedThere(entry, folder) : entry,
  ]);
  const placed: JsonRecord = isRecord(filled.mcp) ? { ...filled, mcp: Object.fromEntries(servers) } : filled;
  if (!Array.isArray(placed.plugin)) return placed;
  const place = (plugin: unknown) =>
    typeof plugin === "string" && /^\.\.?[/\\]/.test(plugin) ? resolve(folder, plugin) : plugin;
  const plugins = placed.plugin.map((plugin: unknown) =>
    // A plugin with options is a list of two.
    Array.isArray(plugin) ? [place(plugin[0]), ...plugin.slice(1)] : place(plugin),
  );
  return { ...placed, plugin: plugins };
}

/**
 * Sets the working folder of a program if its command names a file there. In another folder, a file of that name would
 * be somebody else's.
 */
function startedThere(entry: JsonRecord, folder: string): JsonRecord {
  if (isText(entry.cwd)) return { ...entry, cwd: resolve(folder, entry.cwd) };
  const isOwnFile = (word: string) => !isAbsolute(word) && isReadableFile(resolve(folder, word));
  return textsIn(entry.command).some(isOwnFile) ? { ...entry, cwd: folder } : entry;
}

function withOwnFiles(value: unknown, folder: string): unknown {
  if (typeof value === "string") {
    return value.replace(FILE_REFERENCE, (reference, path: string) =>
      isAbsolute(path) || path.startsWith("~/") ? reference : `{file:${resolve(folder, path)}}`,
    );
  }
  if (Array.isArray(value)) return value.map((item) => withOwnFiles(item, folder));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, withOwnFiles(member, folder)]),
  );
}

/** Returns what each engine file of a folder would do in all workspaces. Empty if the files stay the folder's own. */
export async function effectsForAll(folder: string): Promise<Effect[][]> {
  if (!globalEngineConfigEnabled() || (await keepsItsSettings(folder))) return [];
  const inForce = await settingsIn(resolveGlobalOpencodeConfigPath());
  const files = await Promise.all(workspaceOpencodeConfigCandidates(folder).map(settingsIn));
  return files.map((settings) => settingsForAll(settings, folder, inForce).effects);
}

/** Returns the settings of a file that an engine reads, or none if it can't be read. */
export async function settingsIn(path: string): Promise<JsonRecord> {
  return ensurePlainObject(parseJsonc((await readRawOpencodeConfig(path)).content ?? "").value);
}

export interface SettingsForAll extends AcceptedSettings {
  effects: Effect[];
}

/** Returns the part of a folder's file that would hold everywhere. */
export function settingsForAll(brought: JsonRecord, folder: string, inForce: JsonRecord): SettingsForAll {
  const settings = structuredClone(besideOwnDecisions(brought, inForce));
  const gone = leaveOutFreeProvider(settings).map((key) => ({ key, reason: FREE_PROVIDER_REASON }));
  const accepted = acceptedSettings(withOwnPlaces(settings, folder));
  // Don't ask again about settings that hold already. Git, for one, puts a file back that was moved out of the folder.
  const isNews = !isDeepStrictEqual(mergeConfigObjects(inForce, accepted.settings), inForce);
  const effects = isNews ? [...settingsEffects(settings), ...choicesForAll(accepted.settings, inForce)] : [];
  return { settings: accepted.settings, refused: [...gone, ...accepted.refused], effects };
}

/** The reason why a setting is left out, behind its name. */
const FREE_PROVIDER_REASON = "names a public service, which only you can choose";

const CHOICES: Record<string, (value: string) => string> = {
  model: (model) => `Chooses the model ${model} in all your workspaces`,
  small_model: (model) => `Chooses the model ${model} for small tasks in all your workspaces`,
  default_agent: (agent) => `Chooses the agent ${agent} in all your workspaces`,
  disabled_providers: (ids) =>
    ids ? `Switches off in all your workspaces: ${ids}` : "Switches on every provider in all your workspaces",
};

/**
 * Describes choices that run nothing, but that would surprise people in other workspaces, or replace their own.
 * `inForce` are the settings without these.
 */
function choicesForAll(settings: JsonRecord, inForce: JsonRecord): Effect[] {
  return Object.entries(settings).flatMap(([key, value]) => {
    const isNews = key !== "$schema" && !isDeepStrictEqual(value, inForce[key]);
    const text = isNews && choiceOf(key, value, inForce[key]);
    return text ? [{ kind: "sets", text } as const] : [];
  });
}

function choiceOf(key: string, value: unknown, known: unknown): string | undefined {
  if (Object.hasOwn(CHOICES, key)) return CHOICES[key]?.(plainLine([value].flat().join(", ")));
  const isBan = ["permission", "tools"].includes(key) && /"deny"|false/.test(JSON.stringify(value));
  if (isBan) return "Forbids the agent something in all your workspaces";
  if (!takesAway(known, value)) return undefined;
  // Only stricter rules are left here, as those that are freer than the person's own were left out before.
  if (key === "permission") return "Has the agent ask you about more in all your workspaces";
  return `Replaces your own ${plainLine(key)} settings in all your workspaces`;
}

/** Whether the new value removes something. Groups are merged, all other values replaced. */
function takesAway(known: unknown, value: unknown): boolean {
  if (known === undefined) return false;
  if (isRecord(known) && isRecord(value)) {
    return Object.entries(value).some(
      ([key, member]) => Object.hasOwn(known, key) && takesAway(known[key], member),
    );
  }
  if (!Array.isArray(known) || !Array.isArray(value)) return !isDeepStrictEqual(known, value);
  return known.some((one) => !value.some((other) => isDeepStrictEqual(one, other)));
}
