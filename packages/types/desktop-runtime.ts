// What the desktop tells its page: workspaces, the runtime, the organisation's configuration, connect links.

/** One of the three builds of the desktop app. */
export interface DesktopDistribution {
  readonly flavor: "public" | "cloud" | "enterprise";
  readonly appName: string;
  readonly appIdentifier: string;
  readonly protocolScheme: string;
  readonly requireSignin: boolean;
}

export interface DesktopWorkspace {
  id: string;
  path: string;
  workspaceType: "local" | "remote";
  name?: string;
  displayName?: string;
  preset?: string;
  /** Of a remote workspace: its engine or its server. */
  baseUrl?: string;
  tidewellHostUrl?: string;
  /** Fields of other versions of the app are kept as they are. */
  [field: string]: unknown;
}

export interface DesktopWorkspaceList {
  /** Empty when none is selected. */
  selectedId: string;
  watchedId: string | null;
  activeId: string | null;
  workspaces: DesktopWorkspace[];
}

/** Answer of a file command that explains its refusal. */
export interface ExecResult {
  ok: boolean;
  /** 0 when ok, else 1. */
  status: number;
  stdout: string;
  stderr: string;
}

/** `.opencode/tidewell.json` of a workspace. */
export interface DesktopWorkspaceConfig {
  version: number;
  workspace: { name: string; createdAt: number; preset: string | null } | null;
  authorizedRoots: string[];
  reload: unknown;
  [field: string]: unknown;
}

/** How an organisation has set this machine up. */
export interface DesktopBootstrapConfig {
  baseUrl: string;
  apiBaseUrl?: string;
  requireSignin: boolean;
  brandAppName?: string;
  brandLogoUrl?: string;
  brandIconUrl?: string;
  writtenAt?: string;
  [field: string]: unknown;
}

/** `fromFile` is false for the defaults of a machine that nobody has set up. */
export type ReadBootstrapConfig = DesktopBootstrapConfig & { fromFile: boolean };

export interface BootstrapConfigDebug {
  path: string;
  legacyPath: string | null;
  legacyExists: boolean;
  home: string;
  envHome: string | null;
  envOverride: string | null;
  exists: boolean;
  raw: string | null;
  parsed: unknown;
  normalized: DesktopBootstrapConfig | null;
  error: string | null;
}

export interface DesktopServerInfo {
  running: boolean;
  remoteAccessEnabled: boolean;
  host: string | null;
  port: number | null;
  /** Without a slash at its end. */
  baseUrl: string | null;
  connectUrl: string | null;
  mdnsUrl: string | null;
  lanUrl: string | null;
  clientToken: string | null;
  ownerToken: string | null;
  hostToken: string | null;
  managedOpencodeBinPath: string | null;
  managedOpencodeBinSource: string | null;
  logFilePath: string | null;
  pid: number | null;
  lastStdout: string | null;
  lastStderr: string | null;
}

export interface DesktopEngineInfo {
  running: boolean;
  runtime: "direct";
  managedByServer: boolean;
  baseUrl: string | null;
  projectDir: string | null;
  hostname: string | null;
  port: number | null;
  opencodeUsername: string | null;
  opencodePassword: string | null;
  opencodeBinPath: string | null;
  opencodeBinSource: string | null;
  pid: number | null;
  lastStdout: string | null;
  lastStderr: string | null;
}

export type RuntimeBootResult =
  | { ok: true; skipped: true; reason: "no-local-workspace" }
  | {
      ok: true;
      skipped: false;
      engine: DesktopEngineInfo;
      tidewellServer: DesktopServerInfo;
      workspaceId: string | null;
    }
  | { ok: false; error: string };

/** Of the organisation's Automations on this computer. */
export interface AutomationActivity {
  /** The one that runs now. */
  running: { sessionId: string; workspaceId: string; name: string } | null;
  /** The last one, where it could not even begin, so that no conversation tells of it. */
  unbegun: { name: string; reason: string } | null;
  /** The last credential is refused, by the control plane or by this app, and no other has come. */
  needsSignIn: boolean;
}

export interface ConnectLinkClaims {
  iss: string;
  aud: string;
  iat: number;
  exp: number;
  jti: string;
  v: number;
  org: { name: string };
  brand: { appName?: string; logoUrl?: string; iconUrl?: string };
  orvik: { baseUrl: string; apiBaseUrl?: string };
  requireSignin: boolean;
}

export type ConnectLinkFailureCode =
  | "invalid_token"
  | "unknown_kid"
  | "bad_signature"
  | "wrong_audience"
  | "wrong_version"
  | "malformed_claims"
  | "not_yet_valid"
  | "expired"
  | "insecure_url"
  | "replayed"
  | "unavailable";

export interface ConnectLinkFailure {
  ok: false;
  code: ConnectLinkFailureCode;
  message: string;
}

export type ConnectLinkVerifyResult =
  | { ok: true; claims: ConnectLinkClaims; transport: "signed" | "exchange"; kid: string | null }
  | ConnectLinkFailure;

/** For the person who decides. */
export type ConnectLinkOffer =
  | (Extract<ConnectLinkVerifyResult, { ok: true }> & {
      /** One, unless the organisation and its control plane may belong to different owners. */
      addresses: string[];
    })
  | ConnectLinkFailure;

export type ConnectLinkAcceptResult = { ok: true; config: DesktopBootstrapConfig } | ConnectLinkFailure;

export type DesktopNotificationResult = { ok: true } | { ok: false; reason: string };

export type ExternalOpenResult = { ok: true } | { ok: false; error: string };
