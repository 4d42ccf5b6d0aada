// Nothing goes to a hosted model that the person hasn't chosen.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import {
  asText,
  ensurePlainObject,
  type JsonRecord,
  parseJsonOrNothing,
  textsIn,
} from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir, opencodeDataDirs } from "@tidewell/paths";
import { FREE_PROVIDER } from "@tidewell/types/free-provider.ts";
import { isFreeModel, leaveOutFreeProvider } from "../../engine/configuration/free-provider.ts";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";

const { id, env } = FREE_PROVIDER;

/**
 * It stays on for whoever has a key for it, or names it or one of its models in their own settings. What the engine has
 * merged may come from a folder, whose choices then make way for the person's.
 */
export function switchOffFreeProvider(config: JsonRecord): void {
  const own = readOwnEngineSettings();
  const chosen: JsonRecord = Object.assign({}, ...own);
  const usualAgent = asText(chosen.default_agent);
  if (hasKey() || own.some((settings) => isNamed(settings, usualAgent)) || isNamedByFileOf(usualAgent))
    return;
  for (const key of leaveOutFreeProvider(config)) if (Object.hasOwn(chosen, key)) config[key] = chosen[key];
  config.disabled_providers = [...new Set([...textsIn(config.disabled_providers), id])];
}

/** The model of any other agent is no choice of the person's: plugins bring agents, too. */
function isNamed(
  { provider, enabled_providers, model, small_model, agent }: JsonRecord,
  usualAgent: string,
): boolean {
  const ofAgent = ensurePlainObject(ensurePlainObject(agent)[usualAgent]).model;
  return (
    Object.hasOwn(ensurePlainObject(provider), id) ||
    textsIn(enabled_providers).includes(id) ||
    [model, small_model, ofAgent].some(isFreeModel)
  );
}

function isNamedByFileOf(agent: string): boolean {
  const files = ["agent", "agents"].map((folder) => join(globalOpencodeConfigDir(), folder, `${agent}.md`));
  return files.some((file) => new RegExp(`^model:\\s*["']?${id}/`, "m").test(readText(file)));
}

function hasKey(): boolean {
  return env.some((name) => process.env[name]) || Object.hasOwn(storedKeys(), id);
}

function storedKeys(): JsonRecord {
  const [folder = ""] = opencodeDataDirs();
  return ensurePlainObject(parseJsonOrNothing(readText(join(folder, "auth.json"))));
}

function readText(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}
