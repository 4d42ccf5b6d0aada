// The interface of the program that fetches and installs updates, as the updater needs it.
import type { Notices } from "./emitter.ts";

export interface UpdateFile {
  url: string;
  size?: unknown;
}

/** A release, as its manifest describes it. */
export interface UpdateInfo {
  version: string;
  releaseDate?: string;
  releaseNotes?: string;
  files?: readonly UpdateFile[];
}

export interface UpdateProgress {
  bytesPerSecond: number;
  percent: number;
  transferred: number;
  total: number;
  delta: number;
}

export interface UpdateClientEvents {
  "download-progress": Partial<UpdateProgress>;
  "update-downloaded": undefined;
  error: unknown;
}

/** The updater of macOS. It gets its updates from a feed that the client makes on this computer. */
export interface NativeUpdater
  extends Notices<{
    /** Carries the address from which the update was taken. */
    "update-downloaded": unknown;
    error: unknown;
  }> {
  /**
   * Name of an option of the updater's install helper. With it, the helper writes a new version in place instead of
   * moving it there.
   */
  readonly directWriteOption: string;
  feedUrl(): string | undefined;
  check(): void;
}

/** A program that is one file. Its version can be kept, and put back without a network. */
export interface OneFileProgram {
  /** Returns why the file can't be replaced, or undefined if it can. */
  obstacle(): Promise<string | undefined>;
  /** Copies the running version to a path. Returns the copy's digest, in base64. */
  keep(path: string): Promise<string>;
  /** Makes a kept version ready to be installed, as `download` does with a new one. */
  takeBack(path: string, sha512: string): Promise<void>;
}

export interface UpdateClient extends Notices<UpdateClientEvents> {
  allowPrerelease: boolean;
  allowDowngrade: boolean;
  /** True if a downloaded version is installed when the app quits. */
  installOnQuit: boolean;
  /** The kind of a Linux package: "deb", "rpm", "pacman" or "AppImage". */
  readonly packageKind?: string;
  readonly native?: NativeUpdater;
  readonly oneFile?: OneFileProgram;
  /** The version that the last check has found. */
  readonly found: string | undefined;
  /** Sets the folder of releases. `channel` names the manifest; "latest" when absent. */
  setFeed(feed: { url: string; channel?: string }): void;
  check(): Promise<UpdateInfo | undefined>;
  /** Downloads what the last check has found. */
  download(): Promise<void>;
  /** Quits the app, installs the new version and starts it. */
  quitAndInstall(): void;
}
