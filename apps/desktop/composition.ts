// Puts the app together: makes every component once, in the order in which they need each other.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { envText } from "@tidewell/base/env.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { withOwnWork } from "@tidewell/server/workspace/trust/own-work.ts";
import { buildSettings, DESKTOP_POLICY_ENFORCEMENT_ENABLED, replaceBuildSettings } from "@tidewell/types";
import { scheduleBlankSlateProfileCleanup } from "./app/blank-slate-profile.ts";
import { createCloseQuestion } from "./app/close-question.ts";
import { appCommands } from "./app/commands.ts";
import { CrashReports, crashReportCommands } from "./app/crash-reports.ts";
import { createDeepLinks } from "./app/deep-links.ts";
import { separateDevelopmentData } from "./app/dev-profile.ts";
import { officeScriptVariables } from "./app/installation.ts";
import { loadValues, pageBridgeScript } from "./app/load-values.ts";
import { createMainWindowKeeper } from "./app/main-window.ts";
import { openExternalUrl } from "./app/open-external.ts";
import { createPageMemory, PAGE_MEMORY } from "./app/page-memory.ts";
import { appRequests } from "./app/page-requests.ts";
import { registerAsLinkHandler } from "./app/prepare-shell.ts";
import { createQuitSequencer } from "./app/quit-sequence.ts";
import { createUnsavedQuestion } from "./app/unsaved-question.ts";
import { createAutomations } from "./automation-runner/index.ts";
import type { Beginning } from "./begin.ts";
import { commandRequests } from "./bridge/command-channel.ts";
import type { DesktopCommandHandlers } from "./bridge/command-table.ts";
import { BROWSER_PARTITION, createBrowserPanel, createPolicyCheck, watchOwnPorts } from "./browser/index.ts";
import { createBrowserLogins } from "./browser/logins/index.ts";
import { createPageTools } from "./browser/page-tools/index.ts";
import { computerUseCommands } from "./computer-use/commands.ts";
import { ComputerUse } from "./computer-use/computer-use.ts";
import { controlCommands } from "./control/commands.ts";
import { createUiControlServer } from "./control/ui-control-server.ts";
import { evaluationCommands, fileCommands } from "./files/commands.ts";
import { registerMigrationIpc } from "./files/migration.ts";
import { createMaintenance } from "./maintenance/index.ts";
import { createMenus } from "./menus/index.ts";
import { createBrand } from "./organisation/brand/index.ts";
import { organisationCommands } from "./organisation/commands.ts";
import { createConnectLinkReplayGuard, createConnectLinks } from "./organisation/connect-links/index.ts";
import { createOrganisationSession } from "./organisation/session.ts";
import { createRuntimeBoot } from "./server/boot.ts";
import { serverCommands } from "./server/commands.ts";
import { createRuntimeManager } from "./server/manager.ts";
import { createDesktopVaultKeyProvider } from "./server/vault-key.ts";
import { type Bridge, createBridge, createDesk, type Desk, openPartition } from "./shell/index.ts";
import { createTerminals } from "./terminal/terminals.ts";
import { createAppUpdates } from "./updates/app-updates.ts";
import { workspaceCommands } from "./workspaces/commands.ts";
import { createFolderConsent } from "./workspaces/folder-consent.ts";
import { createWorkspaceStore, firstWorkspaceFolder, followFolder } from "./workspaces/index.ts";

/**
 * Builds the components of the desktop app and connects them. composeApp first settles crash
 * reports and the environment, then makes the desk, the workspaces with their server, the browser
 * panel, the main window and the rest, and gathers their commands in one table. Many components
 * need each other, so they are joined by closures that may name a constant declared further down,
 * provided that they run only after that declaration. Requests from the page arrive through the
 * current window's bridge, which is replaced with each new window. The caller has to call the
 * returned endPreparation once the start is done.
 */
const { env } = process;

/** How long to wait for the shown workspace's folder. If its drive hangs, questions about other folders go on. */
const SHOWN_MS = 1_000;

/**
 * Follows from what composeApp returns, so adding a component to that object is enough to make it
 * known to users of this type.
 */
export type Components = Awaited<ReturnType<typeof composeApp>>;

export async function composeApp(beginning: Beginning) {
  const { installation, identity, app } = beginning;
  const ownPorts = watchOwnPorts();
  const crashReports = new CrashReports();
  // Awaited, so that the reports are set up before anything below is made. A failure is only
  // logged, because the app can start without them.
  await crashReports
    .init({ installation, distribution: identity.distribution })
    .catch((error) => console.warn("[desktop] crash reports could not be set up", error));
  void registerAsLinkHandler(app, identity, env);
  // Has to come before the components: the store and the menus read the build settings while they
  // are being made, and later lines read the environment.
  settleEnvironment(beginning);
  const inProfile = (name: string) => join(app.path("userData"), name);
  // Both paths are used twice: the desk gets them here, and the vault key provider and the
  // organisation session get them below. Sharing the constants keeps the two sides on the same
  // files.
  const vaultKeyPath = inProfile("local-managed-mcp-vault-key.bin");
  const organisationSessionPath = inProfile("organisation-session.bin");
  const desk = createDesk(app, [vaultKeyPath, organisationSessionPath]);
  const showError = async (title: string, message: string) => {
    await desk.messageBox({ type: "error", title, message });
  };
  // These three are made together because they call each other. Nearly everything below takes at
  // least one of them.
  const { consent, workspaceStore, runtimeManager } = composeWorkspaces({
    app,
    identity,
    desk,
    inProfile,
    vaultKeyPath,
  });
  const connectLinks = createConnectLinks({
    store: workspaceStore,
    replayGuard: createConnectLinkReplayGuard({ filePath: inProfile("connect-link-seen.json") }),
    // `brand` is declared further down. The arrow looks it up only when an icon is applied;
    // passing `brand.icon` directly would throw here.
    applyBrandIcon: (url) => brand.icon.applyBrandIconUrl(url),
    isDevMode: identity.isDevMode,
  });

  /** Bridge of the main window, if there is one. */
  let bridge: Bridge | undefined;
  // One way of opening outside addresses, shared by the browser panel, the main window, the menus
  // and the page's requests, so that a change to its checks reaches all of them.
  const openExternal = (url: string) =>
    openExternalUrl(url, {
      host: {
        isPackaged: app.isPackaged,
        userData: () => app.path("userData"),
        openExternal: (target) => desk.openExternal(target),
      },
    });
  // `=== true` also covers a missing bridge: the optional call then gives undefined, which counts
  // as not delivered.
  const deepLinks = createDeepLinks({
    scheme: identity.distribution.protocolScheme,
    isPackaged: app.isPackaged,
    // Returns false without a window, and while a new one still shows its start page. The links are then sent later.
    deliver: (urls) =>
      mainWindow.current() !== undefined && bridge?.emit("tidewell:app:deep-links", urls) === true,
  });
  // Made before the main window and the menus, although it uses both. Its callbacks therefore look
  // them up when called and must not run while the panel is being created.
  const browser = createBrowserPanel({
    partition: openPartition(BROWSER_PARTITION, app),
    ownPorts,
    remoteDebugPort: Number(env.TIDEWELL_DESKTOP_REMOTE_DEBUG_PORT),
    getWindow: () => mainWindow.current(),
    showNativeContextMenu: (menu) => menus.contextMenus.show(menu),
    closeNativeContextMenu: () => menus.contextMenus.close(),
    onDeepLink: (urls) => deepLinks.queueDeepLinks(urls),
    checkPolicy: createPolicyCheck(() => runtimeManager.tidewellServerInfo()),
    isPolicyEnforced: DESKTOP_POLICY_ENFORCEMENT_ENABLED,
    openExternal,
    clipboard: desk.clipboard,
    createPageTools,
    downloadsFolder: () => app.path("downloads"),
    pickFiles: (isMultiple, isFolder) => {
      // A folder request takes precedence: isMultiple is then ignored, and one dialog asks for
      // directories.
      const dialog = isFolder
        ? { title: "Choose a folder for this site", directories: true }
        : { title: "Choose a file for this site", multiple: isMultiple };
      // If the dialog fails, the person sees the reason and the site gets null instead of a
      // rejected promise. The null is returned only after the error box has been closed.
      return desk.openDialog(dialog).catch(async (error) => {
        await showError("Files can't be chosen", errorMessage(error));
        return null;
      });
    },
  });
  // The same question guards closing the window, relaunching and ending for an update. The list of
  // unsaved pages is fetched when the question is asked, not here.
  const mayLeavePages = createUnsavedQuestion(desk, () => browser.panel.unsavedPages());
  // The variable replaces the installed page, for instance with one from a development server.
  // pathToFileURL encodes characters such as spaces, which matters because this same text tells
  // the bridge which page it may listen to.
  const pageUrl = envText("TIDEWELL_DESKTOP_START_URL") ?? pathToFileURL(installation.pagePath).href;
  const mainWindow = createMainWindowKeeper({
    host: app,
    pageUrl,
    title: () => brand.displayName(),
    icon: () => brand.icon.windowIcon(),
    // Runs for each new main window. It reads pageRequests, which is declared near the end of
    // composeApp, so no window may be connected before that point.
    connect(window) {
      // All requests pass this bridge, which only listens to the window's main frame, and only while that shows the
      // app's page.
      bridge = createBridge(window, { pages: [pageUrl], pageScript: pageBridgeScript() });
      // Handlers belong to one bridge, so a window that is opened again needs all of them anew.
      for (const register of pageRequests) register(bridge);
      menus.attach(window);
      void brand.icon.windowOpened();
      browser.registerWindowShortcuts(window);
      // The panel's pages live inside the window, so they are destroyed along with it.
      window.on("closed", () => void browser.panel.destroy());
    },
    mayLeavePages,
    onPageLoaded: deepLinks.flushPendingDeepLinks,
    openInBrowser: (url) => browser.panel.routeBlockedMainWindowNavigation(url),
    openExternal,
    openPath: (path) => desk.openPath(path),
    // Any phase but "idle" counts as quitting, so the keeper can tell a window that closes during
    // a quit from one that the person closes.
    quitInProgress: () => quitSequencer.phase() !== "idle",
    mayClose: createCloseQuestion(desk, runtimeManager),
    onRepeatedCrash: (reason) =>
      showError(
        `${identity.appName} could not recover`,
        `The app renderer stopped repeatedly (${reason}). Quit and reopen Velmora. Your workspace files were not deleted.`,
      ),
  });
  // Components that need a window to work with are given this function. Those given
  // mainWindow.current must cope with undefined, as there may be no window. Both are passed
  // without their object, so neither may rely on `this`.
  const { createMainWindow } = mainWindow;
  // popupMenu is bound to the desk because it is handed over as a bare function and would
  // otherwise lose its `this`.
  const menus = createMenus({
    application: {
      appName: identity.appName,
      docsUrl: buildSettings().documentationUrl,
      windows: app.windows,
      getWindow: createMainWindow,
      closeBrowserTab: browser.closeFocusedBrowserTab,
      tellPage: (event, value) => bridge?.emit(event, value),
      openExternal,
    },
    context: {
      popupMenu: desk.popupMenu.bind(desk),
      clipboard: desk.clipboard,
      getWindow: mainWindow.current,
    },
    isInspectable: identity.isDevMode && !app.isPackaged,
  });
  // `dock`, `windowsShell` and the menu's `setSystemMenu` are left out: they are for other systems, and the shell
  // supports only Linux so far.
  const brand = createBrand({
    app,
    identity,
    installation,
    applicationMenu: menus.applicationMenu,
    getWindow: mainWindow.current,
  });
  const computerUse = new ComputerUse({ installation, userData: app.userData });
  const runtimeBoot = createRuntimeBoot({ workspaceStore, runtimeManager, getWindow: mainWindow.current });
  const uiControl = createUiControlServer({
    app,
    appName: identity.appName,
    appIdentifier: identity.appIdentifier,
    getWindow: createMainWindow,
    browserTask: browser.browserTask,
    listWebMcpTools: browser.listWebMcpTools,
    executeWebMcpTool: browser.executeWebMcpTool,
  });
  const terminals = createTerminals();
  const maintenance = createMaintenance({
    app,
    desk,
    identity,
    installation,
    workspaceStore,
    runtimeManager,
    uiControl,
    brand,
  });
  // If the person wants to stay with unsaved pages, nothing happens and the app keeps running. The
  // new start is requested before quitting, while this process is still there to do so.
  const relaunch = async () => {
    if (!(await mayLeavePages())) return;
    app.relaunch();
    app.quit();
  };
  const automations = createAutomations({
    workspaceStore,
    runtimeManager,
    runtimeBoot,
    desk,
    // The window is checked first because `bridge` is never cleared: after a window closes, it
    // still holds that window's bridge.
    tellPage: (name) => void (mainWindow.current() && bridge?.emit(name)),
  });
  // Evaluation mode needs both an unpackaged app and the variable set to "1", so an installed app
  // ignores the variable. The browser session is looked up only when getSession is called.
  const browserLogins = createBrowserLogins({
    desk,
    statePath: inProfile("browser-login-sync.json"),
    // Whether sign-ins may be copied from the person's own browser. An organisation that requires a sign-in decides on
    // that itself.
    initialPolicyAllowed:
      identity.distribution.flavor === "public" &&
      !workspaceStore.readDesktopBootstrapConfigSync().requireSignin,
    isEvaluation: !app.isPackaged && env.TIDEWELL_EVAL_BROWSER_LOGIN_SYNC === "1",
    getSession: () => browser.panel.session.ensureBrowserSession(),
  });
  const updates = createAppUpdates({
    app,
    identity,
    installation,
    desk,
    tellProgress: (progress) => bridge?.emit("tidewell:updater:download-progress", progress),
    mayEnd: mayLeavePages,
  });
  // Joins the command groups into one table, and the type makes the compiler check that no
  // required command is left out. If two groups had the same name, the later one would win.
  // Outside development mode the evaluation commands are absent, since spreading `false` adds
  // nothing.
  const handlers: DesktopCommandHandlers = {
    ...appCommands({
      app,
      desk,
      createMainWindow,
      icon: brand.iconPath,
      applyNativeTheme: mainWindow.applyNativeTheme,
    }),
    ...workspaceCommands(workspaceStore, () => runtimeManager.assertMayAddWorkspace()),
    ...serverCommands(runtimeManager, runtimeBoot),
    ...organisationCommands(
      workspaceStore,
      connectLinks,
      createOrganisationSession(organisationSessionPath, () => desk.secureStorage),
    ),
    ...controlCommands(app),
    ...fileCommands({
      app,
      desk,
      store: workspaceStore,
      // The guard comes into play only for a write that belongs to a project; without one,
      // undefined is passed in its place. The last argument names the single path that the write
      // concerns.
      withOwnWork: (project, path, write) =>
        withOwnWork(project ? consent.guard : undefined, project, write, () => [path]),
      invalidateBounds: () => browser.panel.emit("bounds-invalidated"),
    }),
    ...(identity.isDevMode && evaluationCommands(relaunch)),
    ...automations.commands,
    ...menus.commands,
    ...brand.commands,
    ...crashReportCommands(crashReports),
    ...computerUseCommands(computerUse, mainWindow.current),
    ...maintenance.commands,
  };
  // Awaited before the list below is built, because loadValues takes the finished memory. Other
  // events can run during this wait.
  const memory = await createPageMemory(inProfile(PAGE_MEMORY));
  // Only a placeholder, so that the variable has a value for the compiler. A promise runs its
  // function at once, so the real resolver is in place by the next statement and is what
  // composeApp returns.
  let endPreparation = () => {};
  /** Settles when the start is prepared. The window opens before that, but requests of its page wait. */
  const preparation = new Promise<void>((resolve) => {
    endPreparation = resolve;
  });
  /** Functions that add handlers to each new main window's bridge, before its page is loaded. */
  const pageRequests: ((bridge: Bridge) => void)[] = [
    loadValues({ workspaceStore, distribution: identity.distribution }, memory),
    memory.connect,
    browser.registerIpc,
    commandRequests(handlers, preparation),
    appRequests({ openExternal, relaunch }),
    (bridge) => registerMigrationIpc(app, bridge),
    terminals.connect,
    menus.connect,
    browserLogins.registerIpc,
    updates.requests,
  ];
  const quitSequencer = createQuitSequencer({
    // The shutdown screen comes first so that the person sees it during the slower steps.
    // Automations and browser logins are told to stop before the runtime is disposed of.
    async stop() {
      runtimeBoot.showShutdownScreen();
      automations.stop();
      browserLogins.shutdown();
      // The four run side by side, and the results keep the order of this list. If both
      // uiControl.stop and computerUse.close fail, the reason thrown below is that of
      // uiControl.stop.
      const stops = await Promise.allSettled([
        runtimeBoot.disposeRuntimeBeforeQuit(),
        uiControl.stop(),
        terminals.stop(),
        computerUse.close(),
      ]);
      // Throw only now, when all have ended: one failure must not stop the others from ending.
      for (const stop of stops) if (stop.status === "rejected") throw stop.reason;
    },
    // The cleanup has to be scheduled before app.quit, since this process may not live long enough
    // afterwards.
    quit() {
      scheduleBlankSlateProfileCleanup(join(installation.programFolder, "blank-slate-cleanup.js"));
      app.quit();
    },
    forceKill: () => runtimeManager.forceStop(),
    exit: () => app.exit(0),
  });

  // Holds what the caller needs to start and end the app. Components left out, such as the
  // terminals and automations, stay alive through the closures above.
  return {
    app,
    brand,
    browser,
    desk,
    identity,
    pageUrl,
    workspaceStore,
    runtimeManager,
    runtimeBoot,
    uiControl,
    deepLinks,
    mainWindow,
    memory,
    menus,
    updates,
    maintenance,
    quitSequencer,
    showError,
    endPreparation,
  };
}

/** Sets the variables and addresses that hold for the server in this process, and for everything that it starts. */
function settleEnvironment({ installation, identity, app }: Beginning): void {
  env.TIDEWELL_GLOBAL_ENGINE_CONFIG = "1";
  // Values must be texts: Node turns what is assigned to process.env into strings, so undefined
  // would become "undefined". Child processes that inherit this environment see the variables too.
  Object.assign(env, officeScriptVariables(installation));
  const { releaseOrigin } = installation;
  // Without a release origin the built-in settings stay as they are. With one, both release
  // addresses point to it.
  if (releaseOrigin) replaceBuildSettings({ releaseOrigin, upstreamReleaseRoot: releaseOrigin });
  if (identity.isDevMode) separateDevelopmentData(app.path("userData"), env);
}

interface WorkspaceNeeds extends Pick<Beginning, "identity" | "app"> {
  desk: Desk;
  inProfile(name: string): string;
  vaultKeyPath: string;
}

/** Makes the question whether a folder may open, the list of workspaces, and the server. They need each other. */
function composeWorkspaces({ app, identity, desk, inProfile, vaultKeyPath }: WorkspaceNeeds) {
  // Consent asks the store, the store tells the manager, and the manager uses both. Whichever is
  // made first has to name a later one, so these callbacks must not be called while the three are
  // being created: the constant would not be set yet and reading it would throw.
  const consent = createFolderConsent({
    desk,
    filePath: inProfile("trusted-folders.json"),
    ownFolder: firstWorkspaceFolder(app, env),
    // True only if the given path is the folder of the selected workspace. A selected workspace
    // without a path, or no selection, gives false. The texts are compared exactly, so `path` must
    // already be in the form that realFolder returns.
    isShown: async (path) => {
      const { workspaces, selectedId } = await workspaceStore.readWorkspaceState();
      const shown = workspaces.find(({ id }) => id === selectedId)?.path;
      return shown !== undefined && (await realFolder(shown, SHOWN_MS)) === path;
    },
  });
  // Not awaited, so a slow disk does not hold up the start, and a failure is only logged.
  consent.noteOwnFolder().catch((error) => console.warn("[folders] could not be looked at", error));
  const workspaceStore = createWorkspaceStore({
    app,
    consent,
    baseUrl: buildSettings().cloud.webApp,
    requireSignin: identity.requireSignin,
    // Tells the manager about the folder that was opened. The manager is made just below, so this
    // has to stay an arrow.
    onOpen: (path) => runtimeManager.forgetFolder(path),
  });
  // If TIDEWELL_ENCRYPTION_KEY holds a key, no provider is made and the key file in the profile is
  // not used. Otherwise the provider fetches the desk's secure storage through a function, when it
  // needs it.
  const runtimeManager = createRuntimeManager({
    consent,
    userDataPath: app.path("userData"),
    listLocalWorkspacePaths: () => workspaceStore.listLocalWorkspacePaths(),
    followFolder: (path, isWorkspace) => followFolder(workspaceStore, path, isWorkspace),
    vaultKey: envText("TIDEWELL_ENCRYPTION_KEY")
      ? undefined
      : createDesktopVaultKeyProvider({
          filePath: vaultKeyPath,
          loadSafeStorage: () => desk.secureStorage,
        }),
  });
  return { consent, workspaceStore, runtimeManager };
}
