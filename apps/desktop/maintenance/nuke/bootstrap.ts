// An organisation's set-up of this machine can survive a fresh start, but without the one-time links and grants that
// may stand beside it.
import { rm } from "node:fs/promises";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, nonBlank } from "@tidewell/base/values.ts";
import { objectionTo } from "./objection.ts";
import { bootstrapFile } from "./places.ts";
import type { NukePlan } from "./plan.ts";

const MAX_BYTES = 1024 * 1024;
const MAX_NAME_LENGTH = 64;

export interface SanitizedBootstrap {
  baseUrl: string;
  apiBaseUrl?: string;
  requireSignin: boolean;
  brandAppName?: string;
  brandLogoUrl?: string;
  brandIconUrl?: string;
  writtenAt: string;
}

/** Returns the part of the set-up that may stay, or null when no control plane is named. */
export function sanitizeDesktopBootstrapConfig(
  input: unknown,
  writtenAt = new Date().toISOString(),
): SanitizedBootstrap | null {
  const baseUrl = isRecord(input) ? nonBlank(input.baseUrl) : undefined;
  if (!isRecord(input) || !baseUrl) return null;
  return {
    baseUrl,
    apiBaseUrl: nonBlank(input.apiBaseUrl),
    requireSignin: input.requireSignin === true,
    brandAppName: nonBlank(input.brandAppName)?.slice(0, MAX_NAME_LENGTH),
    brandLogoUrl: nonBlank(input.brandLogoUrl),
    brandIconUrl: nonBlank(input.brandIconUrl),
    writtenAt,
  };
}

/** Cleans the files of the set-up, and deletes those that hold none. Returns whether a set-up was kept. */
export async function sanitizeDesktopBootstrapOnDisk(plan: NukePlan): Promise<boolean> {
  const { manifest, ownsBootstrap, legacyBootstrapPath, surroundings } = plan;
  const canonical = manifest.preserveBootstrapPath;
  if (canonical === null || !ownsBootstrap) return false;
  // The environment may name a file that is no set-up at all. Such a file is neither read nor written.
  const isOurs = (path: string) => !objectionTo(bootstrapFile(surroundings, path), surroundings);
  if (!isOurs(canonical)) return false;
  const files = [canonical, ...(legacyBootstrapPath ? [legacyBootstrapPath] : [])];
  const records = await Promise.all(files.map(readBootstrap));
  const kept = records.find((record) => record !== null);
  if (kept) await writeFileAtomic(canonical, jsonFileText(kept), { mode: 0o600, dirMode: 0o700 });
  for (const path of kept ? files.slice(1) : files) {
    if (isOurs(path)) await rm(path, { force: true });
  }
  return kept !== undefined;
}

async function readBootstrap(path: string): Promise<SanitizedBootstrap | null> {
  try {
    const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES });
    return sanitizeDesktopBootstrapConfig(parseJsonc(text).value);
  } catch {
    return null;
  }
}
