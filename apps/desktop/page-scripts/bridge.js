// The page's end of the private channel to the desktop process. Runs before any script of the page, in every frame.
({ binding, pages, scale, values }, makeCodec, build) => {
  const send = globalThis[binding];
  delete globalThis[binding];
  const address = location.href.replace(/[?#].*/, "");
  const isApp = pages.some((page) => (page.endsWith("/") ? address.startsWith(page) : address === page));
  if (!send || window !== window.top || !isApp) return;

  // Keep the built-in functions now, as the page's scripts may replace them later.
  // biome-ignore lint/suspicious/noShadowRestrictedNames: these are the ones to keep
  const { Promise, Error, Map, Set, console } = globalThis;
  const { debug } = console;
  const codec = makeCodec();
  const cut = Function.prototype.call.bind(String.prototype.slice);
  const CHUNK = 65536;
  const waiting = new Map();
  const subscriptions = new Map();
  let lastId = 0;

  const post = (id, text) => {
    for (let at = 0; at === 0 || at < text.length; at += CHUNK) {
      send(`${id} ${at + CHUNK < text.length ? 1 : 0} ${cut(text, at, at + CHUNK)}`);
    }
  };
  const call = (name, ...args) =>
    new Promise((resolve, reject) => {
      const text = codec.encode({ name, args });
      const id = ++lastId;
      waiting.set(id, { resolve, reject });
      post(id, text);
    });
  const on = (name, handler) => {
    const own = (value) => handler(value);
    if (!subscriptions.has(name)) subscriptions.set(name, new Set());
    subscriptions.get(name).add(own);
    return () => {
      subscriptions.get(name).delete(own);
    };
  };

  let parts = "";
  const receive = (hasMore, text) => {
    parts += text;
    if (hasMore) return;
    const message = codec.decode(parts);
    parts = "";
    if (message.event !== undefined) {
      for (const handler of [...(subscriptions.get(message.event) ?? [])]) {
        try {
          handler(message.value);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error === undefined) request?.resolve(message.value);
    else request?.reject(new Error(message.error));
  };
  // Hand over the function itself, not a name for it by which the page could find it.
  debug.call(console, binding, receive);

  const pathOf = (file) => {
    // biome-ignore lint/style/useConst: see below
    let path = "";
    debug.call(console, binding, file);
    // The desktop process sets `path` while the page stands still here.
    // biome-ignore lint/suspicious/noDebugger: it is the way to wait for an answer without a promise
    debugger;
    return path;
  };
  on("scale", (next) => {
    scale = next;
  });
  const zoomFactor = () => devicePixelRatio / scale;
  build({ call, on, values: codec.decode(values), zoomFactor, pathOf });
};
