// The interfaces of those parts of the app that other parts work with. Tests put fakes in place of them.
import type {
  BootstrapConfigDebug,
  DesktopBootstrapConfig,
  DesktopEngineInfo,
  DesktopServerInfo,
  DesktopWorkspaceConfig,
  DesktopWorkspaceList,
  ExecResult,
  ReadBootstrapConfig,
} from "@tidewell/types";

/** The person's workspaces, and how an organisation has set this machine up. Changes are made one after another. */
export interface WorkspaceStore {
  readWorkspaceState(): Promise<DesktopWorkspaceList>;
  writeWorkspaceState(state: DesktopWorkspaceList): Promise<DesktopWorkspaceList>;
  setSelectedWorkspace(workspaceId: string): Promise<DesktopWorkspaceList>;
  setRuntimeActiveWorkspace(workspaceId: string | null): Promise<DesktopWorkspaceList>;
  createWorkspace(input: Record<string, unknown>): Promise<DesktopWorkspaceList>;
  createRemoteWorkspace(input: Record<string, unknown>): Promise<DesktopWorkspaceList>;
  updateRemoteWorkspace(input: Record<string, unknown>): Promise<DesktopWorkspaceList>;
  updateWorkspaceDisplayName(input: Record<string, unknown>): Promise<DesktopWorkspaceList>;
  /** Adds a folder that the server serves already. The selected workspace stays selected. */
  addServedFolder(path: string): Promise<DesktopWorkspaceList>;
  forgetWorkspace(workspaceId: string): Promise<DesktopWorkspaceList>;
  addAuthorizedRoot(input: Record<string, unknown>): Promise<ExecResult>;
  readWorkspaceTidewellConfig(workspacePath: string): Promise<DesktopWorkspaceConfig>;
  writeWorkspaceTidewellConfig(workspacePath: string, config: Record<string, unknown>): Promise<ExecResult>;
  defaultWorkspaceTidewellConfig(workspacePath: string, preset?: string): DesktopWorkspaceConfig;
  exportConfig(input: Record<string, unknown>): Promise<unknown>;
  importConfig(input: Record<string, unknown>): Promise<DesktopWorkspaceList>;
  /** Path of the damaged list of workspaces, if the list could not be read at this start. */
  damagedList(): string | undefined;
  listLocalWorkspacePaths(): Promise<string[]>;
  listRemoteWorkspaceUrlPrefixes(): Promise<string[]>;
  migrateLegacyDesktopWorkspaceStateIfNeeded(): Promise<boolean>;
  /** Returns undefined if all is well, else a failure that the app can live with. */
  bootstrapFirstLaunchWorkspace(): Promise<{ folderPath: string; error: string } | undefined>;
  readDesktopBootstrapConfigSync(): ReadBootstrapConfig;
  getDesktopBootstrapConfig(): Promise<ReadBootstrapConfig>;
  setDesktopBootstrapConfig(config: Record<string, unknown>): Promise<DesktopBootstrapConfig>;
  /** Stores what a verified connect link says. The server then trusts the control plane named there. */
  linkOrganization(config: Record<string, unknown>): Promise<DesktopBootstrapConfig>;
  clearDesktopBootstrapConfig(): Promise<void>;
  debugDesktopBootstrapConfig(): Promise<BootstrapConfigDebug>;
  resetTidewellState(): Promise<void>;
}

/** The local server inside this process, and through it the engine. */
export interface RuntimeManager {
  engineStart(
    projectDir: string,
    options?: { runtime?: string; workspacePaths?: string[] },
  ): Promise<DesktopEngineInfo>;
  /** Starts the server without a folder of this computer. Undefined if it knows no workspace elsewhere either. */
  startForRemotes(): Promise<DesktopEngineInfo | undefined>;
  engineStop(): Promise<DesktopEngineInfo>;
  engineRestart(options?: Record<string, unknown>): Promise<DesktopEngineInfo>;
  engineInfo(): Promise<DesktopEngineInfo>;
  engineDoctor(options?: Record<string, unknown>): Promise<unknown>;
  engineInstall(): Promise<unknown>;
  /** The damaged database that made the last start fail. */
  damagedFile(): Promise<string | null>;
  /** Moves the damaged database aside and returns its new path. */
  putDamagedFileAside(): Promise<string>;
  runtimeStatus(): Promise<unknown>;
  tidewellServerInfo(): Promise<DesktopServerInfo>;
  tidewellServerRestart(options?: Record<string, unknown>): Promise<DesktopServerInfo>;
  /** Whether the agent works in any folder of this computer, and would be interrupted by the app's end. */
  isAgentAtWork(): Promise<boolean>;
  /** Stops the agent everywhere, as the person wants. The next start doesn't go on with its work. */
  stopAgent(): Promise<void>;
  opencodeMcpAuth(projectDir: string, serverName: string): Promise<unknown>;
  /** Throws the organisation's refusal, if its rules forbid another workspace. */
  assertMayAddWorkspace(): Promise<void>;
  /** The person opens the folder as it is now, whatever was there before. */
  forgetFolder(path: string): Promise<void>;
  sandboxCleanupTidewellContainers(): Promise<{ candidates: string[]; removed: string[]; errors: string[] }>;
  prepareFreshRuntime(): Promise<unknown>;
  /** The system's certificate authorities as PEM texts. */
  systemCaCertificates(): Promise<string[]>;
  /** An empty `configDir` stands for the user's own engine configuration. */
  ensureVelmoraEngineConfig(options: { configDir: string }): Promise<void>;
  /** Starts another engine if the present one has begun with other variables than now. */
  renewEngine(): void;
  dispose(): Promise<void>;
  /** Kills what the runtime owns, each process verified by its identity. */
  forceStop(): Promise<void>;
}

/** Gives the 32 bytes that seal stored MCP sign-ins. */
export type VaultKeyProvider = () => Promise<Uint8Array>;
