// In pages shown inside the app's window: tells the shape of the pointer and what was copied, takes what is pasted, and
// does what a browser's own window would.
() => {
  let told = "";
  const cursorAt = (event) => {
    const target = event.composedPath()[0];
    if (!(target instanceof Element)) return "default";
    const { cursor } = getComputedStyle(target);
    if (cursor !== "auto") return cursor;
    const text = document.caretPositionFromPoint(event.clientX, event.clientY)?.offsetNode;
    const isOverText = text?.nodeType === Node.TEXT_NODE && text.parentNode === target;
    return isOverText || target.matches("textarea, input:not([type=button], [type=checkbox], [type=radio])")
      ? "text"
      : "default";
  };
  window.addEventListener(
    "mousemove",
    (event) => {
      const cursor = cursorAt(event);
      if (cursor !== told) shell.send("cursor", cursor);
      told = cursor;
    },
    { capture: true, passive: true },
  );
  window.addEventListener("mouseout", (event) => {
    if (!event.relatedTarget) told = "";
  });

  /** What the next copy puts on this process's own clipboard, when it is ours and not the user's. */
  let given;
  const selectedText = () => {
    const field = document.activeElement;
    const isField = field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement;
    return isField ? field.value.slice(field.selectionStart, field.selectionEnd) : String(getSelection());
  };
  const onCopy = (event) => {
    if (given !== undefined) {
      event.stopImmediatePropagation();
      event.preventDefault();
      event.clipboardData.setData("text/plain", given);
      return;
    }
    if (!event.isTrusted) return;
    const selected = selectedText();
    // The site may put something else there; that is known once its own handlers have run.
    window.addEventListener(
      event.type,
      () => {
        const text = event.defaultPrevented ? event.clipboardData.getData("text/plain") : selected;
        if (text) shell.send("copied", text);
      },
      { once: true },
    );
  };
  window.addEventListener("copy", onCopy, true);
  window.addEventListener("cut", onCopy, true);
  shell.on("clipboard", (text) => {
    given = text;
    document.execCommand("copy");
    given = undefined;
  });

  window.addEventListener(
    "keydown",
    (event) => {
      if (event.key !== "Escape" || !event.isTrusted || !document.fullscreenElement) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      void document.exitFullscreen();
    },
    true,
  );

  // Lists that the browser opens outside the page are not part of its picture; these are.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync("select:not([multiple], [size]), ::picker(select) { appearance: base-select !important; }");
  document.adoptedStyleSheets.push(sheet);
};
