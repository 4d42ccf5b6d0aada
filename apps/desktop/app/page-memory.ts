// What the app's page remembers, in files of the profile. The browser's own storage would write it down late, and keep
// what was deleted on the disk for weeks.
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtOnce } from "@tidewell/base/files.ts";
import { parseJsonOrNothing, textMembers } from "@tidewell/base/values.ts";
import type { Bridge } from "../shell/index.ts";

/** Name of the folder in the profile. */
export const PAGE_MEMORY = "page-memory";
/**
 * The part of a value's name that says which file holds it. Several files, so that a long value isn't written again
 * with each change of a short one.
 */
const KIND = /^velmora:([a-z-]+)/;

export interface PageMemory {
  values(): Record<string, string>;
  connect(bridge: Bridge): void;
}

export function createPageMemory(folder: string): PageMemory {
  const values = new Map(readAll(folder));
  return {
    values: () => Object.fromEntries(values),
    connect: (bridge) =>
      bridge.handle("tidewell:memory:keep", (_, name, value) => {
        if (typeof name !== "string" || typeof value !== "string") return;
        if (value) values.set(name, value);
        else values.delete(name);
        const kind = kindOf(name);
        const own = [...values].filter(([other]) => kindOf(other) === kind);
        // Written at once: the app may be killed at the next moment. A value that finds no room now is written with the
        // next change.
        writeFileAtOnce(join(folder, `${kind}.json`), JSON.stringify(Object.fromEntries(own)));
      }),
  };
}

function kindOf(name: string): string {
  return KIND.exec(name)?.[1] ?? "other";
}

function readAll(folder: string): [string, string][] {
  return namesIn(folder)
    .filter((name) => /^[a-z-]+\.json$/.test(name))
    .flatMap((name) => Object.entries(readValues(join(folder, name))));
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Reads one file. A damaged file loses its own values, but doesn't stop the app's start. */
function readValues(path: string): Record<string, string> {
  try {
    return textMembers(parseJsonOrNothing(readFileSync(path, "utf8")));
  } catch {
    return {};
  }
}
