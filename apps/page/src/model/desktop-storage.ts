// Keeps what the page remembers in files of the desktop app.
import type { DesktopMemory } from "../host/bridge.ts";
import type { KeptValues } from "./memory.ts";

/** `onKept` is told after each change whether all is on the disk. */
export function desktopStorage(memory: DesktopMemory, onKept: (isKept: boolean) => void): KeptValues {
  const values = new Map(Object.entries(memory.values));
  const keep = (name: string, value: string) => {
    if (value) values.set(name, value);
    else values.delete(name);
    memory.keep(name, value).then(onKept, (error) => console.warn(error));
  };
  return {
    getItem: (name) => values.get(name) ?? null,
    setItem: keep,
    removeItem: (name) => keep(name, ""),
  };
}
