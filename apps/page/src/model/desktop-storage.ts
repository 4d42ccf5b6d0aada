// Keeps what the page remembers in files of the desktop app.
import type { DesktopMemory } from "../host/bridge.ts";
import type { KeptValues } from "./memory.ts";

/**
 * Takes over values from `older`, where earlier versions of the app kept them. `onKept` is told after each change whether
 * all is on the disk.
 */
export function desktopStorage(
  memory: DesktopMemory,
  older: Storage,
  onKept: (isKept: boolean) => void,
): KeptValues {
  const values = new Map(Object.entries(memory.values));
  const keep = (name: string, value: string) => {
    if (value) values.set(name, value);
    else values.delete(name);
    memory.keep(name, value).then(onKept, (error) => console.warn(error));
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
