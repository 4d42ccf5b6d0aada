// Small functions that several rooms need.
import { hash, randomUUID, timingSafeEqual } from "node:crypto";
import { access, mkdir, readFile, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { errorCode } from "./errors.ts";

export type JsonRecord = Record<string, unknown>;

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function ensurePlainObject(value: unknown): JsonRecord {
  return isRecord(value) ? value : {};
}

/** SHA-256 in lower-case hex: stored in place of tokens, so it must never change. */
export function hashToken(text: string): string {
  return hash("sha256", text);
}

export function shortId(): string {
  return randomUUID();
}

/** Compares secrets without telling by its duration how much of them agreed. */
export function equalSecrets(given: string, expected: string): boolean {
  return timingSafeEqual(Buffer.from(hashToken(given)), Buffer.from(hashToken(expected)));
}

export function parseList(text: string | undefined | null): string[] {
  if (!text) return [];
  return text
    .split(",")
    .map((piece) => piece.trim())
    .filter((piece) => piece !== "");
}

export function isText(value: unknown): value is string {
  return typeof value === "string";
}

/** The texts in a list; none if it is not a list. */
export function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(isText) : [];
}

/** The trimmed text, or undefined if it is no text or blank. */
export function nonBlank(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  return value.trim() || undefined;
}

/** A plain value as text; empty for nothing, and for an object or a list, which stand for no text. */
export function asText(value: unknown): string {
  return typeof value === "object" ? "" : String(value ?? "");
}

/** In one pass: a pattern would take quadratic time on a long run of slashes. */
export function withoutTrailingSlashes(text: string): string {
  let end = text.length;
  while (text[end - 1] === "/") end -= 1;
  return text.slice(0, end);
}

/**
 * Makes a folder, and those around it that are missing. Node's own way never ends where a file system takes no new
 * folders, as below "/proc".
 */
export async function ensureDir(path: string, mode?: number): Promise<void> {
  const make = () => mkdir(path, { mode }).catch(ifFolder(path));
  try {
    await make();
  } catch (error) {
    const parent = dirname(path);
    if (errorCode(error) !== "ENOENT" || parent === path) throw error;
    await ensureDir(parent, mode);
    await make();
  }
}

function ifFolder(path: string): (failure: unknown) => Promise<void> {
  return async (failure) => {
    const found = await stat(path).catch(() => undefined);
    if (!found?.isDirectory()) throw failure;
  };
}

export async function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

/** The value of a JSON text; undefined if the text is not valid. */
export function parseJsonOrNothing(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The parsed file, or undefined if there is none. A file that does not parse fails and is named. */
export async function readJsonFile(path: string): Promise<unknown> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch (cause) {
    throw new Error(`${path} is not valid JSON`, { cause });
  }
}

/** In the order of the items. The first failure is that of the whole. */
export async function mapWithConcurrency<T, R>(
  items: readonly T[],
  limit: number,
  work: (item: T) => Promise<R>,
): Promise<R[]> {
  const results: R[] = [];
  const queue = items.entries();
  let failed = false;
  const workUntilEmpty = async () => {
    for (const [index, item] of queue) {
      if (failed) return;
      try {
        results[index] = await work(item);
      } catch (error) {
        failed = true;
        throw error;
      }
    }
  };
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, workUntilEmpty));
  return results;
}
