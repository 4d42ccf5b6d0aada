// Reads and changes configuration files that people and other programs write too: JSON with comments.
import { editTextFile, jsonFileText, writeFileAtomic } from "./files.ts";
import { editJsoncPath, parseJsonc } from "./jsonc-text.ts";
import { ifMissing, readBoundedRegularTextFile } from "./read-file.ts";

/** Far above any real configuration. A syntax tree takes a hundred times the room of its text. */
export const MAX_CONFIG_BYTES = 1024 * 1024;

export interface JsoncReadOptions {
  /** Report a text that does not parse in the result instead of failing. */
  allowInvalid?: boolean;
  /** Every read is one of a regular file within a budget; the callers that depend on it say so. */
  regularFileOnly?: boolean;
  maxBytes?: number;
  signal?: AbortSignal;
}

export interface JsoncFile {
  /** Any JSON value; the fallback when the file is missing or not valid. */
  data: unknown;
  raw: string;
  invalid: boolean;
  missing: boolean;
}

export async function readJsoncFile(
  path: string,
  fallback: unknown,
  options: JsoncReadOptions = {},
): Promise<JsoncFile> {
  const raw = await readText(path, options);
  if (raw === undefined) return { data: fallback, raw: "", invalid: false, missing: true };
  const { root, value } = parseJsonc(raw);
  if (root) return { data: value, raw, invalid: false, missing: false };
  if (!options.allowInvalid) throw new Error(`${path} is not valid JSON with comments`);
  return { data: fallback, raw, invalid: true, missing: false };
}

async function readText(
  path: string,
  { maxBytes = MAX_CONFIG_BYTES, signal }: JsoncReadOptions,
): Promise<string | undefined> {
  try {
    return await readBoundedRegularTextFile(path, { maxBytes, signal });
  } catch (error) {
    signal?.throwIfAborted();
    return ifMissing(error);
  }
}

/** Replaces the whole file; comments in it are lost. */
export async function writeJsoncFile(path: string, value: unknown): Promise<void> {
  await writeFileAtomic(path, jsonFileText(value));
}

/** Sets or, without a value, removes one member; the rest of the file stays as it is, comments included. */
export async function updateJsoncPath(
  path: string,
  keyPath: readonly string[],
  value?: unknown,
): Promise<void> {
  const edit = (text: string | undefined) =>
    text === undefined && value === undefined ? undefined : editJsoncPath(text ?? "{}\n", keyPath, value);
  await editTextFile(path, edit, { maxBytes: MAX_CONFIG_BYTES });
}
