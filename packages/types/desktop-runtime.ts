// Messages of the desktop to its page about workspaces, the runtime, the organisation's configuration and connect
// links.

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
  /** Address of a remote workspace: that of its engine, or of its server. */
  baseUrl?: string;
  tidewellHostUrl?: string;
  /** Fields from other versions of the app are kept unchanged. */
  [field: string]: unknown;
}

export interface DesktopWorkspaceList {
  /** Id of the selected workspace, or an empty text. */
  selectedId: string;
  watchedId: string | null;
  activeId: string | null;
  workspaces: DesktopWorkspace[];
}

/** The result of a file command that can explain a refusal. */
export interface ExecResult {
  ok: boolean;
  /** 0 if `ok` is true, else 1. */
  status: number;
  stdout: string;
  stderr: string;
}

/** Content of a workspace's file `.opencode/tidewell.json`. */
export interface DesktopWorkspaceConfig {
  version: number;
  workspace: { name: string; createdAt: number; preset: string | null } | null;
  authorizedRoots: string[];
  reload: unknown;
  [field: string]: unknown;
}

/** An organisation's set-up of this machine. */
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

/** `fromFile` is false if nobody has set this machine up, so that the defaults count. */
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
  /** Address without a slash at its end. */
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

/** State of the organisation's Automations on this computer. */
export interface AutomationActivity {
  /** The Automation that runs now. */
  running: { sessionId: string; workspaceId: string; name: string } | null;
  /**
   * Runs that have failed for a reason that no conversation tells. Each stays until the same Automation begins again.
   */
  failed: { runId: string; name: string; reason: string }[];
  /** The last credential is refused or forgotten, and no other has come. */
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

/** A connect link, as it is presented to the person who decides. */
export type ConnectLinkOffer =
  | (Extract<ConnectLinkVerifyResult, { ok: true }> & {
      /** The organisation's address. The control plane's address is added if it may have another owner. */
      addresses: string[];
    })
  | ConnectLinkFailure;

export type ConnectLinkAcceptResult = { ok: true; config: DesktopBootstrapConfig } | ConnectLinkFailure;

export type DesktopNotificationResult = { ok: true } | { ok: false; reason: string };

export type ExternalOpenResult = { ok: true } | { ok: false; error: string };
