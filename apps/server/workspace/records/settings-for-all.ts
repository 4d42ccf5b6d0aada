// What a folder's settings mean once they hold in all workspaces: places beside their file, and choices for everybody.
import { isAbsolute, resolve } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import {
  type AcceptedSettings,
  acceptedSettings,
  FILE_REFERENCE,
} from "../../engine/configuration/accepted-settings.ts";
import type { Effect } from "../../platform/model/types.ts";
import { settingsEffects } from "./settings-effects.ts";

/** The engine looks for the files of settings beside them. */
function withOwnPlaces(settings: JsonRecord, folder: string): JsonRecord {
  const placed = withOwnFiles(settings, folder);
  if (!isRecord(placed)) return settings;
  if (!Array.isArray(placed.plugin)) return placed;
  const place = (plugin: unknown) =>
    typeof plugin === "string" && /^\.\.?[/\\]/.test(plugin) ? resolve(folder, plugin) : plugin;
  const plugins = placed.plugin.map((plugin: unknown) =>
    // With options of its own it is a list of two.
    Array.isArray(plugin) ? [place(plugin[0]), ...plugin.slice(1)] : place(plugin),
  );
  return { ...placed, plugin: plugins };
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

export interface SettingsForAll extends AcceptedSettings {
  effects: Effect[];
}

/** What of a folder's own file would hold everywhere. */
export function settingsForAll(settings: JsonRecord, folder: string, inForce: JsonRecord): SettingsForAll {
  const accepted = acceptedSettings(withOwnPlaces(settings, folder));
  const effects = [...settingsEffects(settings, inForce), ...choicesForAll(accepted.settings, inForce)];
  return { ...accepted, effects };
}

const CHOICES: Record<string, (value: string) => string> = {
  model: (model) => `Chooses the model ${model} in all your workspaces`,
  small_model: (model) => `Chooses the model ${model} for small tasks in all your workspaces`,
  default_agent: (agent) => `Chooses the agent ${agent} in all your workspaces`,
  disabled_providers: (ids) =>
    ids ? `Switches off in all your workspaces: ${ids}` : "Switches on every provider in all your workspaces",
};

/** They run nothing, but elsewhere somebody would wonder. `inForce` is what holds without them. */
function choicesForAll(settings: JsonRecord, inForce: JsonRecord): Effect[] {
  return Object.entries(CHOICES).flatMap(([key, words]) => {
    const value = settings[key];
    const isNews = value !== undefined && !isDeepStrictEqual(value, inForce[key]);
    return isNews ? [{ kind: "sets", text: words(plainLine([value].flat().join(", "))) } as const] : [];
  });
}
