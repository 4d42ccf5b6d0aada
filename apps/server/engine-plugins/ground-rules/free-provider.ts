// Switches off the engine's free hosted model unless the person has chosen it.
import { join } from "node:path";
import { readTextAtOnce } from "@tidewell/base/own-files.ts";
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
 * Switches the provider off, unless the person has a key for it, or names it or one of its models in their own
 * settings. If a folder's settings name one of its models, the person's choice takes their place.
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

/**
 * Whether settings choose the provider. Of all agents only the usual one counts, as plugins bring agents with models,
 * too.
 */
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
  return files.some((file) => new RegExp(`^model:\\s*["']?${id}/`, "m").test(readTextAtOnce(file)));
}

function hasKey(): boolean {
  return env.some((name) => process.env[name]) || Object.hasOwn(storedKeys(), id);
}

function storedKeys(): JsonRecord {
  const [folder = ""] = opencodeDataDirs();
  return ensurePlainObject(parseJsonOrNothing(readTextAtOnce(join(folder, "auth.json"))));
}
