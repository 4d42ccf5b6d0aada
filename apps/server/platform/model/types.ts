// Records that every room of the server shares.

export type ApprovalMode = "manual" | "auto";
export type TokenSource = "cli" | "env" | "file" | "generated";

/**
 * The configuration of one running server. The record is shared and changed in place, for instance when the port is
 * bound or the engine launched. The object's identity is the key for all state of the server.
 */
export interface ServerConfig {
  host: string;
  port: number;
  token: string;
  hostToken: string;
  configPath?: string;
  opencodeBaseUrl?: string;
  opencodeDirectory?: string;
  opencodeUsername?: string;
  opencodePassword?: string;
  approval: { mode: ApprovalMode; timeoutMs: number };
  corsOrigins: string[];
  /** The first one is the active workspace. */
  workspaces: WorkspaceInfo[];
  authorizedRoots: string[];
  /**
   * Ids of removed workspaces on other computers. A request with such an id doesn't mean the folder of the same path
   * here.
   */
  formerRemoteIds?: string[];
  /** True if the workspaces come from `server.json`, and none were named for this run. */
  servesSaved?: boolean;
  readOnly: boolean;
  startedAt: number;
  tokenSource: TokenSource;
  hostTokenSource: TokenSource;
  /** A code that signs one browser in to the web interface. Removed once it is used. */
  webSignInCode?: string;
  /** Only "json" selects JSON output. A value from the command line is kept as typed. */
  logFormat: string;
  logRequests: boolean;
  // The following fields are set by the in-process start only.
  localManagedMcpVaultKey?: () => Promise<Uint8Array>;
  builtinMcp?: Record<string, unknown>;
  resumeInterruptedTasks?: boolean;
  askAboutSettings?: AskAboutSettings;
  folderGuard?: FolderGuard;
  onFolderChange?: OnFolderChange;
}

/**
 * Asks a person whether settings from a workspace's folder may hold for all workspaces. Returns the earlier answer if
 * there is one, and undefined when nobody decides.
 */
export type AskAboutSettings = (question: {
  workspaceId: string;
  /** The workspace's folder. */
  path: string;
  /** What the settings let the engine do. */
  effects: readonly Effect[];
}) => boolean | Promise<boolean | undefined>;

/** Speaks for the person who decides which folders an engine may load. */
export interface FolderGuard {
  /**
   * Returns why an engine must not load the folder, in words for the person, or undefined if it may. Called each time
   * before an engine loads the folder. `isListed` tells whether the folder still is a workspace. Answers at once, unless
   * `isPatient`: then it waits for the person who is being asked.
   */
  objection(path: string, isListed: () => boolean, isPatient: boolean): Promise<string | undefined>;
  /** Whether the person has made this text for the agent, or has said yes to a folder that holds it. */
  isAgreed(text: string): Promise<boolean>;
  /** Notes what the person has changed for the engine in the folder, through this server or by their agent. */
  noteOwn(path: string, changes: readonly OwnChange[]): Promise<void>;
}

/** A file for the engine that was made or changed, with its fingerprints. */
export interface OwnChange {
  path: string;
  /** Undefined for a new file. */
  before?: string | undefined;
  after: string;
}

/** One effect that somebody else's work would have on this computer, for the person who decides about it. */
export interface Effect {
  kind: EffectKind;
  /** One line, in words for that person. */
  text: string;
}

/** "unexamined" may be any of the others. "sets" stands for settings that run, send and allow nothing by themselves. */
export type EffectKind = "runs" | "unexamined" | "sends" | "allows" | "sets";

/** Called when a folder becomes a workspace, or is one no longer, whoever has changed the list. */
export type OnFolderChange = (path: string, isWorkspace: boolean) => Promise<unknown>;

export interface WorkspaceInfo {
  id: string;
  name: string;
  /** The folder's real path, as the engine knows it. Found out when the workspace is opened, or when it has moved. */
  path: string;
  /** The path that the person has given, if it differs from the real one because of a link. */
  namedPath?: string;
  preset: string;
  workspaceType: "local" | "remote";
  remoteType?: "opencode" | "tidewell";
  baseUrl?: string;
  directory?: string;
  displayName?: string;
  tidewellHostUrl?: string;
  tidewellToken?: string;
  tidewellWorkspaceId?: string;
  tidewellWorkspaceName?: string;
  sandboxBackend?: string;
  sandboxRunId?: string;
  sandboxContainerName?: string;
  opencodeUsername?: string;
  opencodePassword?: string;
}

export type TokenScope = "owner" | "collaborator" | "viewer";

/** The authenticated caller, without the credential. */
export interface Actor {
  type: "remote" | "host";
  clientId?: string;
  tokenHash?: string;
  scope?: TokenScope;
  /** True for the agent itself, and for programs that it has started. */
  isAgent?: true;
}

export interface ApprovalRequest {
  workspaceId: string;
  action: string;
  /** One line in the present tense, for the person who decides. */
  summary: string;
  /** The important facts, such as a command line, an address or the changed text, without credentials. */
  details: string;
  paths: string[];
  actor: Actor;
}

export interface ApprovalResult {
  id: string;
  allowed: boolean;
  reason?: string;
}

export interface PendingApproval extends ApprovalRequest {
  id: string;
  createdAt: number;
}

/** How handlers ask the host to allow a client's write. */
export interface Approvals {
  /** Asks the host. The request is refused once the signal fires, as nobody waits for the write any more. */
  requestApproval(request: ApprovalRequest, signal?: AbortSignal): Promise<ApprovalResult>;
  pending(): PendingApproval[];
  /** Refuses all waiting requests of a workspace that is no longer served. */
  withdrawWorkspace(workspaceId: string): void;
  respond(id: string, reply: "allow" | "deny"): ApprovalResult | undefined;
}

export type ReloadReason = "config" | "plugins" | "skills" | "mcp" | "agents" | "commands";

export interface ReloadTrigger {
  type: "config" | "plugin" | "skill" | "mcp" | "agent" | "command";
  name: string;
  action: "added" | "removed" | "updated";
  path?: string;
}

export interface ReloadEvent {
  /** Number of the event, which rises with every event of the server. It tells a client which ones it has seen. */
  seq: number;
  timestamp: number;
  reason: ReloadReason;
  trigger: ReloadTrigger;
}

/** Changes in a workspace since the server started, for clients that show them. */
export interface ReloadEvents {
  recordDebounced(workspaceId: string, reason: ReloadReason, trigger: ReloadTrigger): void;
  list(workspaceId: string): ReloadEvent[];
}

/** A logger for components that only report trouble. */
export interface WarnErrorLogger {
  warn(message: string, attributes?: Record<string, unknown>): void;
  error(message: string, attributes?: Record<string, unknown>): void;
}
