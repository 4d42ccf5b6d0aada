// What this build is, and which engine it is made for.

export const SERVER_VERSION = "0.0.0-dev";

/** Pinned engine versions; the tag of a release may carry a leading "v". */
export const ENGINE_CONSTANTS = { opencodeVersion: "v1.18.33", opencodeV2Version: "2.2.6" } as const;

export const OPENCODE_VERSION = ENGINE_CONSTANTS.opencodeVersion.trim().replace(/^v/, "");
