// Keeps folders from choosing the engine's free hosted service. The service answers wherever settings name it or one of
// its models, but only the person may choose it.
import { ensurePlainObject, isRecord, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { FREE_PROVIDER } from "@tidewell/types/free-provider.ts";

const { id } = FREE_PROVIDER;

export function isFreeModel(name: unknown): boolean {
  return String(name).startsWith(`${id}/`);
}

/**
 * Removes the service from settings that a folder has brought. Returns the keys that are gone, such as
 * "agent.build.model".
 */
export function leaveOutFreeProvider(settings: JsonRecord): string[] {
  const holders = ["agent", "mode", "command"].flatMap((group) =>
    Object.entries(ensurePlainObject(settings[group])).map(([name, holder]) => [`${group}.${name}.`, holder]),
  );
  const gone: string[] = [];
  for (const [place, holder] of [["", settings], ...holders]) {
    for (const key of ["model", "small_model"]) {
      if (!isRecord(holder) || !isFreeModel(holder[key])) continue;
      delete holder[key];
      gone.push(`${place}${key}`);
    }
  }
  const { provider, enabled_providers: enabled } = settings;
  if (isRecord(provider) && Object.hasOwn(provider, id)) {
    delete provider[id];
    gone.push(`provider.${id}`);
  }
  if (textsIn(enabled).includes(id)) {
    const others = textsIn(enabled).filter((name) => name !== id);
    // An empty list would leave the person without any model.
    if (others.length > 0) settings.enabled_providers = others;
    else delete settings.enabled_providers;
    gone.push("enabled_providers");
  }
  return gone;
}
