// Node's own `watchFile` looks at a file again and again, which keeps a computer at rest awake. Here the system tells of
// changes, and few looks are left: for links, file systems of a network, and whatever else no notice comes from.
import { type StatWatcher, watch, watchFile as watchByLooks } from "node:fs";
import { basename, dirname } from "node:path";

export interface WatchFileOptions {
  /** How late a change may be noticed when notices come, in milliseconds. */
  interval: number;
  persistent: false;
}

/** So many times rarer are looks where notices come. */
const REST = 10;

const noticed = new WeakSet<StatWatcher>();

/** The listener may also be called without a change. It is ended with Node's `unwatchFile`. */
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
    // One change makes several notices. The last of them is followed by a call in any case.
    if (name === null || name === basename(path)) timer ??= setTimeout(tell, interval).unref();
  });
  const looks = watchByLooks(path, { interval: notices ? interval * REST : interval, persistent }, listener);
  // Several listeners to one file have all of it in common.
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
    // It isn't there yet, or the system watches enough already.
    return undefined;
  }
}
