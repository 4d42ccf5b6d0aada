// Runs at the start of every App document, before the App's own scripts. It tells the sandbox page whether the user
// clicked just before a tool call. The App can change all globals, so this function saves those that it needs later.
// The sandbox page passes on the function's text, so the function must not use anything outside itself.
function interactionBootstrap() {
  "use strict";
  // Remove these classes, which could reach any host in spite of every content policy. Do it here, as removing them
  // from outside may come a moment too late.
  delete globalThis.RTCPeerConnection;
  delete globalThis.webkitRTCPeerConnection;

  const CLICK_LIFE_MS = 1500;
  // Makes a function that takes its receiver as the first argument. It looks up nothing when it is called, so the App
  // can't interfere.
  const detached = Function.prototype.bind.bind(Function.prototype.call);
  const listen = detached(EventTarget.prototype.addEventListener);
  const readData = detached(Object.getOwnPropertyDescriptor(MessageEvent.prototype, "data").get);
  const postToPort = detached(MessagePort.prototype.postMessage);
  const startPort = detached(MessagePort.prototype.start);
  const hasFocus = detached(document.hasFocus);
  const elapsed = detached(performance.now);
  const page = document;
  const clock = performance;
  const timeOrigin = performance.timeOrigin;
  const now = () => timeOrigin + elapsed(clock);

  const { port1: ownPort, port2: proxyPort } = new MessageChannel();
  const NEVER = -Infinity;
  let lastClickAt = NEVER;
  let active = true;

  listen(
    window,
    "click",
    (event) => {
      if (event.isTrusted && active) lastClickAt = now();
    },
    true,
  );
  listen(
    window,
    "pagehide",
    (event) => {
      if (!event.isTrusted) return;
      active = false;
      lastClickAt = NEVER;
    },
    true,
  );
  listen(ownPort, "message", (event) => {
    if (!event.isTrusted) return;
    const { id, requestedAt } = readData(event);
    const sinceClick = now() - lastClickAt;
    const calledAfter = requestedAt - lastClickAt;
    const approved =
      active &&
      hasFocus(page) &&
      sinceClick >= 0 &&
      sinceClick <= CLICK_LIFE_MS &&
      calledAfter >= 0 &&
      calledAfter <= CLICK_LIFE_MS;
    // A click counts for one question only, whatever the answer.
    lastClickAt = NEVER;
    postToPort(ownPort, { id, approved });
  });
  // Handle links here. The document has no address of its own, and an ordinary link would replace it. A link within the
  // document scrolls there. For a link to the web, the user is asked.
  listen(window, "click", (event) => {
    const link = event.composedPath().find((target) => target.matches?.("a[href], area[href]"));
    const address = link?.getAttribute("href").trim() ?? "";
    if (!link || event.defaultPrevented || /^javascript:/i.test(address)) return;
    event.preventDefault();
    if (address.startsWith("#")) window.location.hash = address;
    else if (/^https?:\/\//i.test(address)) window.parent.postMessage({ method: "tidewell/link", url: address }, "*");
  });
  /** Has `mayRun` decide about each call of an element's method. */
  const guard = (type, name, mayRun) => {
    const { prototype } = window[type] ?? {};
    if (!prototype) return;
    const run = detached(prototype[name]);
    prototype[name] = function (...options) {
      if (mayRun(this)) run(this, ...options);
    };
  };
  // No form can be sent from here, and browsers would replace the App by an error. If the answer belongs into a new
  // window, nothing happens, as the frame can't open any. The App's own listeners find the event as usual.
  const keepHere = (form, button) => {
    button?.removeAttribute("formtarget");
    form.setAttribute("target", "_blank");
    return true;
  };
  listen(window, "submit", ({ target, submitter }) => keepHere(target, submitter), true);
  guard("HTMLFormElement", "submit", (form) => keepHere(form));
  // What the person is writing elsewhere, such as a password, must not go on here. So the App moves the keys only while
  // it has them, or after a press on it: some take the keys before the browser gives them.
  let isPressed = false;
  const mayMoveKeys = () => isPressed || hasFocus(page);
  listen(window, "pointerdown", ({ isTrusted }) => (isPressed ||= isTrusted), true);
  listen(window, "blur", () => (isPressed = false));
  guard("HTMLElement", "focus", mayMoveKeys);
  guard("HTMLInputElement", "select", mayMoveKeys);
  guard("HTMLTextAreaElement", "select", mayMoveKeys);
  startPort(ownPort);
  window.parent.postMessage({ method: "tidewell/interaction-ready" }, "*", [proxyPort]);
}
