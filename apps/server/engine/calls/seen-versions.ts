// Notes in a conversation which version of a file the agent got there, to see later whether it was changed since.
import { stat } from "node:fs/promises";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

/** Returns the version of a file, or undefined if there is none. Each change gives it another one. */
export async function versionOf(path: string): Promise<string | undefined> {
  const info = await stat(path, { bigint: true }).catch(() => undefined);
  return info && `${info.mtimeNs}:${info.size}`;
}

/** Returns the file's version by its path. Such notes belong into the metadata of a part or of a tool's answer, as `seen`. */
export async function noteVersion(path: string): Promise<JsonRecord> {
  const version = await versionOf(path);
  return version === undefined ? {} : { [await canonicalPath(path)]: version };
}

/** Returns the version that a part notes for a file, or an empty text. `path` must be a real path. */
export function notedVersion({ metadata, state }: JsonRecord, path: string): string {
  const { seen } = ensurePlainObject(ensurePlainObject(state).metadata ?? metadata);
  return asText(ensurePlainObject(seen)[path]);
}
