// All addresses of the hosted service to which this build belongs. Read them at each use, not while a module loads, as
// tests replace them by a development cloud.

export interface CloudOrigins {
  /** Website on which people sign in. Older clients reach the API through it, below "/api/orvik". */
  webApp: string;
  api: string;
}

export interface BuildSettings {
  /** The hosted control plane. */
  cloud: CloudOrigins;
  /**
   * The same service under its former name, which is still trusted. MCP endpoints on its website are rewritten to its
   * API.
   */
  legacyCloud: CloudOrigins;
  /** Host of manifests and installers, below "/win/stable" and "/win/alpha". */
  releaseOrigin: string;
  /** Root for the installers of single versions, which lie below "<root>/releases/download/v<version>/". */
  upstreamReleaseRoot: string;
  releasePageUrl: string;
  documentationUrl: string;
  /** The engine's catalog of models and providers. */
  modelsUrl: string;
  /** Registry with the packages of the second-generation engine. */
  packageRegistryUrl: string;
  /** Public keys for connect links, Ed25519 in PEM, by key id. */
  connectLinkPublicKeys: Readonly<Record<string, string>>;
}

let current: Readonly<BuildSettings> = {
  cloud: { webApp: "https://app.tidewell.example", api: "https://api.tidewell.example" },
  legacyCloud: { webApp: "https://app.velmora.example", api: "https://api.velmora.example" },
  releaseOrigin: "https://releases.tidewell.example",
  upstreamReleaseRoot: "https://downloads.tidewell.example/tidewell",
  releasePageUrl: "https://tidewell.example/download",
  documentationUrl: "https://tidewell.example/docs",
  modelsUrl: "https://models.tidewell.example/",
  packageRegistryUrl: "https://packages.tidewell.example",
  connectLinkPublicKeys: {},
};

export function buildSettings(): Readonly<BuildSettings> {
  return current;
}

/**
 * Replaces settings, for tests, and for packages with a release host of their own. Returns the function that restores
 * them.
 */
export function replaceBuildSettings(changes: Partial<BuildSettings>): () => void {
  const before = current;
  current = { ...before, ...changes };
  return () => {
    current = before;
  };
}
