// Every address of the hosted service that this build belongs to. Read them at each use and not while a module
// loads: tests put a development cloud in their place.

export interface CloudOrigins {
  /** Where people sign in; older clients reach the API through it, below "/api/orvik". */
  webApp: string;
  api: string;
}

export interface BuildSettings {
  /** The hosted control plane. */
  cloud: CloudOrigins;
  /** The same service under its former name: still trusted, its MCP endpoints are rewritten to its API. */
  legacyCloud: CloudOrigins;
  /** Serves manifests and installers below "/win/stable" and "/win/alpha". */
  releaseOrigin: string;
  /** Installers of one version lie below "<root>/releases/download/v<version>/". */
  upstreamReleaseRoot: string;
  releasePageUrl: string;
  documentationUrl: string;
  /** The engine's catalog of models and providers. */
  modelsUrl: string;
  /** Serves the packages of the second-generation engine. */
  packageRegistryUrl: string;
  /** Ed25519 keys in PEM that sign connect links, by key id. */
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

/** For tests, and for packages whose releases lie elsewhere. Returns what puts the settings back. */
export function replaceBuildSettings(changes: Partial<BuildSettings>): () => void {
  const before = current;
  current = { ...before, ...changes };
  return () => {
    current = before;
  };
}
