// The desktop commands that a page may call, with their arguments and results.

import type { ComputerUseControl, ComputerUsePermissions, ComputerUseState } from "./computer-use.ts";
import type { BrandIconResult, BrandIconState } from "./desktop-brand.ts";
import type {
  DesktopIntegrationResult,
  DesktopIntegrationStatus,
  NukeManifest,
  NukeReceipt,
} from "./desktop-maintenance.ts";
import type { ContextMenuRequest } from "./desktop-menus.ts";
import type {
  AutomationActivity,
  BootstrapConfigDebug,
  ConnectLinkAcceptResult,
  ConnectLinkOffer,
  DesktopBootstrapConfig,
  DesktopEngineInfo,
  DesktopNotificationResult,
  DesktopServerInfo,
  DesktopWorkspaceConfig,
  DesktopWorkspaceList,
  ExecResult,
  ReadBootstrapConfig,
  RuntimeBootResult,
} from "./desktop-runtime.ts";
import type {
  DesktopApplication,
  DesktopFetchAnswer,
  LocalSkill,
  OpenedFile,
  TemplateCopy,
  TemplateSave,
  UpdaterEnvironment,
} from "./desktop-system.ts";

/**
 * Commands that change the list answer with the whole `DesktopWorkspaceList`, so a page can
 * replace its copy instead of merging single changes into it.
 */
interface WorkspaceCommands {
  workspaceBootstrap(): DesktopWorkspaceList;
  workspaceSetSelected(workspaceId: string): DesktopWorkspaceList;
  workspaceSetRuntimeActive(workspaceId: string | null): DesktopWorkspaceList;
  /**
   * A missing folder is made, unless it must exist. If the person decides against the folder, this fails, or returns
   * null with `mayBeRefused`.
   */
  workspaceCreate(input: {
    folderPath: string;
    name?: string;
    preset?: string;
    mustExist?: boolean;
    mayBeRefused?: boolean;
  }): DesktopWorkspaceList | null;
  /**
   * The input is an open record, so the compiler checks none of its fields. A misspelt one shows
   * only at run time.
   */
  workspaceCreateRemote(input: Record<string, unknown>): DesktopWorkspaceList;
  workspaceUpdateRemote(input: Record<string, unknown>): DesktopWorkspaceList;
  workspaceUpdateDisplayName(input: {
    workspaceId: string;
    displayName?: string | null;
  }): DesktopWorkspaceList;
  workspaceForget(workspaceId: string): DesktopWorkspaceList;
  /**
   * Both folder fields are optional, so the type admits either, both or neither. The answer is an
   * `ExecResult` and not the list, so test `ok` before going on.
   */
  workspaceAddAuthorizedRoot(input: {
    workspacePath: string;
    folderPath?: string;
    authorizedRoot?: string;
  }): ExecResult;
  workspaceTidewellRead(input: { workspacePath: string }): DesktopWorkspaceConfig;
  /**
   * When changing a configuration, start from the object that was read. It may hold fields that
   * this type doesn't name, and a freshly built object would lack them.
   */
  workspaceTidewellWrite(input: { workspacePath: string; config?: DesktopWorkspaceConfig }): ExecResult;
  workspaceExportConfig(input: { workspaceId: string; outputPath: string }): unknown;
  workspaceImportConfig(input: {
    archivePath: string;
    targetDir: string;
    name?: string;
  }): DesktopWorkspaceList;
}

/**
 * Commands here that write or delete report a refusal as a value, with `ok` false, `status` 1 and
 * the texts beside it. A caller that only catches exceptions would miss it.
 */
interface EngineFileCommands {
  opencodeCommandList(input: { scope: string; projectDir: string }): string[];
  opencodeCommandWrite(input: {
    scope: string;
    projectDir: string;
    command: Record<string, unknown>;
  }): ExecResult;
  opencodeCommandDelete(input: { scope: string; projectDir: string; name: string }): ExecResult;
  /**
   * The type doesn't tie `exists` to `content`, so test `content` for null itself. An empty file
   * gives "", which is falsy like null but is not a missing text.
   */
  readOpencodeConfig(
    scope: string,
    projectDir: string,
  ): { path: string; exists: boolean; content: string | null };
  /**
   * Three texts stand in a row, so a call with two of them swapped still compiles.
   */
  writeOpencodeConfig(scope: string, projectDir: string, content: string): ExecResult;
  listLocalSkills(projectDir: string): LocalSkill[];
  readLocalSkill(projectDir: string, name: string): { path: string; content: string };
  importSkill(projectDir: string, sourceDir: string, options?: { overwrite?: boolean }): ExecResult;
  installSkillTemplate(
    projectDir: string,
    name: string,
    content: string,
    options?: { overwrite?: boolean },
  ): ExecResult;
  writeLocalSkill(projectDir: string, name: string, content: string): ExecResult;
  uninstallSkill(projectDir: string, name: string): ExecResult;
}

interface RuntimeCommands {
  /**
   * `runtime` is free text here, although the returned `DesktopEngineInfo` knows only "direct".
   */
  engineStart(
    projectDir: string,
    options?: { runtime?: string; workspacePaths?: string[] },
  ): DesktopEngineInfo;
  prepareFreshRuntime(): unknown;
  /**
   * Test `ok` first, then `skipped`. Only the answer with `ok` true and `skipped` false has
   * `engine` and `tidewellServer`; without a local workspace the answer is a success with the
   * reason "no-local-workspace".
   */
  runtimeBootstrap(): RuntimeBootResult;
  runtimeStatus(): unknown;
  engineStop(): DesktopEngineInfo;
  engineRestart(options?: Record<string, unknown>): DesktopEngineInfo;
  engineInfo(): DesktopEngineInfo;
  engineDoctor(options?: Record<string, unknown>): unknown;
  engineInstall(): unknown;
  /** Returns the path of the damaged database that made the last start fail. */
  damagedFile(): string | null;
  /** Moves the damaged database aside and returns its new path. */
  putDamagedFileAside(): string;
  /**
   * The answer can carry the client, owner and host tokens, so keep it out of logs and error
   * texts.
   */
  tidewellServerInfo(): DesktopServerInfo;
  tidewellServerRestart(options?: Record<string, unknown>): DesktopServerInfo;
  opencodeMcpAuth(projectDir: string, serverName: string): unknown;
  /**
   * Removal can succeed in part: `removed` and `errors` may both have entries after one call.
   */
  sandboxCleanupTidewellContainers(): { candidates: string[]; removed: string[]; errors: string[] };
}

interface AppCommands {
  appBuildInfo(): {
    version: string;
    gitSha: string | null;
    buildEpoch: string | null;
    tidewellDevMode: boolean;
  };
  updaterEnvironment(): UpdaterEnvironment;
  desktopNotificationShow(input: {
    title: string;
    body?: string;
    silent?: boolean;
  }): DesktopNotificationResult;
  desktopCrashReportsSetSession(input: { userId: string; orgId: string }): { enabled: boolean };
  desktopCrashReportsClearSession(): { enabled: boolean };
  desktopIntegrationStatus(): DesktopIntegrationStatus;
  /**
   * A failure carries the status too, so the page can show the present state without asking again.
   */
  desktopIntegrationInstall(options?: { useExternalLauncher?: boolean }): DesktopIntegrationResult;
  desktopIntegrationRemove(): DesktopIntegrationResult;
}

interface ControlCommands {
  getUiControlBridgeInfo(): Record<string, unknown> | null;
  getTidewellUiMcpCommand(): string[];
  getTidewellUiMcpEnvironment(): { TIDEWELL_UI_CONTROL_DISCOVERY: string };
  getComputerUseState(): ComputerUseState[];
  /**
   * Nothing comes back, so the effect shows only in a later `getComputerUseState`. The control
   * needs both `id` and `connectionId`, which each state supplies.
   */
  computerUseAction(control: ComputerUseControl): void;
  getComputerUseMcpCommand(): string[];
  checkComputerUsePermissions(): ComputerUsePermissions;
  /**
   * An empty `apps` alone doesn't tell a failure from a computer without running apps; `ok` does.
   */
  listRunningApps(): { ok: boolean; apps: string[] };
  openComputerUsePermissionSetup(): ComputerUsePermissions;
  /** Older name of `openComputerUsePermissionSetup`. */
  openComputerUsePermissionSettings(): ComputerUsePermissions;
}

interface OrganisationCommands {
  getDesktopBootstrapConfig(): ReadBootstrapConfig;
  debugDesktopBootstrapConfig(): BootstrapConfigDebug;
  clearDesktopBootstrapConfig(): void;
  setDesktopBootstrapConfig(config: Record<string, unknown>): DesktopBootstrapConfig;
  connectLinkVerify(link: string): ConnectLinkOffer;
  /**
   * Takes the link again, not the offer that `connectLinkVerify` returned, so nothing that the
   * page does to the offer enters here. Acceptance has its own failures, such as "expired" or
   * "replayed", so a good offer doesn't replace the test of `ok`.
   */
  connectLinkAccept(link: string): ConnectLinkAcceptResult;
  /** Returns the session that the page has stored, null if there is none, or "" while it can't be decrypted. */
  organisationSessionRead(): string | null;
  /**
   * Stores the session, or deletes it for null. Returns false if the session can't be encrypted, and so isn't stored.
   */
  organisationSessionKeep(session: string | null): boolean;
}

interface ResetCommands {
  /**
   * Pass the same `preserveBootstrap` here and to the command that deletes. Otherwise the person
   * agrees to a manifest that may not match what happens to the set-up.
   */
  nukeTidewellAndOpencodeConfigPreview(options?: { preserveBootstrap?: boolean }): NukeManifest;
  nukeTidewellAndOpencodeConfigAndExit(options?: { preserveBootstrap?: boolean }): NukeReceipt;
  resetTidewellState(): void;
  resetOpencodeCache(): { removed: string[]; missing: string[]; errors: string[] };
}

interface FileDialogOptions {
  title?: string;
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
}

interface DialogCommands {
  /**
   * Use the returned `name` from then on, as the template may be stored under another name than
   * the one given.
   */
  velmoraTemplateSave(input: { name: string; dataBase64: string }): TemplateSave;
  velmoraTemplateCopyToWorkspace(input: { name: string; workspacePath: string }): TemplateCopy;
  velmoraTemplateList(): { names: string[] };
  velmoraTemplateDelete(name: string): { ok: true } | { ok: false; error: string };
  /**
   * The result type doesn't depend on `multiple`, so callers must tell a text, a list and null
   * apart themselves, for instance with `Array.isArray`.
   */
  pickDirectory(options?: {
    title?: string;
    defaultPath?: string;
    multiple?: boolean;
  }): string | string[] | null;
  pickFile(options?: FileDialogOptions & { multiple?: boolean }): string | string[] | null;
  saveFile(options?: FileDialogOptions): string | null;
}

interface SystemCommands {
  /** `connected` is also false until the first answer has come. */
  automationRunnerConfigure(configuration: Record<string, unknown> | null): { connected: boolean };
  automationRunnerActivity(): AutomationActivity;
  /** Returns what went wrong, or an empty text. */
  __openPath(path: string): string;
  /**
   * `ok` is true for "revealed" as well, when the file lies outside the workspace and was only
   * shown in its folder. Read `action` to learn whether it was opened.
   */
  __openFileInWorkspace(workspaceRoot: string, target: string): OpenedFile;
  /** Returns what went wrong, or undefined. */
  __revealItemInDir(path: string): string | undefined;
  /** Returns a picture as a data address. */
  __getFileIcon(path: string, size?: "small" | "normal" | "large"): string | null;
  __getApplicationsForFile(path: string): DesktopApplication[];
  /** Returns what went wrong, or undefined. */
  __openWithApp(target: string, appPath: string, workspaceRoot: string): string | undefined;
  /**
   * Headers are pairs and not a record, so a name that occurs twice, such as "set-cookie", can
   * keep both values.
   */
  __fetch(url: string, options?: Record<string, unknown>): DesktopFetchAnswer;
  __homeDir(): string;
  __userName(): string;
  __joinPath(...parts: string[]): string;
  __setZoomFactor(factor: number): boolean;
  __applyBrandAppName(name: string | null): { ok: true; appName: string };
  __applyBrandIcon(url: string | null): BrandIconResult;
  __getBrandIconState(): BrandIconState;
  __uploadMultipart(request: Record<string, unknown>): { status: number; body: string };
  /**
   * Returns where the file lies and its size, not its content, unlike `__fetch`, which hands over
   * the body as a text.
   */
  __downloadBinary(request: Record<string, unknown>): { path: string; bytes: number };
  __cancelTransfer(transferId: string): boolean;
  setWindowDecorations(visible: boolean): void;
  __setNativeTheme(mode: string): true;
  /** Returns the id of the chosen item, or null. */
  __showContextMenu(request: ContextMenuRequest): string | null;
  /** Closes the menu of this request. Returns false if it wasn't open any more. */
  __cancelContextMenu(requestId: string): boolean;
  __setApplicationMenuVisible(visible: boolean): boolean;
}

/**
 * Joins the groups into one flat set of names. A method added to a group appears here by itself,
 * but a new group must be added to this list. If two groups declare the same name with different
 * types, the compiler rejects the interface.
 */
export interface DesktopCommandMap
  extends WorkspaceCommands,
    EngineFileCommands,
    RuntimeCommands,
    AppCommands,
    ControlCommands,
    OrganisationCommands,
    ResetCommands,
    DialogCommands,
    SystemCommands {}

/**
 * Union of all command names. With it, a generic caller can derive types from the map:
 * `Parameters<DesktopCommandMap["__setZoomFactor"]>` gives `[factor: number]`, and `ReturnType`
 * gives boolean.
 */
export type DesktopCommand = keyof DesktopCommandMap;
