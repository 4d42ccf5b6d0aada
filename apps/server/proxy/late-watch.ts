// Watching a client for its departure costs more than a small read does. Most answers are there at once, so only
// the few requests that take longer begin to watch.

const WATCH_AFTER_MS = 50;

export interface LateWatcher {
  /** Its place in the list, or -1. */
  slot: number;
  watch(): void;
}

/** An array with swapped removal: a Map under such traffic keeps its removed entries alive for long. */
const waiting: LateWatcher[] = [];
let due: NodeJS.Timeout | undefined;

export function watchLater(watcher: LateWatcher): void {
  watcher.slot = waiting.push(watcher) - 1;
  if (due === undefined) due = setTimeout(beginWatching, WATCH_AFTER_MS).unref();
}

export function watchNoMore(watcher: LateWatcher): void {
  const { slot } = watcher;
  if (slot < 0) return;
  watcher.slot = -1;
  const last = waiting.pop();
  if (!last || last === watcher) return;
  waiting[slot] = last;
  last.slot = slot;
}

function beginWatching(): void {
  due = undefined;
  for (const watcher of waiting.splice(0)) {
    watcher.slot = -1;
    watcher.watch();
  }
}
