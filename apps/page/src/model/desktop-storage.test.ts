/*
 * Opens the storage twice over one fake browser storage and one map of files, and compares what
 * each opening reads.
 */
import { expect, it, vi } from "vitest";
import { desktopStorage } from "./desktop-storage.ts";

it("takes over what an earlier version has kept, and leaves nothing there", () => {
  // Properties defined this way are not enumerable, so `Object.keys` counts the kept entries
  // without `length` and `clear`.
  const older = Object.defineProperties({ "velmora:draft:w:c": "Half a thought" } as unknown as Storage, {
    length: { get: () => Object.keys(older).length },
    clear: { value: () => Object.keys(older).forEach((name) => void Reflect.deleteProperty(older, name)) },
  });
  vi.stubGlobal("indexedDB", { deleteDatabase: () => {} });
  const files = new Map<string, string>();
  // `Map.set` returns the map itself, so the promise resolves to true.
  const keep = async (name: string, value: string) => files.set(name, value) === files;
  const open = () => desktopStorage({ values: Object.fromEntries(files), keep }, older, () => {});
  expect(open().getItem("velmora:draft:w:c")).toBe("Half a thought");
  expect(Object.keys(older)).toEqual([]);
  expect(open().getItem("velmora:draft:w:c")).toBe("Half a thought");
});
