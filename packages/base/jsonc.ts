// Reads and changes configuration files that people and other programs write too: JSON with comments.
import { editTextFile, jsonFileText, writeFileAtomic } from "./files.ts";
import { editJsoncPath, parseJsonc } from "./jsonc-text.ts";
import { ifMissing, readBoundedRegularTextFile } from "./read-file.ts";

/** Far larger than any real configuration. Limited, as a syntax tree needs a hundred times the memory of its text. */
export const MAX_CONFIG_BYTES = 1024 * 1024;

export interface JsoncReadOptions {
  /** Reports an invalid text in the result instead of throwing. */
  allowInvalid?: boolean;
  /** For callers that rely on this. It changes nothing, as every read accepts only regular files, up to a limit. */
  regularFileOnly?: boolean;
  maxBytes?: number;
  signal?: AbortSignal;
}

export interface JsoncFile {
  /** Any JSON value, or the fallback if the file is missing or invalid. */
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

/** Replaces the whole file. Its comments are lost. */
export async function writeJsoncFile(path: string, value: unknown): Promise<void> {
  await writeFileAtomic(path, jsonFileText(value));
}

/** Sets a member, or removes it if the value is undefined. The rest of the file stays unchanged, comments included. */
export async function updateJsoncPath(
  path: string,
  keyPath: readonly string[],
  value?: unknown,
): Promise<void> {
  const edit = (text: string | undefined) =>
    text === undefined && value === undefined ? undefined : editJsoncPath(text ?? "{}\n", keyPath, value);
  await editTextFile(path, edit, { maxBytes: MAX_CONFIG_BYTES });
}
