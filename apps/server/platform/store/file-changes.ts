// Notices when somebody has changed a file, also another program.
import { unwatchFile } from "node:fs";
import { watchFile } from "./watch-file.ts";

/** How late a change may be noticed. Each look in between only reads the time stamp. */
const LOOK_INTERVAL_MS = 500;
const RETRY_MS = 1000;

/**
 * Calls `look` now, soon after each change, and again after a failure, but never twice at a time. Returns a function
 * that ends this and waits for a running `look`.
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
    // Look once more, as a second change may have the same time stamp.
    lookIn(LOOK_INTERVAL_MS);
  };
  for (const path of paths) watchFile(path, { interval: LOOK_INTERVAL_MS, persistent: false }, onChange);
  // Look as if after a change: one that comes before the first time stamp is read would go unnoticed.
  onChange();
  return async () => {
    hasEnded = true;
    clearTimeout(timer);
    for (const path of paths) unwatchFile(path, onChange);
    await looking;
  };
}
