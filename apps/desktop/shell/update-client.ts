// What the updater needs of the program that fetches and installs updates.
import type { Notices } from "./emitter.ts";

export interface UpdateFile {
  url: string;
  size?: unknown;
}

/** As the release's manifest has it. */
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

/** macOS has an updater of its own, which gets its updates from a feed that the client makes on this computer. */
export interface NativeUpdater
  extends Notices<{
    /** The address from which it was taken. */
    "update-downloaded": unknown;
    error: unknown;
  }> {
  /** Of its install helper, by which that writes a new version in place instead of moving it there. */
  readonly directWriteOption: string;
  feedUrl(): string | undefined;
  check(): void;
}

/** Of a program that is one file: it can be kept and put back without a network. */
export interface OneFileProgram {
  /** Why nothing can take its place, if so. */
  obstacle(): Promise<string | undefined>;
  /** Copies the version that runs. Answers its digest, in base64. */
  keep(path: string): Promise<string>;
  /** Gets such a copy ready, as `download` does with what it fetches. */
  takeBack(path: string, sha512: string): Promise<void>;
}

export interface UpdateClient extends Notices<UpdateClientEvents> {
  allowPrerelease: boolean;
  allowDowngrade: boolean;
  /** What is downloaded is installed when the app quits. */
  installOnQuit: boolean;
  /** Of Linux packages: "deb", "rpm", "pacman" or "AppImage". */
  readonly packageKind?: string;
  readonly native?: NativeUpdater;
  readonly oneFile?: OneFileProgram;
  /** The version that the last check has found. */
  readonly found: string | undefined;
  /** `channel` names the manifests; "latest" without one. */
  setFeed(feed: { url: string; channel?: string }): void;
  check(): Promise<UpdateInfo | undefined>;
  /** Downloads what the last check has found. */
  download(): Promise<void>;
  /** Starts the app again afterwards. */
  quitAndInstall(): void;
}
