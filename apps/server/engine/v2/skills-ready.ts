// Waits until the engine's skill catalog matches the skill files, so that no turn works with a skill that was changed
// or removed.
import { readdir } from "node:fs/promises";
import { join, sep } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { sleep } from "@tidewell/base/deadline.ts";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord } from "@tidewell/base/values.ts";
import type { CloudSkillSyncResult } from "./cloud-skills.ts";

const TIMEOUT_MS = 5000;
const INTERVAL_MS = 100;
const MAX_SKILL_BYTES = 1024 * 1024;

/** The files that the engine finds, and the texts that its catalog must show for valid skills. */
interface SkillFiles {
  paths: Set<string>;
  bodies: Map<string, string>;
}

/**
 * Waits for the catalog. `readNative` reads the engine's present catalog; if it throws, this function throws as well.
 */
export async function waitForTideWellV2Skills(
  directory: string,
  readNative: () => Promise<unknown>,
  cloud?: CloudSkillSyncResult,
): Promise<void> {
  const roots = workspaceNativeSkillRoots(await canonicalPath(directory));
  const cloudRoot = cloud && (await canonicalPath(cloud.root));
  const cloudFiles = await readCloudFiles(cloud);

  const isCurrent = (files: SkillFiles, catalog: Map<string, string>) => {
    const isOutdated = (path: string) =>
      (roots.some((root) => path.startsWith(root + sep)) && !files.paths.has(path)) ||
      (cloudRoot !== undefined && path.startsWith(cloudRoot + sep) && !cloudFiles.paths.has(path));
    return (
      [...files.bodies, ...cloudFiles.bodies].every(([path, body]) => catalog.get(path) === body) &&
      ![...catalog.keys()].some(isOutdated)
    );
  };
  const deadline = performance.now() + TIMEOUT_MS;
  // Read the files again each time: a change during the wait must not keep the turn from beginning.
  while (!isCurrent(await readSkillFiles(roots), await catalogBodies(await readNative()))) {
    await sleep(INTERVAL_MS);
    if (performance.now() >= deadline)
      throw new Error("Native skills did not reach the current workspace contents");
  }
}

/** Returns the folders where the engine looks for a workspace's own skills. */
export function workspaceNativeSkillRoots(root: string): string[] {
  return [
    join(root, ".opencode", "skills"),
    join(root, ".opencode", "skill"),
    join(root, ".claude", "skills"),
  ];
}

/** Returns the text that the engine publishes for a skill file, or undefined if it skips the file. */
export function nativeSkillBody(content: string): string | undefined {
  try {
    const { data, body } = parseFrontmatter(content);
    const { name = "", description = "", slash = false } = data;
    const isValid = typeof name === "string" && typeof description === "string" && typeof slash === "boolean";
    return isValid ? body.trim() : undefined;
  } catch {
    return undefined;
  }
}

async function readSkillFiles(roots: string[]): Promise<SkillFiles> {
  const files: SkillFiles = { paths: new Set(), bodies: new Map() };
  for (const root of roots) {
    for (const file of await scanSkillFiles(root)) {
      const path = await canonicalPath(file);
      files.paths.add(path);
      // Skip a file that can't be read, as no turn should wait for it.
      const reading = readBoundedRegularTextFile(file, { maxBytes: MAX_SKILL_BYTES });
      const content = await reading.catch(() => undefined);
      const body = content === undefined ? undefined : nativeSkillBody(content);
      if (body !== undefined) files.bodies.set(path, body);
    }
  }
  return files;
}

/**
 * Finds every Markdown file directly in the root, and every `SKILL.md` in folders below. Links to folders are not
 * followed.
 */
async function scanSkillFiles(folder: string, isRoot = true): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found: string[] = [];
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) found.push(...(await scanSkillFiles(path, false)));
    else if (entry.name === "SKILL.md" || (isRoot && entry.name.endsWith(".md"))) found.push(path);
  }
  return found;
}

/**
 * Reads the cloud's skills. A skill that the engine skips gets no text, as waiting for it would keep every turn from
 * beginning.
 */
async function readCloudFiles(cloud: CloudSkillSyncResult | undefined): Promise<SkillFiles> {
  const files: SkillFiles = { paths: new Set(), bodies: new Map() };
  for (const { location, content } of cloud?.state.skills ?? []) {
    const path = await canonicalPath(location);
    files.paths.add(path);
    const body = nativeSkillBody(content);
    if (body !== undefined) files.bodies.set(path, body);
  }
  return files;
}

async function catalogBodies(answer: unknown): Promise<Map<string, string>> {
  if (!isRecord(answer) || !Array.isArray(answer.data))
    throw new Error("Native skill catalog is unavailable");
  const bodies = new Map<string, string>();
  for (const entry of answer.data) {
    if (!isRecord(entry) || typeof entry.location !== "string" || typeof entry.content !== "string") continue;
    bodies.set(await canonicalPath(entry.location), entry.content.trim());
  }
  return bodies;
}
