// Follows a browser's cookie database, by the notices for its folder and by a look every few seconds for changes
// without a notice.
import { watch } from "node:fs";
import { basename, dirname } from "node:path";

export type WatchSource = (
  folder: string,
  onChange: (fileName: string | null) => void,
  signal: AbortSignal,
) => void;

export interface WorkerOptions {
  /** 0 switches the regular looks off. */
  pollIntervalMs: number;
  watchDebounceMs: number;
  watchSource: WatchSource;
  /** Finds the database to follow. */
  findPath(): Promise<string>;
  onPoll(): void;
  onChange(): void;
}

export class SourceWorker {
  readonly #options: WorkerOptions;
  #running = new AbortController();

  constructor(options: WorkerOptions) {
    this.#options = options;
  }

  start(): void {
    this.stop();
    this.#running = new AbortController();
    const { signal } = this.#running;
    const { pollIntervalMs, onPoll } = this.#options;
    if (pollIntervalMs > 0) {
      const timer = setInterval(onPoll, pollIntervalMs).unref();
      signal.addEventListener("abort", () => clearInterval(timer));
    }
    // If the folder can't be watched, the regular looks have to do.
    this.#watch(signal).catch(() => {});
  }

  stop(): void {
    this.#running.abort();
  }

  async #watch(signal: AbortSignal): Promise<void> {
    const { findPath, watchSource, watchDebounceMs, onChange } = this.#options;
    const path = await findPath();
    if (signal.aborted) return;
    let timer: NodeJS.Timeout | undefined;
    signal.addEventListener("abort", () => clearTimeout(timer));
    const onNotice = (fileName: string | null) => {
      if (fileName && !fileName.startsWith(basename(path))) return;
      clearTimeout(timer);
      timer = setTimeout(onChange, watchDebounceMs).unref();
    };
    watchSource(dirname(path), onNotice, signal);
  }
}

export const watchFolder: WatchSource = (folder, onChange, signal) => {
  const watcher = watch(folder, { persistent: false, signal }, (_, fileName) => onChange(fileName));
  watcher.on("error", () => {});
};
