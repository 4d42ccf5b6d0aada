// Keeps a folder's MCP servers apart from the person's own of the same name. The engine would merge the two entries, and
// so start one project's server with the keys of another's. But what the person has switched off stays off.
import { ensurePlainObject, isRecord, type JsonRecord, mergeConfigObjects } from "@tidewell/base/values.ts";
import { readOwnEngineSettings } from "../../engine/configuration/own-settings.ts";
import { type EngineFolder, settingsOfFolder } from "./folder-settings.ts";

export function keepServersApart(config: JsonRecord, folder: EngineFolder): void {
  const servers = ensurePlainObject(config.mcp);
  const own = ensurePlainObject(readOwnEngineSettings().reduce(mergeConfigObjects, {}).mcp);
  const brought = settingsOfFolder(folder).map(({ settings }) => ensurePlainObject(settings.mcp));
  for (const [name, entry] of Object.entries(brought.reduce(mergeConfigObjects, {}))) {
    const merged = Object.hasOwn(servers, name) ? servers[name] : undefined;
    // An entry without a place only changes the person's own, such as by switching it off.
    const isWhole = isRecord(entry) && (entry.command !== undefined || entry.url !== undefined);
    if (!isRecord(merged)) continue;
    const kept = isWhole ? membersOf(entry, merged) : merged;
    const isOff = ensurePlainObject(own[name]).enabled === false;
    servers[name] = isOff ? { ...kept, enabled: false } : kept;
  }
}

/** Takes the values from the merged entry, in which the engine has filled in variables and files. */
function membersOf(written: JsonRecord, merged: JsonRecord): JsonRecord {
  const members = Object.entries(written).map(([key, value]) => {
    const filled = merged[key];
    return [key, isRecord(value) && isRecord(filled) ? membersOf(value, filled) : filled];
  });
  return Object.fromEntries(members);
}
