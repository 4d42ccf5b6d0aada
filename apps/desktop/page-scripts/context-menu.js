// Reports right clicks that the page leaves alone to the desktop process, in place of the browser's own menu.
() => {
  const facts = (event) => {
    const path = event.composedPath().filter((node) => node instanceof Element);
    const link = path.find((node) => node instanceof HTMLAnchorElement && node.href);
    const image = path.find((node) => node instanceof HTMLImageElement);
    const field = path.find((node) => node.matches("input, textarea"));
    const isEditable = field
      ? !field.readOnly && !field.disabled
      : path.some((node) => node.isContentEditable);
    const selected = field?.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
    const can = (command) => document.queryCommandEnabled(command);
    const { x, y } = inTopWindow(event);
    return {
      x,
      y,
      isEditable,
      selectionText: selected ?? String(getSelection()),
      linkUrl: link?.href ?? "",
      mediaType: image ? "image" : "none",
      sourceUrl: image?.currentSrc ?? "",
      hasImageContents: Boolean(image?.complete && image.naturalWidth > 0),
      misspelledWord: "",
      dictionarySuggestions: [],
      editFlags: {
        canUndo: isEditable && can("undo"),
        canRedo: isEditable && can("redo"),
        canCut: isEditable && can("cut"),
        canCopy: can("copy"),
        canPaste: isEditable,
        canSelectAll: can("selectAll"),
      },
    };
  };
  // Converts the point of a click to the top window. Frames of other sites don't tell where they lie, so their clicks
  // keep the frame's own coordinates.
  const inTopWindow = ({ clientX: x, clientY: y }) => {
    for (let frame = window.frameElement; frame; frame = frame.ownerDocument.defaultView.frameElement) {
      const box = frame.getBoundingClientRect();
      x += box.x + frame.clientLeft;
      y += box.y + frame.clientTop;
    }
    return { x, y };
  };

  // Give the page a copy of the event, so that its answer is known before the browser acts on the real one.
  shell.listen(
    "contextmenu",
    (event) => {
      if (!event.isTrusted) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      shell.copy = new PointerEvent("contextmenu", event);
      const isLeftAlone = event.composedPath()[0].dispatchEvent(shell.copy);
      if (isLeftAlone) shell.send("context-menu", facts(event));
    },
    true,
  );
};
