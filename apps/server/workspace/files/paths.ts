// Turns a client's text into the path of a file below a folder, with "/" between names.
import { lstat } from "node:fs/promises";
import { join, resolve, sep } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { WINDOWS_RESERVED_PATH_COMPONENT } from "@tidewell/base/file-name.ts";
import { textOrEmpty } from "@tidewell/base/values.ts";

const MAX_PATH_COMPONENT_BYTES = 255;
/** The greatest length of a path on any system. */
export const MAX_PATH_LENGTH = 32_767;
const SYSTEM_PATH_BYTES = new Map<string, number>([
  ["win32", MAX_PATH_LENGTH],
  ["darwin", 1_024],
]);
/** Greatest length of a target, which leaves room for the name of a temporary file. */
const MAX_TARGET_BYTES = (SYSTEM_PATH_BYTES.get(process.platform) ?? 4_096) - 64;

/** Prefixes by which clients and agents name the workspace itself. Each is removed once, in this order. */
const WORKSPACE_PREFIXES = [
  /^workspaces\/[^/]+\//i,
  /^workspace\/(ws_[^/]+|\d+|[0-9a-f-]{6,})\//i,
  /^workspace\//,
];

const COMPONENT_RULES: [(name: string) => boolean, string][] = [
  [(name) => name === "." || name === "..", "Path traversal is not allowed"],
  [(name) => name.includes(":"), "Path components must not contain colons"],
  [(name) => /[. ]$/.test(name), "Path components must not end with a dot or space"],
  [
    (name) => WINDOWS_RESERVED_PATH_COMPONENT.test(name),
    "Path components must not use Windows reserved device names",
  ],
  [
    (name) => Buffer.byteLength(name) > MAX_PATH_COMPONENT_BYTES,
    `Path components must not exceed ${MAX_PATH_COMPONENT_BYTES} UTF-8 bytes`,
  ],
];

/**
 * Returns the path below `root` that a client means. If something exists under exactly the given text, that is meant:
 * it may be a folder called "workspace", or a name that begins with a blank. Only the rest of the text is normalised.
 */
export async function resolveClientPath(root: string, input: unknown): Promise<string> {
  const given = textOrEmpty(input);
  if (given.length > MAX_PATH_LENGTH) throw invalidPath("Path is too long");
  const text = sep === "\\" ? given.replaceAll("\\", "/") : given;
  const names = namesIn(withoutStart(text));
  const count = await countExisting(root, names);
  if (count > 0) {
    const rest = names.slice(count).join("/");
    return joinAllowed([...names.slice(0, count), ...(rest ? namesIn(cleaned(rest)) : [])]);
  }
  const clean = text.trim() && cleaned(text).trimStart();
  if (clean !== text) return resolveClientPath(root, clean);
  let path = withoutStart(text);
  for (const prefix of WORKSPACE_PREFIXES) {
    // Check again for each prefix: a real folder may follow the first prefix, and look like the second.
    if ((await countExisting(root, namesIn(path))) === 0) path = path.replace(prefix, "");
  }
  return joinAllowed(namesIn(path));
}

/** Works like `resolveClientPath`, but doesn't look at the disk. */
export function normalizeWorkspaceRelativePath(
  input: unknown,
  { allowSubdirs }: { allowSubdirs: boolean },
): string {
  const text = textOrEmpty(input);
  if (text.trim() === "") throw invalidPath("Path is required");
  let path = withoutStart(cleaned(text).trimStart());
  for (const prefix of WORKSPACE_PREFIXES) path = path.replace(prefix, "");
  const names = namesIn(path);
  if (names.length > 1 && !allowSubdirs) throw invalidPath("Subdirectories are not allowed");
  return joinAllowed(names);
}

/** Joins the names to a path. Throws if clients may not use one of them. */
export function joinAllowed(names: readonly string[]): string {
  if (names.length === 0) throw invalidPath("Path is required");
  for (const name of names) {
    const broken = COMPONENT_RULES.find(([breaks]) => breaks(name));
    if (broken) throw invalidPath(broken[1]);
  }
  return names.join("/");
}

/** Returns the absolute path of a place below `root`, by the texts alone. */
export function resolveSafeChildPath(root: string, path: string): string {
  const folder = resolve(root);
  const target = resolve(folder, path);
  if (target === folder) throw invalidPath("Path must point to a file");
  if (!liesWithin(folder, target)) throw traversal();
  if (Buffer.byteLength(target) > MAX_TARGET_BYTES) throw invalidPath("Path is too long");
  return target;
}

export function invalidPath(message: string): ApiError {
  return new ApiError(400, "invalid_path", message);
}

/** `link` names the link that leads out of the folder, if the path itself lies within it. */
export function traversal(link?: string): ApiError {
  return new ApiError(400, "invalid_path", "Path traversal is not allowed", link && { link });
}

function withoutStart(path: string): string {
  return path.replace(/^\/+/, "").replace(/^\.\//, "");
}

function namesIn(path: string): string[] {
  return path.split("/").filter((name) => name !== "");
}

/** Removes white space at the end, and leaves only "/" between names. */
function cleaned(text: string): string {
  if (text.includes("\0")) throw invalidPath("Path contains null byte");
  const trimmed = text.trimEnd();
  if (text.includes(" ", trimmed.length)) {
    throw invalidPath("Path components must not end with a dot or space");
  }
  return trimmed.replaceAll("\\", "/");
}

/** Counts how many of the names, from the first on, lead to something that exists. */
async function countExisting(root: string, names: readonly string[]): Promise<number> {
  if (names.includes("..") || names.includes(".")) return 0;
  let path = root;
  for (const [index, name] of names.entries()) {
    path = join(path, name);
    const exists = await lstat(path).then(
      () => true,
      () => false,
    );
    if (!exists) return index;
  }
  return names.length;
}
