// Finds the installer of a version. The texts of a release host are never trusted: only an address that follows the
// rules is fetched.

import { parseUrl } from "@tidewell/base/http-url.ts";
import { buildSettings } from "@tidewell/types";
import { type Flavor, releaseFolderUrl, type UpdatedApp } from "./channels.ts";
import { architectureName, type ManifestFile } from "./release-host.ts";
import { stableVersion } from "./versions.ts";

export interface RecoveryArtifact {
  version: string;
  platform: string;
  arch: string;
  distribution: string;
  url: string;
  /** Digest in base64. */
  sha512: string;
}

export type RecoveryTarget = Pick<UpdatedApp, "platform" | "arch" | "distribution">;

/** How the installers of each system are called, and how their names end. */
export const SYSTEMS: Record<string, { name: string; extension: string }> = {
  darwin: { name: "mac", extension: ".dmg" },
  win32: { name: "win", extension: ".exe" },
  linux: { name: "linux", extension: ".AppImage" },
};
const ARCHITECTURES = ["arm64", "x64"];
const FLAVORS: Record<Flavor, string> = { public: "", cloud: "cloud-", enterprise: "enterprise-" };

export function selectRecoveryArtifact(
  files: readonly ManifestFile[],
  { version: rawVersion, platform, arch, distribution }: RecoveryTarget & { version: unknown },
): RecoveryArtifact | undefined {
  const version = stableVersion(rawVersion);
  const system = SYSTEMS[platform];
  if (!version || !system) return undefined;
  const token = `-${architectureName(platform, arch)}-`;
  const folder = `${releaseFolderUrl(version)}/`;
  for (const { url: given, sha512 = "" } of files) {
    const isCandidate = given.includes(token) && given.endsWith(system.extension) && sha512.trim() !== "";
    const url = isCandidate && URL.canParse(given, folder) ? new URL(given, folder).href : "";
    if (!url.startsWith(folder)) continue;
    const artifact = { version, platform, arch, distribution, url, sha512: sha512.trim() };
    return validRecoveryArtifactIdentity(artifact) ? artifact : undefined;
  }
  return undefined;
}

/** Whether the address can only be that of the version's installer. */
export function validRecoveryArtifactIdentity(artifact: RecoveryArtifact): boolean {
  const { version, platform, arch, distribution, url: address, sha512 } = artifact;
  const url = parseUrl(address);
  const isKnown =
    Object.hasOwn(SYSTEMS, platform) && ARCHITECTURES.includes(arch) && Object.hasOwn(FLAVORS, distribution);
  const isComplete = stableVersion(version) === version && sha512.trim() !== "";
  if (!isKnown || !isComplete || url?.protocol !== "https:") return false;
  if (isSelfHosted(artifact)) return url.pathname === `/win/stable/Velmora-Setup-${version}.exe`;
  const folder = new URL(`${releaseFolderUrl(version)}/`);
  if (url.host !== folder.host || !url.pathname.startsWith(folder.pathname)) return false;
  return url.pathname.split("/").at(-1) === installerName(artifact);
}

/** Returns the address that stands for a version's own file. Only the file itself tells its digest. */
export function ownFileUrl(target: RecoveryTarget, version: string): string {
  return `${releaseFolderUrl(version)}/${installerName({ ...target, version })}`;
}

/**
 * Whether this app can open the installer. Of the installers on the release host, that is only the public one for
 * Windows.
 */
export function isOpenedHere(
  { platform, distribution }: RecoveryTarget,
  artifact: RecoveryArtifact,
): boolean {
  return !isSelfHosted(artifact) || (platform === "win32" && distribution === "public");
}

export function installerFileName({ url }: Pick<RecoveryArtifact, "url">): string {
  return new URL(url).pathname.split("/").at(-1) ?? "";
}

/**
 * Whether the installer lies on the release host itself. The folders of single versions don't count, even if they lie
 * on the same host.
 */
function isSelfHosted({ url, version }: Pick<RecoveryArtifact, "url" | "version">): boolean {
  const address = parseUrl(url);
  const isInFolder = address?.href.startsWith(`${releaseFolderUrl(version)}/`);
  return !isInFolder && address?.host === new URL(buildSettings().releaseOrigin).host;
}

function installerName({
  version,
  platform,
  arch,
  distribution,
}: Omit<RecoveryArtifact, "url" | "sha512">): string {
  const system = SYSTEMS[platform];
  const flavor = Object.entries(FLAVORS).find(([name]) => name === distribution)?.[1] ?? "";
  return `tidewell-${flavor}${system?.name}-${architectureName(platform, arch)}-${version}${system?.extension}`;
}
