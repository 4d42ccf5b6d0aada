// Releases that an automated evaluation names in place of real ones. None of them is ever fetched or opened.
import { isRecord, isText, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { RecoveryTarget } from "./artifacts.ts";
import { stableVersion } from "./versions.ts";

/**
 * Shaped like a RecoveryRelease, but of the artifact only the address is certain to be there. The
 * eval field tells such an entry from a real one.
 */
export interface EvaluationRelease {
  id: string;
  version: string;
  marking: "current" | "previous" | null;
  artifact: Record<string, unknown> & { url: string };
  cachedFilePath: null;
  eval: true;
}

/** Returns undefined unless the environment names such releases. */
export function evalRecoveryReleases(
  env: NodeJS.ProcessEnv,
  target: RecoveryTarget,
): EvaluationRelease[] | undefined {
  const { TIDEWELL_EVAL_RECOVERY_RELEASES: releases, TIDEWELL_EVAL_RECOVERY_CANDIDATES: candidates } = env;
  // This variable wins over the candidates as soon as it is set. If nothing in it fits, the answer
  // is an empty list and not undefined.
  if (releases !== undefined) {
    // "darwin-arm64-public" gives the platform, the architecture and the distribution. Whatever
    // follows the second hyphen is joined again, so a distribution may hold hyphens itself.
    const [platform, arch, ...rest] = (env.TIDEWELL_EVAL_RECOVERY_TARGET ?? "").split("-");
    const distribution = rest.join("-");
    // Markings go by position among the entries that are left. If the first of three is dropped,
    // the second becomes "current" and the third "previous".
    return recordsOf(releases)
      .flatMap(({ version, channel, artifact }) => {
        const isMeant =
          channel === "stable" &&
          isRecord(artifact) &&
          artifact.platform === platform &&
          artifact.arch === arch &&
          artifact.distribution === distribution;
        return isMeant ? releaseOf(version, artifact.url, artifact) : [];
      })
      .map((release, index) => ({ ...release, marking: MARKINGS[index] ?? null }));
  }
  if (candidates === undefined) return undefined;
  const { platform, arch, distribution } = target;
  // Candidates carry no target of their own here, so they take that of the caller, and each is
  // marked "previous".
  return recordsOf(candidates)
    .filter(({ verified }) => verified === true)
    .flatMap(({ version, artifactUrl }) => releaseOf(version, artifactUrl, { platform, arch, distribution }))
    .map((release) => ({ ...release, marking: "previous" }));
}

const MARKINGS = ["current", "previous"] as const;

function releaseOf(
  rawVersion: unknown,
  url: unknown,
  artifact: Record<string, unknown>,
): EvaluationRelease[] {
  const version = stableVersion(rawVersion);
  // An empty list lets flatMap drop the entry, so it uses up no marking.
  if (!version || !isText(url)) return [];
  return [
    { id: version, version, marking: null, artifact: { ...artifact, url }, cachedFilePath: null, eval: true },
  ];
}

function recordsOf(text: string) {
  const value = parseJsonOrNothing(text);
  return Array.isArray(value) ? value.filter(isRecord) : [];
}
