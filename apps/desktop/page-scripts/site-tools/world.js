// In every frame of a tab, where its scripts cannot reach: says by whom and how the frame is held, and carries what the
// page's own side of the site's tools, in runtime.js, asks and tells.
() => {
  const TOLD_AFTER_MS = 250;

  shell.on("document-facts", () => ({
    originAgentCluster: window.originAgentCluster === true,
    domainMatchesHost: document.domain === location.hostname,
  }));
  /** What the element of a frame lets the frame do. */
  shell.on("frame-element", (_, element) => {
    if (!element.matches("iframe, frame")) return null;
    const source = element.getAttribute("src") ?? "";
    return {
      allow: element.getAttribute("allow") ?? "",
      sourceOrigin: URL.canParse(source, document.baseURI) ? new URL(source, document.baseURI).origin : null,
    };
  });

  // Both worlds hold the same node, which is in no document: nobody else can find it.
  window.addEventListener(
    "tidewell:webmcp-port",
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
  window.addEventListener("tidewell:webmcp-tools-changed", () => {
    timer ??= setTimeout(() => {
      timer = undefined;
      shell.send("site-tools-changed");
    }, TOLD_AFTER_MS);
  });
};
