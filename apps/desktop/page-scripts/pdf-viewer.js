// Runs in the browser's viewer of PDF documents. Removes the print button, which would do nothing here, and reports
// copied text. The viewer hides its text from other scripts, but answers requests for it.
() => {
  if (location.protocol !== "chrome-extension:") return;
  window.addEventListener("load", () => {
    const toolbar = document.querySelector("pdf-viewer")?.shadowRoot.querySelector("viewer-toolbar");
    const print = toolbar?.shadowRoot.querySelector("#print");
    if (print instanceof HTMLElement) print.style.display = "none";
  });
  shell.on("copy", () => postMessage({ type: "getSelectedText" }));
  window.addEventListener("message", ({ source, data }) => {
    if (source === window && data.type === "getSelectedTextReply") shell.send("copied", data.selectedText);
  });
};
