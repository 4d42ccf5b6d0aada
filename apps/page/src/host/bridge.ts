// What the desktop app and the local server lay into the page before its script runs.
import type { DesktopCommand, DesktopCommandMap, DesktopDistribution } from "@tidewell/types";
import type { ControlSurface } from "../control.ts";

export interface DesktopBridge {
  invokeDesktop<Command extends DesktopCommand>(
    command: Command,
    ...args: Parameters<DesktopCommandMap[Command]>
  ): Promise<ReturnType<DesktopCommandMap[Command]>>;
  terminal: DesktopTerminals;
  automationRunner: { onCredentialRejected(callback: () => void): () => void };
  meta: { distribution: DesktopDistribution | null };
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

declare global {
  interface Window {
    /** Only in the desktop app. */
    __TIDEWELL_DESKTOP__?: DesktopBridge;
    /** Only in a page that the local server gave out. */
    __TIDEWELL_BOOTSTRAP__?: { token: string };
    /** Offered by the page, for programs that drive it. */
    __tidewellControl?: ControlSurface;
  }
  /** Events by which the desktop app speaks to the page. */
  interface WindowEventMap {
    "tidewell:app:deep-links": CustomEvent<string[]>;
    "tidewell:app:toggle-sidebar": CustomEvent<undefined>;
    "tidewell:automation-runner:activity": CustomEvent<undefined>;
    "tidewell:app:zoom": CustomEvent<string>;
  }
}
