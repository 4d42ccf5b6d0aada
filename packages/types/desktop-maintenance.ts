// What the desktop tells its page of a fresh start, and of the app's place in a Linux desktop.

export interface NukeManifest {
  deletePaths: string[];
  /** What stays although it lies in a folder that goes, or could be taken for a part of the app. */
  preservePaths: string[];
  /** What the app has stored and doesn't dare to delete, with the reason. */
  leftPaths: { path: string; message: string }[];
  /** Where the organisation's set-up lies, whether or not it stays. */
  bootstrapPath: string;
  /** Null when it goes too. */
  preserveBootstrapPath: string | null;
  /** Browsing data that is cleared. */
  partitions: string[];
}

export interface NukeError {
  /** A place, or the name of a step. */
  path: string;
  message: string;
  code?: string;
}

export interface NukeReceipt {
  deleted: string[];
  /** Still there: in use until the app has ended, as a rule. */
  pendingRetry: string[];
  errors: NukeError[];
  preservedBootstrap: boolean;
  relaunchMode: "cleanup_worker" | "direct";
  workerScheduled: boolean;
}

export type DesktopIntegrationIssue =
  "appimage-path" | "desktop-entry" | "version" | "icon" | "protocol-handler";

export interface DesktopIntegrationStatus {
  supported: boolean;
  state: "unsupported" | "integrated" | "needs_repair" | "managed_externally" | "not_integrated";
  ownership: "tidewell" | "external" | "none";
  appImagePath: string | null;
  desktopEntryPath: string | null;
  handlerDesktopId: string | null;
  issues: DesktopIntegrationIssue[];
}

export type DesktopIntegrationResult =
  | { ok: true; status: DesktopIntegrationStatus }
  | { ok: false; status: DesktopIntegrationStatus; error: string };
