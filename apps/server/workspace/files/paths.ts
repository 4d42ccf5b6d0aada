// How the text of a client becomes the path of a file below a folder: components joined by "/".
import { lstat } from "node:fs/promises";
import { join, resolve, sep } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { WINDOWS_RESERVED_PATH_COMPONENT } from "@tidewell/base/file-name.ts";
import { textOrEmpty } from "@tidewell/base/values.ts";

const MAX_PATH_COMPONENT_BYTES = 255;
/** No system takes longer paths. */
export const MAX_PATH_LENGTH = 32_767;
const SYSTEM_PATH_BYTES = new Map<string, number>([
  ["win32", MAX_PATH_LENGTH],
  ["darwin", 1_024],
]);
/** Leaves some room for the name of a temporary file. */
const MAX_TARGET_BYTES = (SYSTEM_PATH_BYTES.get(process.platform) ?? 4_096) - 64;

/** How clients and agents write the workspace itself in front of a path; each is taken off once, in this order. */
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
 * The path that a client means below `root`. What lies there under exactly the given text is meant, be it a folder
 * called "workspace" or a name that begins with a blank; only the rest of the text is normalised.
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
    // Checked again for each prefix: what follows the first may be a real folder that looks like the next.
    if ((await countExisting(root, namesIn(path))) === 0) path = path.replace(prefix, "");
  }
  return joinAllowed(namesIn(path));
}

/** As `resolveClientPath`, without a look at what exists. */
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

/** The path made of these names, if clients may use them all. */
export function joinAllowed(names: readonly string[]): string {
  if (names.length === 0) throw invalidPath("Path is required");
  for (const name of names) {
    const broken = COMPONENT_RULES.find(([breaks]) => breaks(name));
    if (broken) throw invalidPath(broken[1]);
  }
  return names.join("/");
}

/** The absolute path of something below `root`, judged by the texts alone. */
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

/** `link` is what leads out of the folder, where that is no fault of the path itself. */
export function traversal(link?: string): ApiError {
  return new ApiError(400, "invalid_path", "Path traversal is not allowed", link && { link });
}

function withoutStart(path: string): string {
  return path.replace(/^\/+/, "").replace(/^\.\//, "");
}

function namesIn(path: string): string[] {
  return path.split("/").filter((name) => name !== "");
}

/** Without white space at the end and with "/" alone between names. */
function cleaned(text: string): string {
  if (text.includes("\0")) throw invalidPath("Path contains null byte");
  const trimmed = text.trimEnd();
  if (text.includes(" ", trimmed.length)) {
    throw invalidPath("Path components must not end with a dot or space");
  }
  return trimmed.replaceAll("\\", "/");
}

/** How many of the names, from the first on, lead to something that exists. */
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
