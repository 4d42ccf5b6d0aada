// Describes the objects that the desktop app and the local server put into the page before its script runs.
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
  /** Returns an empty text for a file that isn't on the disk, such as a pasted picture. */
  fileSystem: { getPathForFile(file: File): string };
  updater: DesktopUpdater;
  recovery: Requests<"recordHealthy" | "list" | "restorePrevious" | "use">;
  browserLogins: Requests<
    | "disableForManagedContext"
    | "sources"
    | "preview"
    | "configure"
    | "disconnect"
    | "state"
    | "syncNow"
    | "pause"
    | "resume"
    | "stopSite"
  >;
  nuke: Requests<"preview" | "execute">;
  meta: {
    distribution: DesktopDistribution | null;
    /** The organisation's set-up of this computer when the page was loaded. */
    desktopBootstrap: DesktopBootstrapConfig | null;
    platform: "darwin" | "linux" | "windows";
  };
}

/** What the page remembers. `values` are those at the time when the page was loaded. An empty text deletes a value. */
export interface DesktopMemory {
  values: Record<string, string>;
  /** Resolves to false if something that the person has written is not on the disk. */
  keep(changes: Record<string, string>): Promise<boolean>;
}

/** Requests of a feature that some builds lack. Without the feature, each of them fails. */
type Requests<Name extends string> = Record<Name, (argument?: unknown) => Promise<unknown>>;

interface DesktopUpdater extends Requests<"getChannel" | "setChannel" | "download" | "installAndRestart"> {
  check(channel?: string, version?: string, options?: { preserveStaged: boolean }): Promise<unknown>;
  onDownloadProgress(callback: (progress: { percent: number }) => void): () => void;
}

/** The terminals of this computer. */
export interface DesktopTerminals {
  create(options: { cwd: string }): Promise<{ terminalId: string }>;
  write(terminalId: string, data: string): Promise<void>;
  resize(terminalId: string, cols: number, rows: number): Promise<void>;
  kill(terminalId: string): Promise<void>;
  /** Calls back with output. While much is on its way, the shell waits for the callback's promise. */
  onData(callback: (output: { terminalId: string; data: string }) => Promise<void>): () => void;
  onExit(callback: (exit: { terminalId: string; exitCode: number }) => void): () => void;
}

/** The built-in browser. Refusals fail with a text for the person. */
export interface BrowserBridge {
  show(bounds: BrowserBounds, sessionId?: string): Promise<boolean>;
  setBounds(bounds: BrowserBounds): Promise<boolean>;
  hide(): Promise<void>;
  /**
   * Names the conversation on screen. `from` is its name from the time before it had begun, if tabs were opened then.
   * `running` lists the conversations in which an agent is at work, even if it only thinks.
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
    /** Present only in the desktop app. */
    __TIDEWELL_DESKTOP__?: DesktopBridge;
    __TIDEWELL_MEMORY__?: DesktopMemory;
    /** Present only in a page that came from the local server. */
    __TIDEWELL_BOOTSTRAP__?: { token: string };
  }
  /** Events that the desktop app sends to the page. */
  interface WindowEventMap {
    "tidewell:app:deep-links": CustomEvent<string[]>;
    "tidewell:app:toggle-sidebar": CustomEvent<undefined>;
    "tidewell:automation-runner:activity": CustomEvent<undefined>;
    "tidewell:app:zoom": CustomEvent<string>;
    "tidewell:browser:bounds-invalidated": CustomEvent<undefined>;
    "tidewell:browser:address": CustomEvent<undefined>;
    "tidewell:browser:find": CustomEvent<undefined>;
    /** The person has closed the last tab with a key. */
    "tidewell:browser:left": CustomEvent<undefined>;
    /** The person has followed a link to a website, which opens in the built-in browser. */
    "tidewell:browser:coming": CustomEvent<undefined>;
  }
}
