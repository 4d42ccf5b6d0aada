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
import { opencodeDataDirs } from "@tidewell/paths";
import { FREE_PROVIDER } from "@tidewell/types/free-provider.ts";

const { id, env } = FREE_PROVIDER;

/** It stays on for whoever has a key for it, or names it or one of its models in the engine's settings. */
export function switchOffFreeProvider(config: JsonRecord): void {
  if (isNamed(config) || hasKey()) return;
  config.disabled_providers = [...new Set([...textsIn(config.disabled_providers), id])];
}

/** The model of any other agent is no choice of the person's: plugins bring agents, too. */
function isNamed(config: JsonRecord): boolean {
  const { provider, enabled_providers, model, small_model, agent, default_agent } = config;
  const ofAgent = ensurePlainObject(ensurePlainObject(agent)[asText(default_agent)]).model;
  return (
    Object.hasOwn(ensurePlainObject(provider), id) ||
    textsIn(enabled_providers).includes(id) ||
    [model, small_model, ofAgent].some((name) => String(name).startsWith(`${id}/`))
  );
}

function hasKey(): boolean {
  return env.some((name) => process.env[name]) || Object.hasOwn(storedKeys(), id);
}

function storedKeys(): JsonRecord {
  try {
    const [folder = ""] = opencodeDataDirs();
    return ensurePlainObject(parseJsonOrNothing(readFileSync(join(folder, "auth.json"), "utf8")));
  } catch {
    return {};
  }
}
