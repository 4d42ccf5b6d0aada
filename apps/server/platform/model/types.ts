// Records that every room of the server shares.

export type ApprovalMode = "manual" | "auto";
export type TokenSource = "cli" | "env" | "file" | "generated";

/**
 * The resolved configuration of one running server. The record is shared and changed in place
 * (bound port, launched engine), and its identity keys all state that belongs to one server.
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
  /** Of removed workspaces on other computers: who still uses such an id doesn't mean the folder of the same path here. */
  formerRemoteIds?: string[];
  /** The workspaces are those of `server.json`: nobody has named others for this run. */
  servesSaved?: boolean;
  readOnly: boolean;
  startedAt: number;
  tokenSource: TokenSource;
  hostTokenSource: TokenSource;
  /** Signs one browser in to the web interface; gone once it is used. */
  webSignInCode?: string;
  /** Only "json" selects JSON output; a command-line value is kept as typed. */
  logFormat: string;
  logRequests: boolean;
  // Set by the in-process start only.
  localManagedMcpVaultKey?: () => Promise<Uint8Array>;
  builtinMcp?: Record<string, unknown>;
  resumeInterruptedTasks?: boolean;
  askAboutSettings?: AskAboutSettings;
  folderGuard?: FolderGuard;
  onFolderChange?: OnFolderChange;
}

/**
 * Asks a person whether settings that a workspace's folder brings may hold for all workspaces; the answer itself where
 * it was given before, and nothing when nobody decides.
 */
export type AskAboutSettings = (question: {
  workspaceId: string;
  /** The workspace's folder. */
  path: string;
  /** What the settings let the engine do. */
  effects: readonly Effect[];
}) => boolean | Promise<boolean | undefined>;

/** Stands for the person, who says whose folders an engine may load. */
export interface FolderGuard {
  /**
   * Why an engine must not load what lies there, in words for that person; nothing when it may. Asked before each time
   * that an engine loads it, and answered at once, whatever the person still thinks about.
   */
  objection(path: string): Promise<string | undefined>;
  /** They have put this program into the folder themselves, by way of this server. */
  noteOwn(path: string, program: string): Promise<void>;
}

/** What something that somebody else made would do on this computer, for the person who decides about it. */
export interface Effect {
  kind: EffectKind;
  /** A line of its own, in words for that person. */
  text: string;
}

/** "unexamined" may be any of the others; "sets" is what runs, sends and allows nothing by itself. */
export type EffectKind = "runs" | "unexamined" | "sends" | "allows" | "sets";

/** Hears of a folder that becomes a workspace, or is one no longer, whoever has changed the list. */
export type OnFolderChange = (path: string, isWorkspace: boolean) => Promise<unknown>;

export interface WorkspaceInfo {
  id: string;
  name: string;
  /** The folder's real path, by which the engine knows it. It is found out once, when the workspace is opened. */
  path: string;
  /** The folder as the person has named it, where a link on the way makes that another text. */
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

/** The authenticated caller; it identifies without holding the credential. */
export interface Actor {
  type: "remote" | "host";
  clientId?: string;
  tokenHash?: string;
  scope?: TokenScope;
  /** The agent itself, or something that it has started. */
  isAgent?: true;
}

export interface ApprovalRequest {
  workspaceId: string;
  action: string;
  /** One line in the present tense, for the person who decides. */
  summary: string;
  /** What matters about it, such as a command line, an address or the changed text; it holds no credential. */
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
  /** Refused once the signal fires: nobody waits for the write any more. */
  requestApproval(request: ApprovalRequest, signal?: AbortSignal): Promise<ApprovalResult>;
  pending(): PendingApproval[];
  /** Refuses what waits for a workspace that is no longer served. */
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
  /** Rises with every event of the server, so that a client knows which ones it has seen. */
  seq: number;
  timestamp: number;
  reason: ReloadReason;
  trigger: ReloadTrigger;
}

/** What changed in a workspace since the server started, for clients that show it. */
export interface ReloadEvents {
  recordDebounced(workspaceId: string, reason: ReloadReason, trigger: ReloadTrigger): void;
  list(workspaceId: string): ReloadEvent[];
}

/** A logger for components that only report trouble. */
export interface WarnErrorLogger {
  warn(message: string, attributes?: Record<string, unknown>): void;
  error(message: string, attributes?: Record<string, unknown>): void;
}
