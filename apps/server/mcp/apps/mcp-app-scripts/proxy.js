// The script of the sandbox page. It shows the App in a frame that may only run scripts and hear of its forms. It passes
// messages between the App and the page around the sandbox, and adds to each tool call whether the user has just
// clicked.
(() => {
  "use strict";
  const PROOF_LIMIT_MS = 1000;
  const USER_INTERACTION = "tidewell/userInteraction";
  const LINK_REQUEST = "tidewell/link";
  const PLAIN_DOCTYPE = /^\s*<!doctype\s+html\s*>/i;

  const host = window.parent;
  const hostOrigin = findHostOrigin();
  const hostTargetOrigin = hostOrigin === "null" ? "*" : hostOrigin;

  let resourceAssigned = false;
  /** Increased with each new App document. Messages for an older document are ignored. */
  let generation = 0;
  let proofPort;
  let handshakeReceived = false;
  let nextProofId = 1;
  /** Tool calls that wait for the proof of a click. Each entry is the function that ends the wait. */
  const pending = new Map();

  let inner = createInner();
  document.body.append(inner);
  window.addEventListener("message", (event) => {
    if (event.source === host) receiveFromHost(event);
    else receiveFromApp(event);
  });
  host.postMessage(
    { jsonrpc: "2.0", method: "ui/notifications/sandbox-proxy-ready", params: {} },
    hostTargetOrigin,
  );

  function findHostOrigin() {
    // Refuse an App that frames this page itself to choose its own policy. The page then has an opaque origin, like the
    // App.
    if (window.top === window || window.origin === "null") {
      throw new Error("Invalid MCP App sandbox embedding context.");
    }
    const declared = new URLSearchParams(window.location.search).get("hostOrigin");
    const referrer = document.referrer && new URL(document.referrer).origin;
    if (declared && referrer && declared !== referrer) {
      throw new Error("MCP App sandbox host origin mismatch.");
    }
    const origin = referrer || declared;
    if (!origin) throw new Error("MCP App sandbox host origin is unavailable.");
    return origin;
  }

  function receiveFromHost({ origin, data }) {
    if (origin !== hostOrigin) return;
    if (data?.method === "ui/notifications/sandbox-resource-ready") showResource(data.params?.html);
    else if (data?.id === LINK_REQUEST) return;
    else inner.contentWindow.postMessage(data, "*");
  }

  function receiveFromApp(event) {
    const isFromApp =
      resourceAssigned &&
      event.isTrusted &&
      event.source !== null &&
      event.source === inner.contentWindow &&
      event.origin === "null";
    if (!isFromApp) return;
    const { data } = event;
    if (data?.method === "tidewell/interaction-ready") acceptProofPort(event.ports);
    else if (data?.method === "tools/call") forwardToolCall(data);
    else if (data?.method === "tidewell/link") askForLink(data.url);
    else host.postMessage(data, hostTargetOrigin);
  }

  function showResource(html) {
    if (typeof html !== "string") {
      notifyDiagnostic(
        "MCP_APP_SANDBOX_RESOURCE_INVALID",
        "The sandbox received an invalid HTML resource payload.",
      );
      return;
    }
    try {
      resourceAssigned = false;
      resetProof();
      const next = createInner();
      next.srcdoc = withBootstrap(html);
      const previous = inner;
      inner = next;
      previous.replaceWith(next);
    } catch {
      notifyDiagnostic(
        "MCP_APP_SANDBOX_RESOURCE_ASSIGNMENT_FAILED",
        "The sandbox could not assign the HTML resource to its isolated document.",
      );
      return;
    }
    resourceAssigned = true;
    notifyHost("ui/notifications/sandbox-resource-accepted");
  }

  /**
   * Inserts the bootstrap before every script of the App. A doctype must stay first, as browsers would otherwise use
   * their old layout rules.
   */
  function withBootstrap(html) {
    const [doctype = ""] = PLAIN_DOCTYPE.exec(html) ?? [];
    return `${doctype}<script>(${interactionBootstrap})()<\/script>${html.slice(doctype.length)}`;
  }

  function createInner() {
    const frame = document.createElement("iframe");
    frame.title = "MCP App view";
    // Without "allow-forms", the App would not even hear that a form was submitted. The page's policy lets none be sent.
    frame.setAttribute("sandbox", "allow-scripts allow-forms");
    frame.style.cssText = "display:block;width:100%;height:100%;border:0;background:transparent";
    const isCurrent = () => frame === inner && resourceAssigned;
    frame.addEventListener("load", () => {
      if (!isCurrent()) return;
      const unknown = { readyState: null, hasHtmlRoot: null, scriptCount: null };
      notifyHost("ui/notifications/sandbox-resource-loaded", unknown);
    });
    frame.addEventListener("error", () => {
      if (!isCurrent()) return;
      notifyDiagnostic(
        "MCP_APP_SANDBOX_DOCUMENT_ERROR",
        "The sandbox iframe reported a document load error.",
      );
    });
    return frame;
  }

  function resetProof() {
    generation += 1;
    proofPort?.close();
    proofPort = undefined;
    handshakeReceived = false;
    for (const complete of [...pending.values()]) complete("dropped");
    pending.clear();
  }

  /** Accepts the first port only. It comes from the bootstrap, which runs before the App. */
  function acceptProofPort(ports) {
    if (handshakeReceived) return;
    handshakeReceived = true;
    if (ports.length !== 1) return;
    const [port] = ports;
    const ownGeneration = generation;
    port.addEventListener("message", ({ isTrusted, data }) => {
      if (!isTrusted || generation !== ownGeneration) return;
      pending.get(data?.id)?.(data.approved === true ? "approved" : "denied");
    });
    proofPort = port;
    port.start();
  }

  function forwardToolCall(message) {
    const requestedAt = performance.timeOrigin + performance.now();
    const ownGeneration = generation;
    const params = { ...recordOf(message.params) };
    params._meta = { ...recordOf(params._meta), [USER_INTERACTION]: false };
    const stamped = { ...message, params };

    const id = nextProofId++;
    const timer = setTimeout(() => complete("denied"), PROOF_LIMIT_MS);
    const complete = (outcome) => {
      if (!pending.delete(id)) return;
      clearTimeout(timer);
      if (outcome === "dropped" || generation !== ownGeneration) return;
      params._meta[USER_INTERACTION] = outcome === "approved";
      host.postMessage(stamped, hostTargetOrigin);
    };
    pending.set(id, complete);
    if (!proofPort) return complete("denied");
    try {
      proofPort.postMessage({ id, requestedAt });
    } catch {
      complete("denied");
    }
  }

  /** Asks for a link. The App gets no answer, as it hasn't sent the request itself. */
  function askForLink(url) {
    const request = { jsonrpc: "2.0", id: LINK_REQUEST, method: "ui/open-link", params: { url } };
    host.postMessage(request, hostTargetOrigin);
  }

  function recordOf(value) {
    return typeof value === "object" && value !== null && !Array.isArray(value) ? value : {};
  }

  function notifyDiagnostic(code, message) {
    notifyHost("ui/notifications/sandbox-diagnostic", { code, message });
  }

  function notifyHost(method, params = {}) {
    host.postMessage({ method, params }, hostTargetOrigin);
  }
})();
