// Finds out which files and addresses in the agent's words exist, and how a client can show them.
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { artifactPreviewForPath, contentTypeForPath, type Preview } from "./file-types.ts";
import { joinAllowed, MAX_PATH_LENGTH, resolveClientPath, resolveSafeChildPath } from "./paths.ts";
import { kindOf, statWithin } from "./real-place.ts";

const MAX_TARGETS = 80;
const URL_SCHEMES = new Set(["http:", "https:", "ws:", "wss:"]);

export interface ArtifactTarget {
  id: string;
  kind: "file" | "url";
  /** A path below the workspace's folder, or an address. */
  value: string;
  name: string;
  preview: Preview | "browser";
  confidence: number;
  reason: string;
  /** True for a file if there is a regular one. */
  exists: boolean;
  fileKind?: "file" | "dir" | "other";
  size?: number;
  updatedAt?: number;
  contentType?: string;
}

/**
 * Resolves the targets. Unusable ones are left out. If several mean the same, the one with the greatest confidence
 * stays, and among equals the last.
 */
export async function resolveWorkspaceArtifactTargets(
  workspaceRoot: string,
  targets: unknown,
): Promise<ArtifactTarget[]> {
  const requested: unknown[] = Array.isArray(targets) ? targets.slice(0, MAX_TARGETS) : [];
  const resolved = new Map<string, ArtifactTarget>();
  for (const target of await Promise.all(requested.map((request) => resolveTarget(workspaceRoot, request)))) {
    const known = target && resolved.get(target.id);
    if (target && (!known || target.confidence >= known.confidence)) resolved.set(target.id, target);
  }
  return [...resolved.values()];
}

async function resolveTarget(root: string, request: unknown): Promise<ArtifactTarget | undefined> {
  if (!isRecord(request) || typeof request.value !== "string" || !request.value.trim()) return undefined;
  const { kind, value, confidence, reason } = request;
  const certainty = {
    confidence: typeof confidence === "number" && Number.isFinite(confidence) ? confidence : 0,
    reason: typeof reason === "string" ? reason : "server",
  };
  return kind === "url"
    ? urlTarget(value.trim(), request, certainty)
    : fileTarget(root, value, certainty).catch(() => undefined);
}

type Certainty = Pick<ArtifactTarget, "confidence" | "reason">;

function urlTarget(text: string, { name }: JsonRecord, certainty: Certainty): ArtifactTarget | undefined {
  const url = parseUrl(text);
  if (!url || !URL_SCHEMES.has(url.protocol)) return undefined;
  const value = url.href;
  return {
    id: `url:${value}`,
    kind: "url",
    value,
    name: nonBlank(name) ?? value,
    preview: "browser",
    ...certainty,
    exists: true,
  };
}

async function fileTarget(
  root: string,
  text: string,
  certainty: Certainty,
): Promise<ArtifactTarget | undefined> {
  if (text.length > MAX_PATH_LENGTH) return undefined;
  // Keep a blank at the end, so that the path is refused, as a relative one would be.
  const absolute = text.includes(" ", text.trimEnd().length) ? text.trimStart() : text.trim();
  const value = isAbsolute(absolute) ? await pathBelow(root, absolute) : await resolveClientPath(root, text);
  if (value === undefined) return undefined;
  const stats = await statWithin(root, resolveSafeChildPath(root, value));
  return {
    id: `file:${value.toLowerCase()}`,
    kind: "file",
    value,
    name: value.slice(value.lastIndexOf("/") + 1),
    preview: artifactPreviewForPath(value),
    ...certainty,
    exists: stats?.isFile() ?? false,
    ...(stats && { fileKind: kindOf(stats), size: stats.size, updatedAt: stats.mtimeMs }),
    contentType: contentTypeForPath(value),
  };
}

/**
 * Returns the path below the workspace's folder. Like the person, the agent may name a file by way of a link to that
 * folder.
 */
async function pathBelow(root: string, path: string): Promise<string | undefined> {
  const place = liesWithin(root, path) ? path : join(await canonicalPath(dirname(path)), basename(path));
  if (!liesWithin(root, place)) return undefined;
  return joinAllowed(relative(root, place).split(sep).filter(Boolean));
}
