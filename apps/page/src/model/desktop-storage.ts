// Keeps what the page remembers in files of the desktop app.
import type { DesktopMemory } from "../host/bridge.ts";
import type { KeptValues } from "./memory.ts";

/** `onKept` is told after each change whether all is on the disk. */
export function desktopStorage(memory: DesktopMemory, onKept: (isKept: boolean) => void): KeptValues {
  const values = new Map(Object.entries(memory.values));
  /** Changes of this moment. They go to the disk together, in this order. */
  const changes = new Map<string, string>();
  const send = () => {
    memory.keep(Object.fromEntries(changes)).then(onKept, (error) => console.warn(error));
    changes.clear();
  };
  const keep = (name: string, value: string) => {
    if (value) values.set(name, value);
    else values.delete(name);
    if (changes.size === 0) queueMicrotask(send);
    changes.set(name, value);
  };
  return {
    getItem: (name) => values.get(name) ?? null,
    setItem: keep,
    removeItem: (name) => keep(name, ""),
  };
}
