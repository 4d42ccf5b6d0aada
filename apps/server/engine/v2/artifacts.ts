// Lists the released packages of the second-generation engine, one for each platform.
import { buildSettings } from "@tidewell/types";
import { ENGINE_CONSTANTS } from "../../platform/model/versions.ts";

export interface EngineV2Artifact {
  url: string;
  /** "sha512-" and the Base64 of the archive's digest. An archive without it is never installed. */
  integrity?: string;
}

export interface EngineV2Artifacts {
  /** The only version that can be installed. */
  version: string;
  platforms: Partial<Record<string, EngineV2Artifact>>;
}

const PLATFORMS = [
  "linux-x64-baseline",
  "linux-x64-baseline-musl",
  "linux-arm64",
  "linux-arm64-musl",
  "darwin-x64-baseline",
  "darwin-arm64",
  "windows-x64-baseline",
  "windows-arm64",
];

/** The packages. Their digests come with the engine's release data; add each as `integrity` beside its URL. */
export const ENGINE_V2_ARTIFACTS: EngineV2Artifacts = {
  version: ENGINE_CONSTANTS.opencodeV2Version,
  platforms: Object.fromEntries(PLATFORMS.map((platform) => [platform, { url: archiveUrl(platform) }])),
};

function archiveUrl(platform: string): string {
  const version = ENGINE_CONSTANTS.opencodeV2Version;
  return `${buildSettings().packageRegistryUrl}/@opencode/cli-${platform}/-/cli-${platform}-${version}.tgz`;
}
