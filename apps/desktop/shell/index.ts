// The desktop shell: all that the desktop app uses of it, and the only file that it imports. How a program stands on it:
//
//   const app = createApp({ name, version, isPackaged, appPath });
//   app.setPath("userData", folder);                 // Folders and switches first: a running Chromium keeps its own.
//   app.appendSwitch("remote-debugging-port", "9223", "browser");
//   if (!(await app.requestSingleInstanceLock())) app.exit(0);
//   await app.ready();
//   const window = await createWindow({ host: app, title, width, height });
//   const bridge = createBridge(window, { pages: [url], pageScript });
//   bridge.handle("name", (sender, ...args) => answer);
//   await window.page.load(url);
//   await window.show();
//
//   const browser = openPartition("persist:tidewell-browser", app);
//   const view = attachTabView(window, await browser.createPage());
//   await view.place({ x, y, width, height });

/** The program: names, folders, switches, one instance for each profile, quitting, starting again. */
export {
  type App,
  type AppEvents,
  type AppFolder,
  type AppOptions,
  type CancellableNotice,
  createApp,
  type SwitchTarget,
} from "./app.ts";
/** The private channel between the app's page and this process. Frames and other pages have none. */
export { type Bridge, type BridgeHandler, type BridgeOptions, createBridge, type Sender } from "./bridge.ts";
export { installCallTrace } from "./call-trace.ts";
/** Thrown by the first call that needs Chromium, if that is missing or can't start. The messages are for people. */
export { ChromiumFailed, ChromiumMissing } from "./chromium/chromium.ts";
/** The script world in which the layer's own scripts run, for `Page.tell` and `Page.runInFrame`. */
export { SHELL_WORLD } from "./chromium/chromium-page.ts";
/** Dialogs, notifications, pop-up menus, opening files and addresses, clipboard, power events, secure storage. */
export {
  type Clipboard,
  createDesk,
  type Desk,
  type DeskEvents,
  type DesktopNotification,
} from "./desk/desk.ts";
export type { FileFilter, MessageBox, OpenDialog, SaveDialog } from "./desk/dialogs.ts";
/** Menus of the app, drawn over its window. */
export type { MenuItem, Popup } from "./desk/popup-menu.ts";
export type { SecureStorage } from "./desk/secure-storage.ts";
/**
 * The type behind every `on` and `next` here. `Emitter` is the sending side, for fakes and for the app's own
 * notices.
 */
export { Emitter, type Notices } from "./emitter.ts";
/** The command line of another start on the same profile. */
export type { Launch } from "./instance-lock.ts";
/** Opens a partition by its name. The first call makes it, later ones return the same. */
export { openPartition } from "./open-partitions.ts";
/** A web page: the content of a window (`window.page`) or a tab of the built-in browser. */
export type {
  Clipping,
  ContextMenuFacts,
  EditCommand,
  Frame,
  KeyInput,
  MouseInput,
  Page,
  PageDialog,
  PageEvents,
  PageInput,
  PagePoint,
  PageScript,
} from "./page.ts";
/** The scripts of `page-scripts` as texts, for pages to run. */
export { callOf, functionOf } from "./page-scripts.ts";
/**
 * A partition: a browser of its own, with its cookies, storage, proxy and downloads. All but "app" run out of sight:
 * their pages have no window, and are shown as pictures in the app's.
 */
export type {
  CertificateProblem,
  Cookie,
  CookieStore,
  CookieToSet,
  Download,
  PageOptions,
  PageRequest,
  Partition,
  PartitionEvents,
  ProxyServer,
  ResponseHeaders,
  ShellHost,
} from "./partition.ts";
/** Returns where the program that the person has started lies now, as they may have moved it since. */
export { presentPlace } from "./present-place.ts";
/** Finds, fetches and installs newer versions of a program that is one file. */
export { createSelfUpdate, type SelfUpdateOptions } from "./self-update.ts";
/** Shows a tab inside a window. */
export {
  attachTabView,
  type PickedField,
  type SpokenNode,
  type TabView,
  type TabViewOptions,
} from "./tab-view.ts";
/** The small programs that Linux desktops have. */
export { debianPackageOf, hasTool } from "./tools.ts";
/** The interface of a program that fetches and installs updates, as the updater needs it. */
export type {
  NativeUpdater,
  OneFileProgram,
  UpdateClient,
  UpdateClientEvents,
  UpdateFile,
  UpdateInfo,
  UpdateProgress,
} from "./update-client.ts";
/** Fetches a large file whose digest is known. */
export { downloadVerified, type VerifiedDownload } from "./verified-download.ts";
/** Windows of the app: without tabs and address bar, with the app's own title, icon and shortcuts. */
export {
  type AppWindow,
  type Bounds,
  createWindow,
  type WindowEvents,
  type WindowHost,
  type WindowOptions,
  type WindowState,
} from "./window.ts";
