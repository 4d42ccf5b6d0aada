// In the browser's viewer of PDF documents: takes away its button to print, which would do nothing here, and tells what
// is copied there. The viewer keeps the text to itself, but answers those who ask.
() => {
  if (location.protocol !== "chrome-extension:") return;
  window.addEventListener("load", () => {
    const toolbar = document.querySelector("pdf-viewer")?.shadowRoot.querySelector("viewer-toolbar");
    const print = toolbar?.shadowRoot.querySelector("#print");
    if (print) print.style.display = "none";
  });
  shell.on("copy", () => postMessage({ type: "getSelectedText" }));
  window.addEventListener("message", ({ source, data }) => {
    if (source === window && data.type === "getSelectedTextReply") shell.send("copied", data.selectedText);
  });
};
