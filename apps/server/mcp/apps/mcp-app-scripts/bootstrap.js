// Runs at the start of every App document, before the App's own scripts, and tells the sandbox page whether a click of
// the user came just before a tool call. The App shares its globals with this function, so whatever is needed later is
// taken now. The sandbox page hands over the function's text: it must not use anything outside itself.
function interactionBootstrap() {
  "use strict";
  // They reach any host, past every content policy. What the window itself takes away may come a moment too late.
  delete globalThis.RTCPeerConnection;
  delete globalThis.webkitRTCPeerConnection;

  const CLICK_LIFE_MS = 1500;
  // Calls the function with its first argument as the receiver, and looks up nothing when it is called.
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
    // One click is good for one question, whatever the answer.
    lastClickAt = NEVER;
    postToPort(ownPort, { id, approved });
  });
  // The document has no address of its own, and the frame would lose it: a link to a place in it leads there, one to the
  // web is a wish that the user is asked about.
  listen(window, "click", (event) => {
    const link = event.composedPath().find((target) => target.matches?.("a[href], area[href]"));
    const address = link?.getAttribute("href").trim() ?? "";
    if (!link || event.defaultPrevented || /^javascript:/i.test(address)) return;
    event.preventDefault();
    if (address.startsWith("#")) window.location.hash = address;
    else if (/^https?:\/\//i.test(address)) window.parent.postMessage({ method: "tidewell/link", url: address }, "*");
  });
  startPort(ownPort);
  window.parent.postMessage({ method: "tidewell/interaction-ready" }, "*", [proxyPort]);
}
