// In the browser's viewer of PDF documents: takes away its button to print, which would do nothing here.
() => {
  if (location.protocol !== "chrome-extension:") return;
  window.addEventListener("load", () => {
    const toolbar = document.querySelector("pdf-viewer")?.shadowRoot.querySelector("viewer-toolbar");
    const print = toolbar?.shadowRoot.querySelector("#print");
    if (print) print.style.display = "none";
  });
};
