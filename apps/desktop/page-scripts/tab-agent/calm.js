// Tells when a frame has stopped changing.
() => {
  /**
   * How long a page must be quiet. A young page needs longer, as pages that build themselves pause between their parts.
   */
  const [QUIET_MS, YOUNG_QUIET_MS, YOUNG_MS] = [300, 800, 10_000];
  const quietMs = () => (performance.now() < YOUNG_MS ? YOUNG_QUIET_MS : QUIET_MS);

  /**
   * Parts that the site marks as unfinished, and since when. The mark counts only for a while, as some sites never
   * remove it.
   */
  const busy = new WeakMap();
  const BUSY_MS = 10_000;
  const isBusy = () =>
    [...document.querySelectorAll("[aria-busy=true]")].some((part) => {
      if (!busy.has(part)) busy.set(part, performance.now());
      return performance.now() - busy.get(part) < BUSY_MS && part.checkVisibility();
    });

  /** Settles once nothing has changed for a while. */
  shell.on(
    "quiet",
    () =>
      new Promise((resolve) => {
        const done = () => {
          if (isBusy()) {
            timer = setTimeout(done, quietMs());
            return;
          }
          watcher.disconnect();
          resolve(undefined);
        };
        let timer = setTimeout(done, quietMs());
        const watcher = new MutationObserver(() => {
          clearTimeout(timer);
          timer = setTimeout(done, quietMs());
        });
        watcher.observe(document, { subtree: true, childList: true, characterData: true, attributes: true });
      }),
  );
};
