// Makes `document.modelContext`, where the site offers tools to the agent. Runs among the site's own scripts, before
// the first of them. The site can change all of it, so the user's protection must not depend on it.
() => {
  // Remove the browser's own version, which would not ask the user.
  delete Document.prototype.modelContext;

  const port = document.createElement("a");
  // world.js has run already, and takes the port.
  const isHeard = !window.dispatchEvent(
    new MouseEvent("tidewell:webmcp-port", { relatedTarget: port, cancelable: true }),
  );
  /** Asks the desktop process whether this frame may offer tools. No argument of the caller is passed on. */
  const check = () =>
    new Promise((resolve) => {
      /** @param {CustomEvent} event */
      const onVerdict = ({ detail }) => resolve(JSON.parse(detail));
      // The listener must be in place before "check" is dispatched below, so that no verdict can
      // be missed. Calls that wait at the same time each have their own listener, and one verdict
      // settles them all, as world.js sends a single request until an answer comes.
      port.addEventListener("verdict", onVerdict, { once: true });
      port.dispatchEvent(new Event("check"));
    });
  // `dispatchEvent` returns false when a listener has called `preventDefault`, as world.js does
  // once it has the port.
  if (isHeard) Object.defineProperty(window, "__tidewellWebMcpPolicyV1", { value: Object.freeze({ check }) });

  // From here on, an insecure page has no `document.modelContext`: list.js then returns "[]", and
  // execute.js throws NotSupportedError.
  if (!isSecureContext) return;

  /** Frames of the same origin know this symbol as well, and so find each other's tools. */
  const STATE = Symbol.for("webmcp.model-context.internal");
  const TOOL_NAME = /^[\w.-]{1,128}$/;
  // `URL` keeps the brackets of an IPv6 host in `hostname`, so the pattern needs them too.
  const LOOPBACK = /^(localhost|\[::1\]|127(\.\d{1,3}){3})$/;
  const originGetter = Object.getOwnPropertyDescriptor(window, "origin").get;
  /** Reads the origin even if the site has a variable of its own called "origin". */
  const originOf = (view) => Reflect.apply(originGetter, view, []);
  const nextTurn = () => new Promise((resolve) => setTimeout(resolve, 0));

  const permittedWindow = async (ownerDocument) => {
    const view = ownerDocument.defaultView;
    // `defaultView` is null for a document without a window, such as one whose frame has been
    // removed.
    if (!view) throw new DOMException("The document is not fully active.", "InvalidStateError");
    const verdict = await view.__tidewellWebMcpPolicyV1?.check();
    if (verdict && !verdict.originKeyed) {
      throw new DOMException("WebMCP requires an origin-keyed document.", "SecurityError");
    }
    if (verdict && !verdict.allowed) {
      throw new DOMException("WebMCP is disabled by the tools Permissions Policy.", "NotAllowedError");
    }
    return view;
  };

  const jsonText = (value, label) => {
    const text = JSON.stringify(value);
    // `JSON.stringify` returns undefined, and doesn't throw, for undefined, a function or a
    // symbol.
    if (text === undefined) throw new TypeError(`${label} is not JSON serializable.`);
    return text;
  };

  const schemaText = (schema) => {
    const text = jsonText(schema, "The WebMCP input schema");
    // The first character tells the kind of value: `{` and `[` pass, while null, 5 or a quoted
    // string fail.
    if (!/^[[{]/.test(text)) throw new TypeError("The WebMCP input schema must be an object.");
    return text;
  };

  /** Checks the origins that a site names, although tools go to no other origin in any case. */
  const assertOrigins = (values, label) => {
    if (values === undefined) return;
    if (!Array.isArray(values)) throw new TypeError(`${label} must be a sequence of origins.`);
    for (const value of values) {
      if (!URL.canParse(value)) {
        throw new DOMException(`${label} contains an invalid origin.`, "SecurityError");
      }
      const { protocol, hostname, origin } = new URL(value);
      const isSafe =
        /^(https|wss):$/.test(protocol) || (/^(http|ws):$/.test(protocol) && LOOPBACK.test(hostname));
      // http and ws pass for a loopback host alone: http on localhost is accepted, http on any
      // other name is refused.
      if (!isSafe || origin === "null") {
        throw new DOMException(
          `${label} contains an origin that is not potentially trustworthy.`,
          "SecurityError",
        );
      }
    }
  };

  /**
   * Announces a change in this frame alone. Reaching into a frame that is still loading could leave it without its
   * scripts.
   */
  const tellChange = async (ownerDocument) => {
    const view = ownerDocument.defaultView;
    if (!view) return;
    // Waits for a later task, so listeners run after the code that made the change has finished.
    await nextTurn();
    ownerDocument.modelContext.dispatchEvent(new Event("toolchange"));
    // world.js hears this one and gathers a burst of changes into one message.
    view.dispatchEvent(new Event("tidewell:webmcp-tools-changed"));
  };

  const sameOriginDocuments = (view) => {
    const found = [];
    const visit = (one) => {
      try {
        if (originOf(one) !== originOf(view)) return;
        // Equal origins don't prove access: two sandboxed frames can both read "null". Reading
        // `document` then throws, and the frame is skipped along with the frames inside it.
        found.push(one.document);
      } catch {
        return;
      }
      // A window's `length` is the number of its child frames, and its indexes hold them. The
      // search goes down from the calling frame, not up to its parents.
      for (let at = 0; at < one.length; at++) visit(one[at]);
    };
    visit(view);
    return found;
  };

  const describe = ({ name, title, description, inputSchema, annotations }, view) => ({
    name,
    title,
    description,
    ...(inputSchema && { inputSchema: JSON.parse(inputSchema) }),
    window: view,
    origin: originOf(view),
    ...(annotations && { annotations: { ...annotations } }),
  });

  const registrationOf = ({ name, window: view, origin }) => {
    let target;
    try {
      // Throws for a window of another origin. It gives nothing if there is no window, which the
      // next check reports as NotFoundError.
      target = view?.document;
    } catch {
      throw new DOMException("The WebMCP tool target is not accessible.", "SecurityError");
    }
    if (!target) throw new DOMException("The WebMCP tool target no longer exists.", "NotFoundError");
    const registration = target.modelContext?.[STATE]?.tools.get(String(name));
    // A window object outlives navigation, so the origin noted by `describe` is compared with the
    // present one.
    if (!registration || originOf(view) !== origin) {
      throw new DOMException("The WebMCP tool is no longer registered.", "NotFoundError");
    }
    return registration;
  };

  const call = async (execute, input, signal) => {
    let value;
    try {
      // The `await` stays inside the `try` so that a rejected promise is caught like a direct
      // throw. Either way the caller learns of the failure without the tool's own error.
      value = await execute(input, { signal });
    } catch {
      throw new DOMException("The WebMCP tool execution failed.", "UnknownError");
    }
    // Stands outside the `try`, so a result that can't become JSON keeps its TypeError. A tool
    // that returns undefined ends here.
    return jsonText(value, "The WebMCP tool result");
  };

  class ModelContext extends EventTarget {
    constructor(ownerDocument) {
      super();
      Object.defineProperty(this, STATE, { value: { ownerDocument, tools: new Map(), ontoolchange: null } });
    }

    get ontoolchange() {
      return this[STATE].ontoolchange;
    }

    set ontoolchange(handler) {
      const state = this[STATE];
      // The old handler goes first, so at most one set this way is active. With null, both
      // listener calls do nothing.
      this.removeEventListener("toolchange", state.ontoolchange);
      state.ontoolchange = typeof handler === "function" ? handler : null;
      this.addEventListener("toolchange", state.ontoolchange);
    }

    /**
     * @param {any} tool
     * @param {{ signal?: AbortSignal, exposedTo?: string[] }} options
     */
    async registerTool(tool, { signal, exposedTo } = {}) {
      const { ownerDocument, tools } = this[STATE];
      await permittedWindow(ownerDocument);
      if (typeof tool !== "object" || tool === null) {
        throw new TypeError("A WebMCP tool dictionary is required.");
      }
      const { title = "", execute, inputSchema, annotations } = tool;
      // A missing name becomes "" and fails the pattern, while the number 5 becomes "5" and
      // passes.
      const name = String(tool.name ?? "");
      const description = String(tool.description ?? "");
      if (!TOOL_NAME.test(name) || !description) {
        throw new DOMException("The WebMCP tool name or description is invalid.", "InvalidStateError");
      }
      if (typeof execute !== "function") {
        throw new TypeError("The WebMCP tool execute callback is required.");
      }
      // No `await` lies between this check and `tools.set`, so two calls with one name can't both
      // get through.
      if (tools.has(name)) {
        throw new DOMException(`A WebMCP tool named ${name} is already registered.`, "InvalidStateError");
      }
      const registration = {
        name,
        title: String(title),
        description,
        inputSchema: inputSchema === undefined ? undefined : schemaText(inputSchema),
        execute,
        annotations: annotations && {
          readOnlyHint: annotations.readOnlyHint === true,
          untrustedContentHint: annotations.untrustedContentHint === true,
        },
      };
      // A signal that is already aborted fires no event, so the listener below would never remove
      // the tool.
      signal?.throwIfAborted();
      assertOrigins(exposedTo, "exposedTo");
      signal?.addEventListener(
        "abort",
        () => {
          tools.delete(name);
          void tellChange(ownerDocument);
        },
        { once: true },
      );
      tools.set(name, registration);
      await tellChange(ownerDocument);
      // The signal may have aborted during the wait. The listener has then removed the tool, and
      // the caller must not be told that it is registered.
      signal?.throwIfAborted();
    }

    /** @param {{ fromOrigins?: string[] }} options */
    async getTools({ fromOrigins } = {}) {
      const view = await permittedWindow(this[STATE].ownerDocument);
      assertOrigins(fromOrigins, "fromOrigins");
      // `describe` builds new objects and leaves out `execute`, so changing a returned tool
      // doesn't alter its registration.
      const tools = sameOriginDocuments(view).flatMap((owner) =>
        [...(owner.modelContext?.[STATE]?.tools.values() ?? [])].map((tool) =>
          describe(tool, owner.defaultView),
        ),
      );
      // Compares by code units, so "Zoom" comes before "add". Equal names from different frames
      // give 0 and keep the order of the frames.
      tools.sort((one, other) => (one.name < other.name ? -1 : Number(one.name > other.name)));
      await nextTurn();
      return tools;
    }

    /**
     * @param {any} tool
     * @param {object} input
     * @param {{ signal?: AbortSignal }} options
     */
    async executeTool(tool, input = {}, { signal } = {}) {
      await permittedWindow(this[STATE].ownerDocument);
      if (typeof tool !== "object" || tool === null) {
        throw new TypeError("A registered WebMCP tool is required.");
      }
      if (typeof input !== "object" || input === null) {
        throw new DOMException("WebMCP tool input must be an object.", "DataError");
      }
      // The function comes from the registry, never from the caller's object, which serves just to
      // find it.
      const { execute } = registrationOf(tool);
      // The tool gets a copy, so it can't change the caller's object.
      const copy = JSON.parse(jsonText(input, "WebMCP tool input"));
      signal?.throwIfAborted();
      const controller = new AbortController();
      let onAbort;
      // This promise can only reject. It lets an abort end the call even if the tool ignores its
      // signal.
      const aborted = new Promise((_, reject) => {
        onAbort = () => {
          controller.abort(signal.reason);
          reject(signal.reason);
        };
      });
      signal?.addEventListener("abort", onAbort, { once: true });
      try {
        // Without `await`, `finally` would remove the abort listener at once, while the tool was
        // still running.
        return await Promise.race([call(execute, copy, controller.signal), aborted]);
      } finally {
        signal?.removeEventListener("abort", onAbort);
      }
    }
  }

  const contexts = new WeakMap();
  Object.defineProperty(Document.prototype, "modelContext", {
    get() {
      // Each document keeps one context, made on first use. A new one for each read would lose the
      // tools and listeners.
      if (!contexts.has(this)) contexts.set(this, new ModelContext(this));
      return contexts.get(this);
    },
    enumerable: true,
    configurable: true,
  });
};
