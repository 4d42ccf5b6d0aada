// What the app's page remembers, in files of the profile. The browser's own storage would write it down late, and keep
// what was deleted on the disk for weeks.
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { writeFileAtOnce } from "@tidewell/base/files.ts";
import { parseJsonOrNothing, textMembers } from "@tidewell/base/values.ts";
import type { Bridge } from "../shell/index.ts";
import { putAsideIfDamaged } from "./put-aside.ts";

/** Name of the folder in the profile. */
export const PAGE_MEMORY = "page-memory";
/**
 * The part of a value's name that says which file holds it. Several files, so that a long value isn't written again
 * with each change of a short one.
 */
const KIND = /^velmora:([a-z-]+)/;
/** The kinds with what the person has written and attached. All others can be lost without a word. */
const OWN_WORK = ["draft", "on-the-way", "answer", "attachments"];

export interface PageMemory {
  values(): Record<string, string>;
  /** Where damaged files with the person's own work were put aside. */
  damaged: readonly string[];
  /** Returns whether all of the person's own work is on the disk. */
  keep(changes: Record<string, string>): boolean;
  connect(bridge: Bridge): void;
}

export async function createPageMemory(folder: string): Promise<PageMemory> {
  const values = new Map<string, string>();
  /** The kinds whose present values aren't on the disk. */
  const unwritten = new Set<string>();
  const fileOf = (kind: string) => join(folder, `${kind}.json`);
  const damaged = await Promise.all(OWN_WORK.map((kind) => putAsideIfDamaged(fileOf(kind))));
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((one) => /^[a-z-]+\.json$/.test(one))) {
    const text = await readFile(join(folder, name), "utf8").catch(() => "");
    for (const [key, value] of Object.entries(textMembers(parseJsonOrNothing(text)))) values.set(key, value);
  }
  const write = (kind: string) => {
    const own = [...values].filter(([name]) => kindOf(name) === kind);
    try {
      writeFileAtOnce(fileOf(kind), JSON.stringify(Object.fromEntries(own)));
      unwritten.delete(kind);
    } catch {
      // Tried again with the next change.
    }
  };
  const keep = (changes: Record<string, string>) => {
    for (const [name, value] of Object.entries(changes)) {
      if (value) values.set(name, value);
      else values.delete(name);
      unwritten.add(kindOf(name));
    }
    // Written at once: the app may be killed at the next moment.
    for (const kind of unwritten) write(kind);
    return OWN_WORK.every((kind) => !unwritten.has(kind));
  };
  return {
    values: () => Object.fromEntries(values),
    damaged: damaged.filter((path) => path !== undefined),
    keep,
    connect: (bridge) => bridge.handle("tidewell:memory:keep", (_, changes) => keep(textMembers(changes))),
  };
}

function kindOf(name: string): string {
  return KIND.exec(name)?.[1] ?? "other";
}
