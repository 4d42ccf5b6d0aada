// What the desktop runtime offers the rest of the app. Tests of the others put fakes in place of these.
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
  /** One that is served already; what is selected stays so. */
  addServedFolder(path: string): Promise<DesktopWorkspaceList>;
  forgetWorkspace(workspaceId: string): Promise<DesktopWorkspaceList>;
  addAuthorizedRoot(input: Record<string, unknown>): Promise<ExecResult>;
  readWorkspaceTidewellConfig(workspacePath: string): Promise<DesktopWorkspaceConfig>;
  writeWorkspaceTidewellConfig(workspacePath: string, config: Record<string, unknown>): Promise<ExecResult>;
  defaultWorkspaceTidewellConfig(workspacePath: string, preset?: string): DesktopWorkspaceConfig;
  exportConfig(input: Record<string, unknown>): Promise<unknown>;
  importConfig(input: Record<string, unknown>): Promise<DesktopWorkspaceList>;
  /** Where the list of workspaces now lies that could not be read since the start. */
  damagedList(): string | undefined;
  listLocalWorkspacePaths(): Promise<string[]>;
  listRemoteWorkspaceUrlPrefixes(): Promise<string[]>;
  migrateLegacyDesktopWorkspaceStateIfNeeded(): Promise<boolean>;
  /** Returns undefined if all is well, else a failure that the app can live with. */
  bootstrapFirstLaunchWorkspace(): Promise<{ folderPath: string; error: string } | undefined>;
  readDesktopBootstrapConfigSync(): ReadBootstrapConfig;
  getDesktopBootstrapConfig(): Promise<ReadBootstrapConfig>;
  setDesktopBootstrapConfig(config: Record<string, unknown>): Promise<DesktopBootstrapConfig>;
  /** The same for what a verified connect link says: the server then trusts that control plane. */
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
  engineStop(): Promise<DesktopEngineInfo>;
  engineRestart(options?: Record<string, unknown>): Promise<DesktopEngineInfo>;
  engineInfo(): Promise<DesktopEngineInfo>;
  engineDoctor(options?: Record<string, unknown>): Promise<unknown>;
  engineInstall(): Promise<unknown>;
  /** The damaged database for which the last start has failed. */
  damagedFile(): Promise<string | null>;
  /** Answers where that file now lies. */
  putDamagedFileAside(): Promise<string>;
  runtimeStatus(): Promise<unknown>;
  tidewellServerInfo(): Promise<DesktopServerInfo>;
  tidewellServerRestart(options?: Record<string, unknown>): Promise<DesktopServerInfo>;
  /** Whether it would stop in the middle of something, in whatever folder. */
  isAgentAtWork(): Promise<boolean>;
  opencodeMcpAuth(projectDir: string, serverName: string): Promise<unknown>;
  /** Fails with the organisation's refusal. */
  assertMayAddWorkspace(): Promise<void>;
  /** The person opens the folder as it is now, whatever was there before. */
  forgetFolder(path: string): Promise<void>;
  sandboxCleanupTidewellContainers(): Promise<{ candidates: string[]; removed: string[]; errors: string[] }>;
  prepareFreshRuntime(): Promise<unknown>;
  /** The system's certificate authorities as PEM texts. */
  systemCaCertificates(): Promise<string[]>;
  /** An empty `configDir` stands for the user's own engine configuration. */
  ensureVelmoraEngineConfig(options: { configDir: string }): Promise<void>;
  dispose(): Promise<void>;
  /** Kills what the runtime owns, each process verified by its identity. */
  forceStop(): Promise<void>;
}

/** Gives the 32 bytes that seal stored MCP sign-ins. */
export type VaultKeyProvider = () => Promise<Uint8Array>;
