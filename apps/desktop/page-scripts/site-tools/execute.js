// Runs one tool of this frame, if it still is the one that the user agreed to. With `cancel`, ends that run or keeps it
// from beginning. The request comes as text, so that nothing in it becomes code.
async (requestText) => {
  const { callId, cancel, name, input, expectedOrigin, expectedDigest, maxLength } = JSON.parse(requestText);
  const PENDING = Symbol.for("tidewell.webmcp.pending-executions");
  if (!(window[PENDING] instanceof Map)) {
    Object.defineProperty(window, PENDING, { value: new Map(), configurable: true });
  }
  const pending = window[PENDING];
  const controller = pending.get(callId) ?? new AbortController();
  pending.set(callId, controller);
  if (cancel) {
    controller.abort(new DOMException("The browser agent canceled the WebMCP execution.", "AbortError"));
    return true;
  }

  const origin = window.origin === "null" ? "null" : location.origin;
  const { signal } = controller;
  const clean = (text) =>
    typeof text === "string" ? text.replace(/[\0-\x08\v\f\x0e-\x1f\x7f]/g, "").trim() : "";
  /** Orders the keys as `stableStringify` does in the desktop process, since both texts must be equal. */
  const canonical = (value) => {
    if (typeof value !== "object" || value === null) return value;
    if (Array.isArray(value)) return value.map(canonical);
    const keys = Object.keys(value).sort();
    return Object.fromEntries(keys.map((key) => [key, canonical(value[key])]));
  };
  const digestOf = ({ name, title, description, inputSchema, annotations }) => {
    const descriptor = {
      name,
      title: clean(title),
      description: clean(description),
      inputSchema: inputSchema === undefined ? undefined : JSON.parse(JSON.stringify(inputSchema)),
      annotations: {
        readOnlyHint: annotations?.readOnlyHint === true,
        untrustedContentHint: annotations?.untrustedContentHint === true,
      },
      origin,
      trust: "untrusted-site-content",
    };
    return JSON.stringify(canonical(descriptor));
  };

  try {
    signal.throwIfAborted();
    if (origin !== expectedOrigin) {
      throw new DOMException("The WebMCP tool origin changed before execution.", "InvalidStateError");
    }
    const context = document.modelContext;
    if (!context?.getTools || !context.executeTool) {
      throw new DOMException("WebMCP is not available in this document.", "NotSupportedError");
    }
    const tools = await context.getTools();
    signal.throwIfAborted();
    const tool = Array.isArray(tools) && tools.find((one) => one.window === window && one.name === name);
    if (!tool) throw new DOMException("The WebMCP tool is no longer registered.", "NotFoundError");
    if (digestOf(tool) !== expectedDigest) {
      throw new DOMException("The WebMCP tool changed before execution.", "InvalidStateError");
    }
    signal.throwIfAborted();
    const result = await context.executeTool(tool, input, { signal });
    if (typeof result !== "string") return null;
    // Return only the length of a result that is too large to be taken.
    return result.length > maxLength ? result.length : result;
  } finally {
    pending.delete(callId);
  }
};
