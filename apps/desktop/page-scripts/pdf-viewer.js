// Runs in the browser's viewer of PDF documents. Removes the print button, which would do nothing here, and copies
// selected text. The viewer hides its text from other scripts, but answers requests for it.
() => {
  if (location.protocol !== "chrome-extension:") return;
  window.addEventListener("load", () => {
    const toolbar = document.querySelector("pdf-viewer")?.shadowRoot.querySelector("viewer-toolbar");
    const print = toolbar?.shadowRoot.querySelector("#print");
    if (print instanceof HTMLElement) print.style.display = "none";
  });
  let copy;
  shell.on("copy", async () => {
    const text = await new Promise((resolve) => {
      copy = resolve;
      postMessage({ type: "getSelectedText" });
    });
    if (text) await navigator.clipboard.writeText(text);
  });
  window.addEventListener("message", ({ source, data }) => {
    if (source === window && data.type === "getSelectedTextReply") copy?.(data.selectedText);
  });
};
