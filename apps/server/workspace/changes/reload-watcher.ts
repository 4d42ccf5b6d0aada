// Notices changes of a workspace's engine configuration files, also by other programs.
import { hash } from "node:crypto";
import { type FSWatcher, watch } from "node:fs";
import { dirname, join } from "node:path";
import { untilFolderAnswers } from "@tidewell/base/answering-folder.ts";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import { perConfig } from "../../platform/model/per-config.ts";
import type { ReloadEvents, ReloadReason, ServerConfig } from "../../platform/model/types.ts";
import { buildConfigTrigger } from "./reload-events.ts";

const DEFAULT_DEBOUNCE_MS = 300;

export interface ReloadWatcherOptions {
  config: ServerConfig;
  reloadEvents: ReloadEvents;
  logger?: ServerLogger;
  debounceMs?: number;
}

export interface ReloadWatchers {
  /** Settles once the files are known as they are; later for a drive that doesn't answer yet. */
  begun: Promise<unknown>;
  /** Takes the current files as known, so that the server's own writes raise no event. */
  refreshWorkspace(workspaceId: string, reasons?: readonly ReloadReason[]): Promise<void>;
  /** Goes on with the workspaces that the server has by now. */
  followList(): void;
  close(): void;
}

/** How a server's workspace resolution reaches its watchers. */
export const reloadBaselineRefresher = perConfig<ReloadWatchers["refreshWorkspace"]>();

export function startReloadWatchers(options: ReloadWatcherOptions): ReloadWatchers {
  const watchers = new Map<string, WorkspaceWatcher>();
  let isClosed = false;
  const followList = () => {
    // A request that is still under way when the server stops must not start them again.
    if (isClosed) return;
    const local = options.config.workspaces.filter(
      ({ workspaceType, path }) => workspaceType !== "remote" && path.trim() !== "",
    );
    for (const [id, watcher] of watchers) {
      if (local.some((workspace) => workspace.id === id && workspace.path === watcher.path)) continue;
      watcher.close();
      watchers.delete(id);
    }
    for (const { id, path } of local) {
      const watcher = watchers.get(id);
      if (watcher) void watcher.check();
      else watchers.set(id, new WorkspaceWatcher(id, path, options));
    }
  };
  followList();
  return {
    begun: Promise.all([...watchers.values()].map(({ begun }) => begun)),
    async refreshWorkspace(workspaceId, reasons) {
      if (!reasons || reasons.includes("config")) await watchers.get(workspaceId)?.takeBaseline();
    },
    followList,
    close() {
      isClosed = true;
      for (const watcher of watchers.values()) watcher.close();
      watchers.clear();
    },
  };
}

/** Watches folders, since files come, go and are replaced. */
class WorkspaceWatcher {
  readonly path: string;
  readonly begun: Promise<void>;
  readonly #id: string;
  readonly #options: ReloadWatcherOptions;
  readonly #files: string[];
  readonly #baseline = new Map<string, string>();
  readonly #folders: FSWatcher[] = [];
  #steps = Promise.resolve();
  #baselinesDue = 0;
  #timer: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(id: string, path: string, options: ReloadWatcherOptions) {
    this.#id = id;
    this.path = path;
    this.#options = options;
    this.#files = [join(path, "opencode.jsonc"), join(path, ".opencode", "opencode.jsonc")];
    this.begun = this.takeBaseline();
  }

  takeBaseline(): Promise<void> {
    this.#baselinesDue += 1;
    return this.#next(async () => {
      this.#watchFolders();
      for (const file of this.#files) this.#baseline.set(file, await fingerprint(file));
      this.#baselinesDue -= 1;
    });
  }

  check(): Promise<void> {
    return this.#next(async () => {
      this.#watchFolders();
      for (const file of this.#files) {
        const current = await fingerprint(file);
        // Report nothing if a new baseline is due: the file's present content then counts as known.
        if (this.#isClosed || this.#baselinesDue > 0 || current === this.#baseline.get(file)) continue;
        this.#baseline.set(file, current);
        // Removed files are not reported.
        if (current === ABSENT) continue;
        this.#options.reloadEvents.recordDebounced(this.#id, "config", buildConfigTrigger(file));
      }
    });
  }

  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#timer);
    this.#leaveFolders();
  }

  /**
   * Runs the steps one after another, so that a report of an older change never meets a newer baseline. Each waits
   * until the drive answers, as a look at a silent one would stop the whole server.
   */
  #next(step: () => Promise<void>): Promise<void> {
    this.#steps = this.#steps.then(async () => {
      await untilFolderAnswers(this.path);
      if (!this.#isClosed) await step();
    });
    return this.#steps;
  }

  /**
   * Watches all folders anew. One that was removed and made again, or mounted again, is another folder for the file
   * system, and its old watcher would notice nothing.
   */
  #watchFolders(): void {
    this.#leaveFolders();
    for (const file of this.#files) this.#watchFolder(dirname(file));
  }

  #leaveFolders(): void {
    for (const folder of this.#folders.splice(0)) folder.close();
  }

  #watchFolder(folder: string): void {
    const { logger } = this.#options;
    let watcher: FSWatcher;
    try {
      watcher = watch(folder, { persistent: false }, (_event, name) => {
        if (name === null || name === ".opencode" || name === "opencode.jsonc") this.#checkSoon();
      });
    } catch (error) {
      // A missing folder is watched once it exists.
      if (errorCode(error) === "ENOENT") return;
      logger?.log("warn", "Engine configuration files of a workspace cannot be watched.", {
        "workspace.id": this.#id,
        "watcher.failure": errorMessage(error),
      });
      return;
    }
    watcher.on("error", () => watcher.close());
    this.#folders.push(watcher);
  }

  #checkSoon(): void {
    if (this.#timer) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      void this.check();
    }, this.#options.debounceMs ?? DEFAULT_DEBOUNCE_MS);
    this.#timer.unref();
  }
}

const ABSENT = "absent";

/** The workspace may contain anything in the file's place. */
async function fingerprint(path: string): Promise<string> {
  try {
    return hash("sha256", await readBoundedRegularFile(path, { maxBytes: MAX_CONFIG_BYTES }));
  } catch (error) {
    // The engine's settings are never read from a larger file, so all of these count as the same.
    return errorCode(error) === "FILE_TOO_LARGE" ? "too large" : ABSENT;
  }
}
