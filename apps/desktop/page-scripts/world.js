// Comes first in every world apart: `shell`, the world's road to the desktop process.
() => {
  const { toShell } = globalThis;
  const handlers = new Map();
  globalThis.shell = {
    send: (name, value) => toShell(JSON.stringify([name, value ?? null])),
    on: (name, handler) => handlers.set(name, handler),
    receive: (name, value, element) => handlers.get(name)?.(value, element),
  };
}
