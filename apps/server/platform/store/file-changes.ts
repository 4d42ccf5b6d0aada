// Notices what others do to files.
import { unwatchFile } from "node:fs";
import { watchFile } from "./watch-file.ts";

/** How late a change may be noticed. A look at the time stamp is all that it costs until then. */
const LOOK_INTERVAL_MS = 500;
const RETRY_MS = 1000;

/**
 * Calls `look` now and soon after each change, never twice at a time, and again after a failure. The returned function
 * ends that, and waits for a look that is under way.
 */
export function onFileChange(paths: readonly string[], look: () => Promise<void>): () => Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  let looking: Promise<void> = Promise.resolve();
  let hasEnded = false;
  const lookIn = (ms: number) => {
    clearTimeout(timer);
    if (!hasEnded) timer = setTimeout(run, ms).unref();
  };
  const run = () => {
    looking = looking.then(() => (hasEnded ? undefined : look())).catch(() => lookIn(RETRY_MS));
  };
  const onChange = () => {
    run();
    // A second change may have the same time stamp.
    lookIn(LOOK_INTERVAL_MS);
  };
  for (const path of paths) watchFile(path, { interval: LOOK_INTERVAL_MS, persistent: false }, onChange);
  // As after a change: one that comes before the first time stamp is taken leaves no trace.
  onChange();
  return async () => {
    hasEnded = true;
    clearTimeout(timer);
    for (const path of paths) unwatchFile(path, onChange);
    await looking;
  };
}
