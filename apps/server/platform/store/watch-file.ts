// Watches a file through the system's notices. Node's own `watchFile` looks at the file again and again, which keeps an
// idle computer awake. Here few such looks are left: for links, network file systems, and all other places without
// notices.
import { type StatWatcher, watch, watchFile as watchByLooks } from "node:fs";
import { basename, dirname } from "node:path";

export interface WatchFileOptions {
  /** How late a change may be noticed in a place with notices, in milliseconds. */
  interval: number;
  persistent: false;
}

/** Factor by which looks are rarer in a place with notices. */
const LOOKS_FACTOR = 10;

const noticed = new WeakSet<StatWatcher>();

/** Watches a file until Node's `unwatchFile` is called. The listener may also be called without a change. */
export function watchFile(
  path: string,
  { interval, persistent }: WatchFileOptions,
  listener: () => void,
): void {
  let timer: NodeJS.Timeout | undefined;
  const tell = () => {
    timer = undefined;
    looks.emit("change");
  };
  const notices = watchFolder(dirname(path), (name) => {
    // One change causes several notices. The listener is always called after the last of them.
    if (name === null || name === basename(path)) timer ??= setTimeout(tell, interval).unref();
  });
  const looks = watchByLooks(
    path,
    { interval: notices ? interval * LOOKS_FACTOR : interval, persistent },
    listener,
  );
  // Node shares one watcher among all listeners of a file. The first one's notices are enough.
  if (noticed.has(looks)) notices?.close();
  else {
    noticed.add(looks);
    looks.once("stop", () => {
      clearTimeout(timer);
      notices?.close();
    });
  }
}

function watchFolder(folder: string, onNotice: (name: string | null) => void) {
  try {
    const watcher = watch(folder, { persistent: false }, (_event, name) => onNotice(name));
    return watcher.on("error", () => watcher.close());
  } catch {
    // The folder doesn't exist yet, or the system already watches as many places as it can.
    return undefined;
  }
}
