// Runs first in every isolated world: makes `shell`, the world's channel to the desktop process.
() => {
  const { toShell } = globalThis;
  const handlers = new Map();
  globalThis.shell = {
    send: (name, value) => toShell(JSON.stringify([name, value ?? null])),
    on: (name, handler) => handlers.set(name, handler),
    receive: (name, value, element) => handlers.get(name)?.(value, element),
  };
}
