// Notices changes of a workspace's engine configuration files, also by other programs.
import { createHash } from "node:crypto";
import {
  closeSync,
  constants,
  type FSWatcher,
  fstatSync,
  openSync,
  readSync,
  statSync,
  watch,
} from "node:fs";
import { dirname, join } from "node:path";
import { errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import { perConfig } from "../../platform/model/per-config.ts";
import type { ReloadEvents, ReloadReason, ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { buildConfigTrigger } from "./reload-events.ts";

const DEFAULT_DEBOUNCE_MS = 300;

export interface ReloadWatcherOptions {
  config: ServerConfig;
  reloadEvents: ReloadEvents;
  logger?: ServerLogger;
  debounceMs?: number;
}

export interface ReloadWatchers {
  /** Takes the present files as known, so that the server's own writes cause no event. */
  refreshWorkspace(workspaceId: string, reasons?: readonly ReloadReason[]): Promise<void>;
  /** Reports changes at once that a later check would have found. */
  checkNow(): void;
  close(): void;
}

/** Lets the lookup of a workspace reach the present watchers of its server. */
export const reloadBaselineRefresher = perConfig<ReloadWatchers["refreshWorkspace"]>();

/** Watches all workspaces of a running server. `restart` is called when the list of workspaces changes. */
export function watchWorkspaces(options: ReloadWatcherOptions): { restart(): void; close(): void } {
  let current: ReloadWatchers | undefined = startReloadWatchers(options);
  reloadBaselineRefresher.set(options.config, async (id, reasons) => current?.refreshWorkspace(id, reasons));
  return {
    restart() {
      // The server has stopped. A request that is still running must not start the watchers again.
      if (!current) return;
      current.checkNow();
      current.close();
      current = startReloadWatchers(options);
    },
    close() {
      current?.close();
      current = undefined;
      reloadBaselineRefresher.delete(options.config);
    },
  };
}

export function startReloadWatchers(options: ReloadWatcherOptions): ReloadWatchers {
  const watchers = new Map(
    options.config.workspaces
      .filter(({ workspaceType, path }) => workspaceType !== "remote" && path.trim() !== "")
      .map((workspace) => [workspace.id, new WorkspaceWatcher(workspace, options)]),
  );
  return {
    async refreshWorkspace(workspaceId, reasons) {
      if (!reasons || reasons.includes("config")) watchers.get(workspaceId)?.takeBaseline();
    },
    checkNow() {
      for (const watcher of watchers.values()) watcher.check();
    },
    close() {
      for (const watcher of watchers.values()) watcher.close();
      watchers.clear();
    },
  };
}

/**
 * Watches folders, as their files come, go and are replaced. Each check reads and compares in one step, so an old
 * change is never compared with a newer baseline.
 */
class WorkspaceWatcher {
  readonly #workspace: WorkspaceInfo;
  readonly #options: ReloadWatcherOptions;
  readonly #files: string[];
  readonly #baseline = new Map<string, string>();
  readonly #folders = new Map<string, FSWatcher>();
  #timer: NodeJS.Timeout | undefined;

  constructor(workspace: WorkspaceInfo, options: ReloadWatcherOptions) {
    this.#workspace = workspace;
    this.#options = options;
    const { path } = workspace;
    this.#files = [join(path, "opencode.jsonc"), join(path, ".opencode", "opencode.jsonc")];
    this.#watchFolders();
    this.takeBaseline();
  }

  takeBaseline(): void {
    for (const file of this.#files) this.#baseline.set(file, fingerprint(file));
  }

  close(): void {
    clearTimeout(this.#timer);
    for (const folder of this.#folders.values()) folder.close();
    this.#folders.clear();
  }

  #watchFolders(): void {
    for (const folder of this.#files.map(dirname)) {
      if (!this.#folders.has(folder)) this.#watchFolder(folder);
    }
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
        "workspace.id": this.#workspace.id,
        "watcher.failure": errorMessage(error),
      });
      return;
    }
    watcher.on("error", () => {
      watcher.close();
      this.#folders.delete(folder);
    });
    this.#folders.set(folder, watcher);
  }

  #checkSoon(): void {
    if (this.#timer) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      this.check();
    }, this.#options.debounceMs ?? DEFAULT_DEBOUNCE_MS);
    this.#timer.unref();
  }

  check(): void {
    this.#forgetInnerFolder();
    this.#watchFolders();
    for (const file of this.#files) {
      const current = fingerprint(file);
      if (current === this.#baseline.get(file)) continue;
      this.#baseline.set(file, current);
      // Removed files are not reported.
      if (current === ABSENT) continue;
      this.#options.reloadEvents.recordDebounced(this.#workspace.id, "config", buildConfigTrigger(file));
    }
  }

  /** Stops watching the inner folder. If it was removed and made again, it is another folder to the file system. */
  #forgetInnerFolder(): void {
    const folder = join(this.#workspace.path, ".opencode");
    this.#folders.get(folder)?.close();
    this.#folders.delete(folder);
  }
}

const ABSENT = "absent";

/** Identifies a file's content. Anything may lie in the workspace at this path, and none of it may block or throw. */
function fingerprint(path: string): string {
  let file: number | undefined;
  try {
    if (!statSync(path).isFile()) return ABSENT;
    file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    const { mtimeMs, size } = fstatSync(file);
    // No engine reads a larger file, so its size and time are enough.
    if (size > MAX_CONFIG_BYTES) return `${size} ${mtimeMs}`;
    const content = Buffer.alloc(size);
    return createHash("sha256")
      .update(content.subarray(0, readSync(file, content)))
      .digest("hex");
  } catch {
    return ABSENT;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
