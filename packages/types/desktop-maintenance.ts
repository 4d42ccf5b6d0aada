// Messages of the desktop to its page about a fresh start, and about the app's place in a Linux desktop.

export interface NukeManifest {
  deletePaths: string[];
  /** Places that stay although they lie in a deleted folder, or could be taken for a part of the app. */
  preservePaths: string[];
  /** Places with the app's own data that it doesn't dare to delete, each with the reason. */
  leftPaths: { path: string; message: string }[];
  /** Path of the organisation's set-up, whether or not it stays. */
  bootstrapPath: string;
  /** Path of the set-up if it stays, else null. */
  preserveBootstrapPath: string | null;
  /** Names of the partitions whose browsing data is cleared. */
  partitions: string[];
}

export interface NukeError {
  /** Path of a place, or the name of a step. */
  path: string;
  message: string;
  code?: string;
}

export interface NukeReceipt {
  deleted: string[];
  /** Places that still exist, usually because the running app uses them. */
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
