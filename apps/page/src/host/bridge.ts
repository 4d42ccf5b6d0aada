// What the desktop app and the local server lay into the page before its script runs.
import type {
  BrowserBounds,
  BrowserState,
  DesktopBootstrapConfig,
  DesktopCommand,
  DesktopCommandMap,
  DesktopDistribution,
  ExternalOpenResult,
} from "@tidewell/types";

export interface DesktopBridge {
  invokeDesktop<Command extends DesktopCommand>(
    command: Command,
    ...args: Parameters<DesktopCommandMap[Command]>
  ): Promise<ReturnType<DesktopCommandMap[Command]>>;
  terminal: DesktopTerminals;
  automationRunner: { onCredentialRejected(callback: () => void): () => void };
  browser: BrowserBridge;
  shell: { openExternal(url: string): Promise<ExternalOpenResult> };
  updater: DesktopUpdater;
  recovery: Requests<"recordHealthy" | "list" | "restorePrevious" | "use">;
  browserLogins: Requests<
    "sources" | "preview" | "configure" | "disconnect" | "state" | "syncNow" | "pause" | "resume" | "stopSite"
  >;
  nuke: Requests<"preview" | "execute">;
  meta: {
    distribution: DesktopDistribution | null;
    /** How the organisation had set up this computer when the page was loaded. */
    desktopBootstrap: DesktopBootstrapConfig | null;
    platform: "darwin" | "linux" | "windows";
  };
}

/** What the page remembers, as it was when the page was loaded, and its changes. An empty text forgets. */
export interface DesktopMemory {
  values: Record<string, string>;
  keep(name: string, value: string): Promise<unknown>;
}

/** Features that are not in every build of the app: each of their requests fails where there is none. */
type Requests<Name extends string> = Record<Name, (argument?: unknown) => Promise<unknown>>;

interface DesktopUpdater extends Requests<"getChannel" | "setChannel" | "download" | "installAndRestart"> {
  check(channel?: string, version?: string, options?: { preserveStaged: boolean }): Promise<unknown>;
  onDownloadProgress(callback: (progress: { percent: number }) => void): () => void;
}

/** Shells of this computer. */
export interface DesktopTerminals {
  create(options: { cwd: string }): Promise<{ terminalId: string }>;
  write(terminalId: string, data: string): Promise<void>;
  resize(terminalId: string, cols: number, rows: number): Promise<void>;
  kill(terminalId: string): Promise<void>;
  /** The shell waits while the callback's promise is open and much is on its way. */
  onData(callback: (output: { terminalId: string; data: string }) => Promise<void>): () => void;
  onExit(callback: (exit: { terminalId: string; exitCode: number }) => void): () => void;
}

/** The built-in browser. Whatever it refuses fails with words for the person. */
export interface BrowserBridge {
  show(bounds: BrowserBounds, sessionId?: string): Promise<boolean>;
  setBounds(bounds: BrowserBounds): Promise<boolean>;
  hide(): Promise<void>;
  /**
   * `from`: the conversation had not begun when tabs were opened in it. `running`: those in which an agent is at work,
   * also while it only thinks.
   */
  setVisibleSession(sessionId: string, options: { from?: string; running: string[] }): Promise<void>;
  getState(): Promise<BrowserState>;
  createTab(address?: string, sessionId?: string): Promise<{ tabId: string }>;
  closeTab(tabId: string): Promise<void>;
  closeSessionTabs(sessionId: string): Promise<void>;
  selectTab(tabId: string): Promise<string>;
  reorderTabs(tabIds: string[]): Promise<void>;
  navigate(address: string): Promise<void>;
  back(): Promise<void>;
  forward(): Promise<void>;
  reload(): Promise<void>;
  find(text: string, backwards: boolean): Promise<boolean>;
  approve(tabId: string, approvalId: string, allowed: boolean, text?: string): Promise<boolean>;
  taskControl(tabId: string, action: "pause" | "resume"): Promise<void>;
  setControlEnabled(isEnabled: boolean): Promise<boolean>;
  showTabContextMenu(tabId: string, point: { x: number; y: number }): Promise<void>;
  onStateChange(callback: (state: BrowserState) => void): () => void;
  onPanelOpened(callback: (opened: { ownerSessionId: string }) => void): () => void;
  onPanelClosed(callback: (closed: { ownerSessionId: string }) => void): () => void;
}

declare global {
  interface Window {
    /** Only in the desktop app. */
    __TIDEWELL_DESKTOP__?: DesktopBridge;
    __TIDEWELL_MEMORY__?: DesktopMemory;
    /** Only in a page that the local server gave out. */
    __TIDEWELL_BOOTSTRAP__?: { token: string };
  }
  /** Events by which the desktop app speaks to the page. */
  interface WindowEventMap {
    "tidewell:app:deep-links": CustomEvent<string[]>;
    "tidewell:app:toggle-sidebar": CustomEvent<undefined>;
    "tidewell:automation-runner:activity": CustomEvent<undefined>;
    "tidewell:app:zoom": CustomEvent<string>;
    "tidewell:browser:bounds-invalidated": CustomEvent<undefined>;
    "tidewell:browser:address": CustomEvent<undefined>;
    "tidewell:browser:find": CustomEvent<undefined>;
  }
}
