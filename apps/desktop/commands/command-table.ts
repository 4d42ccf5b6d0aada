// What the app's page may ask for by name, and who does it.
import { homedir, userInfo } from "node:os";
import { join } from "node:path";
import type { DesktopCommand, DesktopCommandMap } from "@tidewell/types";
import { ensurePlainObject, isRecord, nonBlank } from "../../server/platform/base/util.ts";
import { type NotificationNeeds, showDesktopNotification } from "../app/notifications.ts";
import {
  readUiControlBridgeInfo,
  uiControlDiscoveryPath,
  uiMcpCommand,
} from "../automation/ui-control-client.ts";
import type { RuntimeBoot } from "../runtime/boot.ts";
import type { RuntimeManager, WorkspaceStore } from "../runtime/components.ts";
import type { ConnectLinks } from "../runtime/connect-links/index.ts";
import type { App, Desk, Sender } from "../shell/index.ts";
import { pickDirectory, pickFile, saveFile } from "./dialogs.ts";

/**
 * Answers commands that the page sends by name, by passing them on to the desktop's components.
 * createDesktopCommandHandlers takes the components and returns one object whose keys are the
 * command names. A handler gets the sender first and then the page's values, typed as unknown.
 * Texts and objects are brought into shape here with textOf, ensurePlainObject or
 * engineStartOptions before a component sees them, while the options of dialogs and notifications
 * go on as they came. The table keeps no state: what lasts is held by the components.
 */
export interface DesktopCommandNeeds extends Pick<NotificationNeeds, "createMainWindow"> {
  app: Pick<App, "version" | "userData" | "appPath">;
  desk: NotificationNeeds["desk"] & Pick<Desk, "openDialog" | "saveDialog">;
  workspaceStore: WorkspaceStore;
  runtimeManager: RuntimeManager;
  runtimeBoot: Pick<RuntimeBoot, "ensureRuntimeBootstrap">;
  connectLinks: ConnectLinks;
  applyNativeTheme(mode: string): Promise<true>;
  env?: NodeJS.ProcessEnv;
}

/** Commands of components that the app does not have yet. */
const LATER_COMMANDS = [
  "opencodeCommandList",
  "opencodeCommandWrite",
  "opencodeCommandDelete",
  "readOpencodeConfig",
  "writeOpencodeConfig",
  "listLocalSkills",
  "readLocalSkill",
  "importSkill",
  "installSkillTemplate",
  "writeLocalSkill",
  "uninstallSkill",
  "updaterEnvironment",
  "desktopCrashReportsSetSession",
  "desktopCrashReportsClearSession",
  "desktopIntegrationStatus",
  "desktopIntegrationInstall",
  "desktopIntegrationRemove",
  "getComputerUseState",
  "computerUseAction",
  "getComputerUseMcpCommand",
  "checkComputerUsePermissions",
  "listRunningApps",
  "openComputerUsePermissionSetup",
  "openComputerUsePermissionSettings",
  "nukeTidewellAndOpencodeConfigPreview",
  "nukeTidewellAndOpencodeConfigAndExit",
  "velmoraTemplateSave",
  "velmoraTemplateCopyToWorkspace",
  "velmoraTemplateList",
  "velmoraTemplateDelete",
  "automationRunnerConfigure",
  "__openPath",
  "__openFileInWorkspace",
  "__revealItemInDir",
  "__getFileIcon",
  "__getApplicationsForFile",
  "__openWithApp",
  "__fetch",
  "__setZoomFactor",
  "__applyBrandAppName",
  "__applyBrandIcon",
  "__getBrandIconState",
  "__uploadMultipart",
  "__downloadBinary",
  "__cancelTransfer",
  "__showContextMenu",
  "__cancelContextMenu",
  "__setApplicationMenuVisible",
] as const satisfies DesktopCommand[];

/**
 * The `as const` above keeps each name as a literal type, which makes this subtraction possible.
 * Taking a name out of LATER_COMMANDS therefore makes the compiler demand a handler for it in the
 * table below.
 */
type PresentCommand = Exclude<DesktopCommand, (typeof LATER_COMMANDS)[number]>;
/**
 * Ties a handler's result to the shared command map, so a component that starts to return
 * something else fails to compile here and not in the page.
 */
type Answer<Name extends DesktopCommand> = ReturnType<DesktopCommandMap[Name]>;

/** Arguments come as the page gave them. */
export type DesktopCommandHandlers = {
  /**
   * A handler may answer at once or with a promise, so callers have to await the result in either
   * case.
   */
  readonly [Name in PresentCommand]: (
    sender: Sender,
    ...args: unknown[]
  ) => Answer<Name> | Promise<Answer<Name>>;
};

export function createDesktopCommandHandlers(needs: DesktopCommandNeeds): DesktopCommandHandlers {
  // `needs` stays in use beside these names: the handlers for the runtime's start, the native
  // theme and notifications read from it when they are called.
  const { app, desk, workspaceStore, runtimeManager, connectLinks, env = process.env } = needs;
  return {
    workspaceBootstrap: () => workspaceStore.readWorkspaceState(),
    workspaceSetSelected: (_, id) => workspaceStore.setSelectedWorkspace(typeof id === "string" ? id : ""),
    // Having no active workspace is told with null here, whereas workspaceSetSelected above uses
    // an empty text for an id that is no string. An id that passes the check is handed on
    // untrimmed.
    workspaceSetRuntimeActive: (_, id) =>
      workspaceStore.setRuntimeActiveWorkspace(typeof id === "string" && nonBlank(id) ? id : null),
    workspaceCreate: (_, input) => workspaceStore.createWorkspace(ensurePlainObject(input)),
    workspaceCreateRemote: (_, input) => workspaceStore.createRemoteWorkspace(ensurePlainObject(input)),
    workspaceUpdateRemote: (_, input) => workspaceStore.updateRemoteWorkspace(ensurePlainObject(input)),
    workspaceUpdateDisplayName: (_, input) =>
      workspaceStore.updateWorkspaceDisplayName(ensurePlainObject(input)),
    workspaceForget: (_, id) => workspaceStore.forgetWorkspace(textOf(id)),
    workspaceAddAuthorizedRoot: (_, input) => workspaceStore.addAuthorizedRoot(ensurePlainObject(input)),
    workspaceTidewellRead: (_, input) =>
      workspaceStore.readWorkspaceTidewellConfig(textOf(ensurePlainObject(input).workspacePath)),
    // A config that is no record is replaced by the store's default one, so a malformed value from
    // the page is never written as it came. A missing workspacePath becomes an empty text.
    workspaceTidewellWrite(_, input) {
      const { workspacePath, config } = ensurePlainObject(input);
      return workspaceStore.writeWorkspaceTidewellConfig(
        textOf(workspacePath),
        isRecord(config) ? config : workspaceStore.defaultWorkspaceTidewellConfig(""),
      );
    },
    workspaceExportConfig: (_, input) => workspaceStore.exportConfig(ensurePlainObject(input)),
    workspaceImportConfig: (_, input) => workspaceStore.importConfig(ensurePlainObject(input)),

    engineStart: (_, projectDir, options) =>
      runtimeManager.engineStart(textOf(projectDir), engineStartOptions(options)),
    engineStop: () => runtimeManager.engineStop(),
    engineRestart: (_, options) => runtimeManager.engineRestart(ensurePlainObject(options)),
    engineInfo: () => runtimeManager.engineInfo(),
    engineDoctor: (_, options) => runtimeManager.engineDoctor(ensurePlainObject(options)),
    engineInstall: () => runtimeManager.engineInstall(),
    prepareFreshRuntime: () => runtimeManager.prepareFreshRuntime(),
    runtimeBootstrap: () => needs.runtimeBoot.ensureRuntimeBootstrap(),
    runtimeStatus: () => runtimeManager.runtimeStatus(),
    tidewellServerInfo: () => runtimeManager.tidewellServerInfo(),
    tidewellServerRestart: (_, options) => runtimeManager.tidewellServerRestart(ensurePlainObject(options)),
    opencodeMcpAuth: (_, projectDir, serverName) =>
      runtimeManager.opencodeMcpAuth(textOf(projectDir), textOf(serverName)),
    sandboxCleanupTidewellContainers: () => runtimeManager.sandboxCleanupTidewellContainers(),

    // `||` also turns a variable that is set but empty into null, which `??` would let through.
    // Development mode needs exactly "1": with "true" the answer is false.
    appBuildInfo: () => ({
      version: app.version,
      gitSha: env.TIDEWELL_GIT_SHA || null,
      buildEpoch: env.TIDEWELL_BUILD_EPOCH || null,
      tidewellDevMode: env.TIDEWELL_DEV_MODE === "1",
    }),
    desktopNotificationShow: (_, input) => showDesktopNotification(input, needs),

    getUiControlBridgeInfo: () => readUiControlBridgeInfo(app.userData),
    getTidewellUiMcpCommand: () => uiMcpCommand(app.appPath),
    getTidewellUiMcpEnvironment: () => ({
      TIDEWELL_UI_CONTROL_DISCOVERY: uiControlDiscoveryPath(app.userData),
    }),

    getDesktopBootstrapConfig: () => workspaceStore.getDesktopBootstrapConfig(),
    debugDesktopBootstrapConfig: () => workspaceStore.debugDesktopBootstrapConfig(),
    clearDesktopBootstrapConfig: () => workspaceStore.clearDesktopBootstrapConfig(),
    setDesktopBootstrapConfig: (_, config) =>
      workspaceStore.setDesktopBootstrapConfig(ensurePlainObject(config)),
    // The fallback matters because String(undefined) would give the text "undefined", which would
    // then be read as a link. Unlike textOf, this does not trim.
    connectLinkVerify: (_, link) => connectLinks.connectLinkVerify(String(link ?? "")),
    connectLinkAccept: (_, link) => connectLinks.connectLinkAccept(String(link ?? "")),

    resetTidewellState: () => workspaceStore.resetTidewellState(),
    resetOpencodeCache: () => ({ removed: [], missing: [], errors: [] }),

    // The call inside reaches the imported function of the same name and not this handler, because
    // keys of an object literal are not in scope as variables.
    pickDirectory: (_, options) => pickDirectory(desk, options),
    pickFile: (_, options) => pickFile(desk, options),
    saveFile: (_, options) => saveFile(desk, options),

    __homeDir: () => homedir(),
    __userName: readUserName,
    // Null and undefined become empty parts, which join skips: "/home/a", null and "b" give
    // "/home/a/b". Without any parts the result is ".".
    __joinPath: (_, ...parts) => join(...parts.map((part) => String(part ?? ""))),
    __setNativeTheme: (_, mode) => needs.applyNativeTheme(String(mode ?? "")),
    // The app's windows have no others than those of the system.
    setWindowDecorations: () => {},
  };
}

/**
 * Makes a trimmed text of whatever the page sent. Null and undefined give an empty text, 42 gives
 * "42" and " a " gives "a", so callers never get undefined but must expect an empty text.
 */
function textOf(value: unknown): string {
  return String(value ?? "").trim();
}

/**
 * Copies only the two known options, and only if their types fit. Spreading `false` adds nothing,
 * so an unfit option is absent and not present as undefined. For example, { runtime: 5,
 * workspacePaths: ["/a", 3] } becomes { workspacePaths: ["/a"] }.
 */
function engineStartOptions(value: unknown): Parameters<RuntimeManager["engineStart"]>[1] {
  const { runtime, workspacePaths } = ensurePlainObject(value);
  return {
    ...(typeof runtime === "string" && { runtime }),
    ...(Array.isArray(workspacePaths) && {
      workspacePaths: workspacePaths.filter((path) => typeof path === "string"),
    }),
  };
}

/** Empty for an account without a name. */
function readUserName(): string {
  try {
    // Node throws here if the system has no entry for the user, as can happen in a container that
    // runs under a bare user id.
    return userInfo().username;
  } catch {
    return "";
  }
}
