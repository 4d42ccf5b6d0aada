// The folders outside a workspace that the agent may use without asking: "allow" entries of the engine's
// external-directory permissions. All other entries of that map are hidden here, and kept.
import { homedir } from "node:os";
import { ApiError } from "@tidewell/base/errors.ts";
import { type JsonRecord, withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import type { PermissionRule } from "../../platform/model/permissions.ts";
import { runtimeExternalDirectory } from "../../platform/store/engine-config-merge.ts";
import { expandPattern } from "./effective-permissions.ts";

/**
 * Limit, as each new folder is compared with all rules. A million comparisons take a second, and are far more than
 * anybody needs.
 */
const MAX_COMPARISONS = 1_000_000;

type Entry = [key: string, value: unknown];

export interface AuthorizedFolders {
  folders: string[];
  /** The other entries, in the map's order. */
  hiddenEntries: Entry[];
}

/**
 * Writes the path with forward slashes, without a slash or wildcard at the end, and without blanks around it. "/" is
 * the root.
 */
export function normalizeAuthorizedFolderPath(input?: string | null): string {
  const text = input?.trim() ?? "";
  if (text === "") return "";
  const plain = withoutVerbatimPrefix(withoutWildcard(text)).replaceAll("\\", "/");
  return withoutTrailingSlashes(plain) || "/";
}

export function externalDirectoryKeyToAuthorizedFolder(key: string, value: unknown): string | undefined {
  const pattern = key.trim();
  if (value !== "allow" || !pattern.endsWith("/*")) return undefined;
  return pattern === "/*" ? "/" : normalizeAuthorizedFolderPath(pattern.slice(0, -2));
}

export function authorizedFolderToExternalDirectoryKey(folder: string): string {
  return folder === "/" ? "/*" : `${folder}/*`;
}

/** Reads the folders. The workspace's own folder needs no permission, so it is neither shown nor kept. */
export function readAuthorizedFoldersFromOpencodeConfig(
  config: JsonRecord,
  ...ownNames: string[]
): AuthorizedFolders {
  const own = ownNames.map(normalizeAuthorizedFolderPath);
  const folders = new Set<string>();
  const hiddenEntries: Entry[] = [];
  for (const [key, value] of Object.entries(runtimeExternalDirectory(config))) {
    const folder = externalDirectoryKeyToAuthorizedFolder(key, value);
    if (folder === undefined) hiddenEntries.push([key, value]);
    else if (!own.includes(folder)) folders.add(folder);
  }
  return { folders: [...folders], hiddenEntries };
}

export function parseAuthorizedFoldersPayload(folders: unknown, ...ownNames: string[]): string[] {
  if (!Array.isArray(folders)) throw new ApiError(400, "invalid_payload", "folders must be an array");
  const own = ownNames.map(normalizeAuthorizedFolderPath);
  const wanted = folders.map((folder: unknown) => {
    if (typeof folder !== "string") {
      throw new ApiError(400, "invalid_payload", "folders must be an array of strings");
    }
    return normalizeAuthorizedFolderPath(folder);
  });
  return [...new Set(wanted)].filter((folder) => folder !== "" && !own.includes(folder));
}

/**
 * Returns the new map. The engine obeys the last rule that matches, so existing rules keep their order. A new folder
 * comes behind them, but before the rules about parts of it: otherwise a "deny" there would stop working.
 */
export function mergeAuthorizedFoldersIntoExternalDirectory(
  folders: readonly string[],
  current: JsonRecord,
): JsonRecord {
  const rules = Object.keys(current).length + folders.length;
  if (folders.length * rules > MAX_COMPARISONS) {
    throw new ApiError(400, "invalid_payload", "There are too many folders and permission rules");
  }
  const missing = new Set(folders);
  const requestedKeys = new Set(folders.map(authorizedFolderToExternalDirectoryKey));
  let entries = Object.entries(current).filter(([key, value]) => {
    const folder = externalDirectoryKeyToAuthorizedFolder(key, value);
    if (folder === undefined) return !requestedKeys.has(key);
    missing.delete(folder);
    return folders.includes(folder);
  });
  for (const folder of missing) {
    const isPart = ([key]: Entry) => limits(key, folder);
    const added: Entry = [authorizedFolderToExternalDirectoryKey(folder), "allow"];
    entries = [...entries.filter((entry) => !isPart(entry)), added, ...entries.filter(isPart)];
  }
  return Object.fromEntries(entries);
}

/**
 * Returns the rules that the person's own settings have for parts of these folders. The engine gets the folders last, so
 * the rules must follow once more.
 */
export function rulesWithinFolders(
  folders: readonly string[],
  rules: readonly PermissionRule[],
): PermissionRule[] {
  return rules.filter(
    ({ permission, pattern }) =>
      matchesPermissionPattern("external_directory", permission) &&
      folders.some((folder) => limits(pattern, folder)),
  );
}

/** Whether a rule covers a part of the folder, but not all of it. */
function limits(key: string, folder: string): boolean {
  const pattern = expandPattern(key.trim(), homedir()).replaceAll("\\", "/");
  const whole = expandPattern(authorizedFolderToExternalDirectoryKey(folder), homedir());
  const fixed = pattern.split(/[*?]/, 1)[0] ?? "";
  const meets = whole.startsWith(fixed) || fixed.startsWith(whole.slice(0, -1));
  return meets && !matchesPermissionPattern(whole, pattern);
}

function withoutWildcard(text: string): string {
  let end = text.length;
  while (end > 0 && text[end - 1] === "*") end--;
  const separator = text[end - 1];
  if (end === text.length || (separator !== "/" && separator !== "\\")) return text;
  return end === 1 ? "/" : text.slice(0, end - 1);
}

/** Removes the prefix with which Windows writes long paths. */
function withoutVerbatimPrefix(text: string): string {
  if (/^\\\\\?\\UNC\\/i.test(text)) return `\\\\${text.slice(8)}`;
  return /^\\\\\?\\[A-Za-z]:[\\/]?/.test(text) ? text.slice(4) : text;
}
