// Keeps the installer of one good version, so that the way back needs no network.
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { asText, ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { downloadVerified, type OneFileProgram, type VerifiedDownload } from "../shell/index.ts";
import {
  installerFileName,
  ownFileUrl,
  type RecoveryArtifact,
  type RecoveryTarget,
  validRecoveryArtifactIdentity,
} from "./artifacts.ts";
import type { UpdatedApp } from "./channels.ts";
import { stableVersion } from "./versions.ts";

/**
 * The path can point into the backup folder as well as the cache folder, since
 * readCachedRecoveryArtifact returns whichever place holds a file that passes the check.
 */
export interface CachedInstaller {
  artifact: RecoveryArtifact;
  filePath: string;
}

type Owner = Pick<UpdatedApp, "userData">;

/**
 * Lies beside the installer in the same folder, so one rename moves both and they can't come from
 * different versions.
 */
const METADATA = "metadata.json";

/** Downloads the installer, and returns its path. */
export async function cacheVerifiedRecoveryArtifact(
  app: Owner,
  artifact: RecoveryArtifact,
  fetchArtifact: VerifiedDownload["fetch"],
): Promise<string> {
  const { url, sha512 } = artifact;
  const cached = await replaceCached(app, artifact, async (path) => {
    await downloadVerified({
      url,
      sha512,
      path,
      fetch: fetchArtifact,
      refuse: (status) => new Error(`Recovery download failed with HTTP ${status}.`),
      mismatch: () => new Error("Recovery installer checksum did not match its signed manifest."),
    });
    return sha512;
  });
  return cached.filePath;
}

/** Keeps the running program. A program that is one file is its own installer. */
export function cacheRunningProgram(
  app: UpdatedApp,
  version: string,
  program: OneFileProgram,
): Promise<CachedInstaller> {
  const { platform, arch, distribution } = app;
  // No digest is known yet, because no manifest is asked here. It comes from `program.keep`, and
  // replaceCached adds it to the artifact.
  const artifact = { version, platform, arch, distribution, url: ownFileUrl(app, version) };
  return replaceCached(app, artifact, (path) => program.keep(path));
}

/** Replaces the kept installer, which stays if anything fails. `fill` writes the new one, and returns its digest. */
async function replaceCached(
  app: Owner,
  { version, platform, arch, distribution, url }: Omit<RecoveryArtifact, "sha512">,
  fill: (path: string) => Promise<string>,
): Promise<CachedInstaller> {
  const { cache, staging, backup } = foldersOf(app);
  const fileName = installerFileName({ url });
  let sha512: string;
  // A run that was cut short may have left a half-written staging folder. Its files must not end
  // up beside the new ones.
  await rm(staging, { recursive: true, force: true });
  await mkdir(staging, { recursive: true, mode: 0o700 });
  try {
    sha512 = await fill(join(staging, fileName));
    // The metadata can be written only after `fill`, which supplies the digest. Verification later
    // compares `sha512` and doesn't read `checksum`.
    const metadata = { version, platform, arch, distribution, url, sha512, checksum: sha512, fileName };
    await writeFileAtomic(join(staging, METADATA), jsonFileText(metadata));
  } catch (error) {
    // A failed cleanup is swallowed, so that the caller gets the error that stopped the download
    // or the copy. Up to here the cache folder hasn't been touched.
    await rm(staging, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
  await rm(backup, { recursive: true, force: true });
  // The first time there is no cache folder, so this rename fails. That is no error: false only
  // means that there is nothing to put back below.
  const hasBackup = await rename(cache, backup).then(
    () => true,
    () => false,
  );
  try {
    await rename(staging, cache);
  } catch (error) {
    // Puts the former installer back under its usual name. If that fails too, it stays in the
    // backup folder, where readCachedRecoveryArtifact also looks.
    if (hasBackup) await rename(backup, cache).catch(() => {});
    throw error;
  }
  await rm(backup, { recursive: true, force: true });
  const artifact = { version, platform, arch, distribution, url, sha512 };
  return { artifact, filePath: join(cache, fileName) };
}

/** Whether the file still has the announced bytes. */
export async function verifyCachedRecoveryArtifact(
  filePath: string,
  artifact: RecoveryArtifact,
): Promise<boolean> {
  if (!validRecoveryArtifactIdentity(artifact)) return false;
  const stored = await readMetadata(dirname(filePath));
  // Compares the caller's artifact with the metadata beside the file, field by field. A missing
  // metadata file fails here, before the costly digest.
  const isSame = (["version", "platform", "arch", "distribution", "url", "sha512"] as const).every(
    (key) => stored[key] === artifact[key],
  );
  const name = basename(filePath);
  // Three names must agree: that of the path, that in the metadata and that derived from the
  // artifact's address.
  if (!isSame || stored.fileName !== name || installerFileName(artifact) !== name) return false;
  // An unreadable file gives undefined instead of a digest, which equals no announced text, so the
  // answer is false and not an exception.
  return (await digestOf(filePath)) === artifact.sha512;
}

export async function readCachedRecoveryArtifact(
  app: Owner,
  expected: RecoveryTarget,
): Promise<CachedInstaller | undefined> {
  const { cache, backup } = foldersOf(app);
  // The installer lies in the backup folder if a replacement was cut short.
  for (const folder of [cache, backup]) {
    const stored = await readMetadata(folder);
    const { platform, arch, distribution } = expected;
    // Platform, architecture and distribution come from the caller, not from the metadata. An
    // installer kept for another architecture therefore fails the comparison in
    // verifyCachedRecoveryArtifact.
    const artifact = {
      version: stableVersion(stored.version) ?? "",
      platform,
      arch,
      distribution,
      url: asText(stored.url),
      sha512: asText(stored.sha512),
    };
    const fileName = asText(stored.fileName);
    // The name must have no folder part. For "../x.exe" basename gives "x.exe", which differs, so
    // the folder is skipped.
    if (!fileName || fileName !== basename(fileName)) continue;
    const filePath = join(folder, fileName);
    if (await verifyCachedRecoveryArtifact(filePath, artifact)) return { artifact, filePath };
  }
  return undefined;
}

/**
 * A file that is missing or larger than 65,536 bytes counts as empty text, so callers find no
 * matching fields and needn't catch anything.
 */
async function readMetadata(folder: string) {
  const text = await readBoundedRegularTextFile(join(folder, METADATA), { maxBytes: 65_536 }).catch(() => "");
  return ensurePlainObject(parseJsonOrNothing(text));
}

/**
 * Reads in chunks, so a large installer is never held in memory whole. The result is base64, the
 * form in which the digests are compared.
 */
async function digestOf(path: string): Promise<string | undefined> {
  const hash = createHash("sha512");
  try {
    for await (const chunk of createReadStream(path)) hash.update(chunk);
    return hash.digest("base64");
  } catch {
    return undefined;
  }
}

/**
 * The three folders are siblings, so replaceCached can swap them by renaming instead of copying.
 */
function foldersOf({ userData }: Owner) {
  const cache = join(userData, "app-recovery-cache");
  return { cache, staging: `${cache}.staging`, backup: `${cache}.backup` };
}
