// Reads from release hosts which earlier versions can be installed.

import { parseUrl } from "@tidewell/base/http-url.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { asText, ensurePlainObject, isText, withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { type RecoveryArtifact, selectRecoveryArtifact, validRecoveryArtifactIdentity } from "./artifacts.ts";
import { releaseFolderUrl, type UpdatedApp } from "./channels.ts";
import { fetchManifest, fetchText, recoveryManifestName } from "./release-host.ts";
import { compareVersions, type Order, stableVersion } from "./versions.ts";

export interface CatalogEntry {
  version: string;
  url: string;
  sha512: string;
}

export interface RecoveryRelease {
  id: string;
  version: string;
  marking: "current" | "previous" | null;
  artifact: RecoveryArtifact;
  /** Path of the installer, if it is kept on this computer. */
  cachedFilePath: string | null;
}

/** Reads the list of releases. Returns undefined if there is none, or if any of it can't be read. */
export async function loadVelmoraRecoveryCatalog(
  { recoveryFeed }: UpdatedApp,
  fetchImpl: Transport,
): Promise<CatalogEntry[] | undefined> {
  const releases = recoveryFeed && (await fetchReleases(recoveryFeed, fetchImpl).catch(() => undefined));
  if (!releases) return undefined;
  const entries = releases.map(({ version, url, sha512 }) => ({
    version: asText(version).trim(),
    url: isText(url) ? parseUrl(url)?.href : "",
    sha512: asText(sha512).trim(),
  }));
  if (entries.some(({ url }) => url === undefined)) return undefined;
  return entries.flatMap(({ url, ...entry }) =>
    url && entry.sha512 && stableVersion(entry.version) ? [{ ...entry, url }] : [],
  );
}

/** Finds the installer of a version, with a new request each time. */
export async function resolveRecoveryArtifact(
  app: UpdatedApp,
  version: string,
  fetchImpl: Transport,
): Promise<RecoveryArtifact | undefined> {
  try {
    const { recoveryFeed, platform, arch, distribution } = app;
    if (!recoveryFeed) {
      const url = `${releaseFolderUrl(version)}/${recoveryManifestName(app)}`;
      return selectRecoveryArtifact(await fetchManifest(fetchImpl, url), { ...app, version });
    }
    const releases = await fetchReleases(recoveryFeed, fetchImpl);
    const { url, sha512 } = releases.find((entry) => asText(entry.version).trim() === version) ?? {};
    if (!isText(url) || !isText(sha512)) return undefined;
    const target = { version, platform, arch, distribution };
    const artifact = { ...target, url: new URL(url).href, sha512: sha512.trim() };
    return validRecoveryArtifactIdentity(artifact) ? artifact : undefined;
  } catch {
    return undefined;
  }
}

export interface ReleaseChoice {
  versions: readonly unknown[];
  currentVersion?: unknown;
  previousVersion?: unknown;
  /** The organisation's rules about versions. */
  minimumVersion?: unknown;
  allowedVersions?: unknown;
  resolveArtifact(version: string): Promise<(RecoveryArtifact & { cachedFilePath?: string }) | undefined>;
  limit?: number;
}

/**
 * Returns the offered versions, the newest first. A version whose installer can't be found is left out, and no older
 * one takes its place.
 */
export async function compatibleRecoveryReleases(choice: ReleaseChoice): Promise<RecoveryRelease[]> {
  const { versions, allowedVersions, resolveArtifact, limit = 5 } = choice;
  const [current, previous, minimum] = [
    choice.currentVersion,
    choice.previousVersion,
    choice.minimumVersion,
  ].map(stableVersion);
  const allowed = Array.isArray(allowedVersions) ? new Set(allowedVersions.map(stableVersion)) : undefined;
  const offered = new Set(versions.map(stableVersion).filter((version) => version !== null));
  const kept = [...offered]
    .filter((version) => !minimum || compareStableVersions(version, minimum) !== -1)
    .filter((version) => !allowed || allowed.has(version))
    .sort((one, other) => compareStableVersions(other, one) ?? 0)
    .slice(0, limit);
  // All at once: one after another, a host that hangs would hold up the list for each version.
  const found = await Promise.all(kept.map(resolveArtifact));
  return kept.flatMap((version, index): RecoveryRelease[] => {
    const { cachedFilePath = null, ...artifact } = found[index] ?? {};
    const marking = version === current ? "current" : version === previous ? "previous" : null;
    return "url" in artifact ? [{ id: version, version, marking, artifact, cachedFilePath }] : [];
  });
}

/** Returns null when either text is no stable version. */
export function compareStableVersions(left: unknown, right: unknown): Order | null {
  const [one, other] = [stableVersion(left), stableVersion(right)];
  return one && other ? compareVersions(one, other) : null;
}

async function fetchReleases(feed: string, fetchImpl: Transport) {
  const url = `${withoutTrailingSlashes(feed)}/velmora-releases.json`;
  const { releases } = ensurePlainObject(
    JSON.parse(await fetchText(fetchImpl, url, "application/json, */*")),
  );
  return Array.isArray(releases) ? releases.map(ensurePlainObject) : [];
}
