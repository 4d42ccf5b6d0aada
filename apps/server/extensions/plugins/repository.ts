// Finds a plugin in its repository: the branch or tag that a URL means, and the folder.
import { ApiError } from "@tidewell/base/errors.ts";
import { assertSettingDepth } from "@tidewell/base/json-depth.ts";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { fetchDefaultBranch, fetchTree, type Repository, type RepositoryTree } from "./code-host.ts";
import type { PluginSource } from "./source.ts";

export const MANIFEST = ".claude-plugin/plugin.json";

/** A plugin's folder at one commit of its repository. */
export interface PluginFolder {
  root: string;
  /** The sha of each file, by path. */
  files: ReadonlyMap<string, string>;
  /** Reads a file. Returns undefined for one that is too large for a part of a plugin. */
  read: (path: string) => Promise<string | undefined>;
  warn: (text: string) => void;
}

interface Candidate {
  ref: string;
  dir: string | null;
}

/**
 * Finds the branch or tag. Names of branches may contain "/", so several readings of the URL are tried. The first one
 * that the host knows counts.
 */
export async function resolveRefAndTree(
  repository: Repository,
  source: PluginSource,
  explicitRef: string | undefined,
): Promise<Candidate & { tree: RepositoryTree }> {
  let failure: unknown = new ApiError(
    404,
    "plugin_ref_not_found",
    "Could not resolve the requested branch or tag",
  );
  for (const candidate of await candidatesFor(repository, source, explicitRef)) {
    try {
      return { ...candidate, tree: await fetchTree(repository, candidate.ref) };
    } catch (error) {
      repository.signal?.throwIfAborted();
      failure = error;
    }
  }
  throw failure;
}

async function candidatesFor(
  repository: Repository,
  { treeSegments, dir }: PluginSource,
  explicitRef: string | undefined,
): Promise<Candidate[]> {
  if (explicitRef) {
    const path = treeSegments?.join("/") ?? "";
    if (path === explicitRef) return [{ ref: explicitRef, dir: null }];
    const isBelow = path.startsWith(`${explicitRef}/`);
    return [{ ref: explicitRef, dir: isBelow ? path.slice(explicitRef.length + 1) : dir }];
  }
  if (!treeSegments) return [{ ref: await fetchDefaultBranch(repository), dir: null }];
  return treeSegments.map((_segment, index) => ({
    ref: treeSegments.slice(0, index + 1).join("/"),
    dir: treeSegments.slice(index + 1).join("/") || null,
  }));
}

/**
 * Returns the folder that holds the manifest: an empty text for the repository's root, else a path with "/" at its end.
 */
export function locatePluginRoot({ files }: RepositoryTree, dir: string | null): string {
  if (dir !== null) {
    const root = `${withoutTrailingSlashes(dir)}/`;
    if (files.has(root + MANIFEST)) return root;
    throw manifestNotFound(`under ${root}`);
  }
  const roots = [...files.keys()]
    .filter((path) => path === MANIFEST || path.endsWith(`/${MANIFEST}`))
    .map((path) => ({ path: path.slice(0, -MANIFEST.length), depth: path.split("/").length }))
    .sort((a, b) => a.depth - b.depth || a.path.localeCompare(b.path));
  const [first] = roots;
  if (!first) throw manifestNotFound("in this repository");
  const equals = roots.filter(({ depth }) => depth === first.depth);
  if (equals.length === 1) return first.path;
  const folders = equals.map(({ path }) => withoutTrailingSlashes(path)).join(", ");
  const message = `Multiple plugins found (${folders}). Add the plugin directory to the URL, e.g. /tree/main/<dir>.`;
  throw new ApiError(400, "plugin_ambiguous", message);
}

function manifestNotFound(place: string): ApiError {
  return new ApiError(404, "plugin_manifest_not_found", `No ${MANIFEST} found ${place}`);
}

/** Returns undefined for a text that is no JSON, or is nested deeper than any real setting. */
export function parseJson(text = ""): unknown {
  try {
    const value: unknown = JSON.parse(text);
    assertSettingDepth(value);
    return value;
  } catch {
    return undefined;
  }
}
