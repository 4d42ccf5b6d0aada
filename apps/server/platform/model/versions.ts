// The version of this build, and of the engine that it is made for.

export const SERVER_VERSION = "0.0.0-dev";

/** The engine versions in use. The tag of a release may begin with "v". */
export const ENGINE_CONSTANTS = { opencodeVersion: "v1.18.33", opencodeV2Version: "2.2.6" } as const;

export const OPENCODE_VERSION = ENGINE_CONSTANTS.opencodeVersion.trim().replace(/^v/, "");
