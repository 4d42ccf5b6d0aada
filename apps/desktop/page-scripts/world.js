// Runs first in every isolated world: makes `shell`, the world's channel to the desktop process.
() => {
  const { toShell } = globalThis;
  const handlers = new Map();
  // A site that writes its document anew by script (`document.open`) takes every listener away, those of this world
  // too. What it writes then changes the document, so they are set again.
  const listeners = [];
  const restore = () => {
    for (const [type, handler, options] of listeners) window.addEventListener(type, handler, options);
  };
  const watcher = new MutationObserver(restore);
  const watch = () => watcher.observe(document, { childList: true });
  const listen = (type, handler, options) => {
    listeners.push([type, handler, options]);
    window.addEventListener(type, handler, options);
  };
  watch();
  // A window that a site opens keeps this world while its first, empty document is replaced.
  listen("DOMContentLoaded", watch);
  const shell = {
    /** Listens on the window, for as long as it has a document. */
    listen,
    send: (name, value) => toShell(JSON.stringify([name, value ?? null])),
    on: (name, handler) => handlers.set(name, handler),
    receive: (name, value, element) => handlers.get(name)?.(value, element),
  };
  Object.assign(globalThis, { shell });
};
