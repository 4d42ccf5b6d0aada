// Notes in a conversation which version of a file the agent got there, and how much of it. So it is seen later whether
// the file was changed since, and whether the agent may replace it.
import { stat } from "node:fs/promises";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { decodeText } from "@tidewell/base/encoded-text.ts";
import { readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

/** The first and the last line that the agent got, and the number of all. */
export type SeenLines = readonly [first: number, last: number, all: number];

/** Says that the agent got every line, however many there are. */
export const WHOLE: SeenLines = [1, 1, 1];

/** As much as the agent gets of a file at once. */
export const SHOWN = { bytes: 48_000, lines: 2000, characters: 2000 };

/** Returns the version of a file, or undefined if there is none. Each change gives it another one. */
export async function versionOf(path: string): Promise<string | undefined> {
  const info = await stat(path, { bigint: true }).catch(() => undefined);
  return info && `${info.mtimeNs}:${info.size}`;
}

/**
 * Returns a note about a file by its path. Such notes belong into the metadata of a part or of a tool's answer, as
 * `seen`. Without `lines`, the agent got as much as it gets at once.
 */
export async function noteVersion(path: string, lines?: SeenLines): Promise<JsonRecord> {
  const version = await versionOf(path);
  if (version === undefined) return {};
  const seen = lines ?? ((await isShownWhole(path)) ? WHOLE : undefined);
  return { [await canonicalPath(path)]: { version, ...(seen && { lines: seen }) } };
}

/** Returns all notes of a part, by the files' real paths. */
export function notesOf({ metadata, state }: JsonRecord): JsonRecord {
  return ensurePlainObject(ensurePlainObject(ensurePlainObject(state).metadata ?? metadata).seen);
}

async function isShownWhole(path: string): Promise<boolean> {
  const bytes = await readBoundedRegularFile(path, { maxBytes: SHOWN.bytes }).catch(() => undefined);
  const lines = (bytes && decodeText(bytes))?.text.split(/\r?\n|\r/);
  return !!lines && lines.length <= SHOWN.lines && lines.every(({ length }) => length <= SHOWN.characters);
}
