// Lists everything in a workspace's folder, in one order and page by page.
import type { Stats } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { withStats } from "./file-stats.ts";
import { type Found, type Walk, walkFolder } from "./walk.ts";

const FILE_SESSION_CATALOG_DEFAULT_LIMIT = 2000;
const FILE_SESSION_CATALOG_MAX_LIMIT = 10_000;
const FILE_BROWSER_EXCLUDED_DIRECTORIES = new Set([".git", ".opencode", "node_modules"]);
/** How many entries are sorted or merged before other requests get their turn. */
const SORT_STEP = 4096;

export interface CatalogEntry {
  path: string;
  kind: "file" | "dir";
  size: number;
  mtimeMs: number;
  revision: string;
}

export interface CatalogFilter {
  /** Limits the list to the entry of this name and everything below it. */
  prefix?: string;
  includeDirs: boolean;
  excludeHeavyDirectories: boolean;
}

export interface PageRange {
  /** The last path of the previous page, exactly as it was given out. */
  after?: string;
  limit: number;
}

export interface CatalogPage {
  total: number;
  truncated: boolean;
  items: CatalogEntry[];
}

/** One language for everybody, so that each page continues where the previous one ended. */
const { compare } = new Intl.Collator("en");

/** Compares by letters, then by case and accents, and at last by code units. */
function comparePaths(a: string, b: string): number {
  return compare(a, b) || (a < b ? -1 : a > b ? 1 : 0);
}

/** Returns the folder's paths that pass the filter, in catalog order. */
export async function listWorkspaceCatalogEntries(
  workspaceRoot: string,
  { prefix, includeDirs, excludeHeavyDirectories }: CatalogFilter,
  signal?: AbortSignal,
): Promise<Walk> {
  const without = excludeHeavyDirectories ? FILE_BROWSER_EXCLUDED_DIRECTORIES : undefined;
  const options = { from: prefix, without, signal };
  const { found, skipped } = await walkFolder(workspaceRoot, options).catch(unreadableWorkspace);
  const matching = found.filter(({ kind }) => includeDirs || kind === "file");
  return { found: await sortInSteps(matching), skipped: skipped.sort(comparePaths) };
}

/** Reads the metadata of one page's files only. If some have vanished, further files take their places. */
export async function readCatalogPage(
  workspaceRoot: string,
  listing: readonly Found[],
  { after, limit }: PageRange,
): Promise<CatalogPage> {
  const start = after === undefined ? 0 : countUpTo(listing, after);
  const items: CatalogEntry[] = [];
  let position = start;
  // Read one entry more than the page holds, to know whether there is another page.
  while (items.length <= limit && position < listing.length) {
    const next = listing.slice(position, position + limit + 1 - items.length);
    position += next.length;
    for (const { path, kind, mtimeMs, size: bytes } of await withStats(workspaceRoot, next)) {
      const size = kind === "dir" ? 0 : bytes;
      items.push({ path, kind, size, mtimeMs, revision: fileRevision({ mtimeMs, size }) });
    }
  }
  const vanished = position - start - items.length;
  const truncated = items.length > limit;
  return { total: listing.length - start - vanished, truncated, items: items.slice(0, limit) };
}

export function fileRevision({ mtimeMs, size }: Pick<Stats, "mtimeMs" | "size">): string {
  return `${Math.floor(mtimeMs)}:${size}`;
}

export function parseCatalogLimit(text: string | null): number {
  const limit = Math.trunc(Number(text || Number.NaN));
  if (!Number.isFinite(limit) || limit <= 0) return FILE_SESSION_CATALOG_DEFAULT_LIMIT;
  return Math.min(limit, FILE_SESSION_CATALOG_MAX_LIMIT);
}

function unreadableWorkspace(error: unknown): never {
  switch (errorCode(error)) {
    case "EACCES":
    case "EPERM": {
      const message = "TideWell does not have permission to list this workspace folder.";
      throw new ApiError(403, "workspace_permission_denied", message);
    }
    case "ENOENT":
    case "ENOTDIR":
      throw new ApiError(404, "workspace_not_found", "The workspace folder no longer exists.");
    default:
      throw error;
  }
}

/** Counts the entries up to and including this path, which may no longer exist. */
function countUpTo(listing: readonly Found[], path: string): number {
  let [low, high] = [0, listing.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (comparePaths(listing[middle]?.path ?? "", path) <= 0) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Merge sort with pauses. To sort 100,000 paths at once would block other requests. */
async function sortInSteps(found: Found[]): Promise<Found[]> {
  let runs: Found[][] = [];
  for (let start = 0; start < found.length; start += SORT_STEP) {
    runs.push(found.slice(start, start + SORT_STEP).sort((a, b) => comparePaths(a.path, b.path)));
    await nextTurn();
  }
  while (runs.length > 1) {
    const merged: Found[][] = [];
    for (let index = 0; index < runs.length; index += 2) {
      merged.push(await merge(runs[index] ?? [], runs[index + 1] ?? []));
    }
    runs = merged;
  }
  return runs[0] ?? [];
}

async function merge(left: Found[], right: Found[]): Promise<Found[]> {
  const result: Found[] = [];
  let [l, r] = [0, 0];
  for (;;) {
    const a = left[l];
    const b = right[r];
    if (!a) return result.concat(right.slice(r));
    if (!b) return result.concat(left.slice(l));
    if (comparePaths(a.path, b.path) <= 0) {
      result.push(a);
      l++;
    } else {
      result.push(b);
      r++;
    }
    if (result.length % SORT_STEP === 0) await nextTurn();
  }
}
