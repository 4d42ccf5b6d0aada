// Finds the plugin in its repository: which branch or tag a URL means, and which folder.
import { ApiError } from "@tidewell/base/errors.ts";
import { assertSettingDepth } from "@tidewell/base/json-depth.ts";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { fetchDefaultBranch, fetchTree, type Repository, type RepositoryTree } from "./code-host.ts";
import type { PluginSource } from "./source.ts";

export const MANIFEST = ".claude-plugin/plugin.json";

/** A plugin's folder at one state of its repository. */
export interface PluginFolder {
  root: string;
  /** By path. */
  files: ReadonlyMap<string, string>;
  /** Nothing for a file that is too large to be a part of a plugin. */
  read: (path: string) => Promise<string | undefined>;
  warn: (text: string) => void;
}

interface Candidate {
  ref: string;
  dir: string | null;
}

/** Names of branches may hold "/": the first reading of the URL that the host knows counts. */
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

/** The folder that holds the manifest: empty for the repository's own root, else with a "/" at its end. */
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

/** Nothing for what is no JSON, or is nested deeper than any real setting. */
export function parseJson(text = ""): unknown {
  try {
    const value: unknown = JSON.parse(text);
    assertSettingDepth(value);
    return value;
  } catch {
    return undefined;
  }
}
