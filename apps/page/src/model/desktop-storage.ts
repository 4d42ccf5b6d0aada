// Keeps what the page remembers in files of the desktop app.
import type { DesktopMemory } from "../host/bridge.ts";
import type { KeptValues } from "./memory.ts";

/** Takes over values from `older`, where earlier versions of the app kept them. */
export function desktopStorage(memory: DesktopMemory, older: Storage): KeptValues {
  const values = new Map(Object.entries(memory.values));
  const keep = (name: string, value: string) => {
    if (value) values.set(name, value);
    else values.delete(name);
    memory.keep(name, value).catch((error) => console.warn(error));
  };
  if (values.size === 0) for (const [name, value] of Object.entries(older)) keep(name, String(value));
  if (older.length > 0) {
    older.clear();
    // Earlier versions had a second copy in this database.
    indexedDB.deleteDatabase("velmora");
  }
  return {
    getItem: (name) => values.get(name) ?? null,
    setItem: keep,
    removeItem: (name) => keep(name, ""),
  };
}
