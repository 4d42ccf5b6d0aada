// Runs in every frame of a tab, where the site's scripts cannot reach. Reports what the page around a frame allows it,
// and passes on the messages of runtime.js, which runs among the site's own scripts.
() => {
  const TOLD_AFTER_MS = 250;

  shell.on("document-facts", () => ({
    originAgentCluster: window.originAgentCluster === true,
    domainMatchesHost: document.domain === location.hostname,
  }));
  /** Returns what the element that holds a frame allows it. */
  shell.on("frame-element", (_, element) => {
    if (!element.matches("iframe, frame")) return null;
    const source = element.getAttribute("src") ?? "";
    return {
      allow: element.getAttribute("allow") ?? "",
      sourceOrigin: URL.canParse(source, document.baseURI) ? new URL(source, document.baseURI).origin : null,
    };
  });

  // Both worlds hold the same node. It is in no document, so nobody else can find it.
  window.addEventListener(
    "tidewell:webmcp-port",
    /** @param {MouseEvent} event */
    (event) => {
      const port = event.relatedTarget;
      let isAsked = false;
      port.addEventListener("check", () => {
        if (!isAsked) shell.send("frame-check");
        isAsked = true;
      });
      shell.on("frame-verdict", (verdict) => {
        isAsked = false;
        port.dispatchEvent(new CustomEvent("verdict", { detail: JSON.stringify(verdict) }));
      });
      event.preventDefault();
    },
    { once: true },
  );

  let timer;
  shell.listen("tidewell:webmcp-tools-changed", () => {
    if (timer) return;
    timer = setTimeout(() => {
      timer = undefined;
      shell.send("site-tools-changed");
    }, TOLD_AFTER_MS);
  });
};
