// Runs in pages shown inside the app's window. Reports the shape of the pointer and each copy, and does what a browser's
// own window would.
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
  shell.listen(
    "mousemove",
    (event) => {
      const cursor = cursorAt(event);
      if (cursor !== told) shell.send("cursor", cursor);
      told = cursor;
    },
    { capture: true, passive: true },
  );
  shell.listen("mouseout", (event) => {
    if (!event.relatedTarget) told = "";
  });

  // Show the text cursor only while the user's keys come here. To itself, the page always has the focus, and its cursor
  // would ask for a password that goes elsewhere.
  let noCursor;
  shell.on("text-cursor", (isHere) => {
    // A site that has kept it among its own styles may put it back.
    noCursor?.replaceSync("");
    const others = document.adoptedStyleSheets.filter((one) => one !== noCursor);
    noCursor = new CSSStyleSheet();
    noCursor.replaceSync("* { caret-color: transparent !important; }");
    document.adoptedStyleSheets = isHere ? others : [...others, noCursor];
  });
  const askForCursor = () => shell.send("text-cursor");
  askForCursor();
  // A window that a site opens goes on with this script when its first, empty document is replaced.
  shell.listen("DOMContentLoaded", askForCursor);

  /** Tells of a copy. A script can't feign one: it needs the user's press. */
  const onCopy = (event) => {
    if (event.isTrusted || navigator.userActivation.isActive) shell.send("copied");
  };
  for (const type of ["copy", "cut", "tidewell:copied"]) shell.listen(type, onCopy, true);

  // Escape gives back the whole view or the pointer that a site has taken, as in every browser.
  shell.listen(
    "keydown",
    (event) => {
      const { fullscreenElement, pointerLockElement } = document;
      if (event.key !== "Escape" || !event.isTrusted || !(fullscreenElement ?? pointerLockElement)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      document.exitPointerLock();
      if (fullscreenElement) void document.exitFullscreen();
    },
    true,
  );

  // The browser would open the list of a field outside the page, and so outside the picture of it. This style opens the
  // list within the page. As it changes the look of the field, it holds only while the field is used, and keeps what it
  // can.
  const KEPT = ["width", "height", "padding", "border", "border-radius", "background"];
  // Leave out list boxes: one that is restyled under the pointer would not report a choice to its site.
  const USED = 'select:not([multiple], [size]:not([size="0"], [size="1"])):is(:active, :focus, :open)';
  let sheet;
  /**
   * The document that has the style sheet. A window that a site opens begins with an empty document, whose style sheets
   * the next one refuses.
   */
  let styled;
  let used;
  const openWithin = (event) => {
    const [field] = event.composedPath();
    if (!(field instanceof HTMLSelectElement) || field.multiple || field.size > 1 || field.matches(":open"))
      return;
    used = field;
    if (styled !== document) sheet = new CSSStyleSheet();
    styled = document;
    sheet.replaceSync("");
    const look = getComputedStyle(field);
    const kept = KEPT.map((name) => `${name}: ${look.getPropertyValue(name)} !important;`).join(" ");
    sheet.replaceSync(`
      ${USED}, ${USED}::picker(select) { appearance: base-select !important; }
      ${USED} { ${kept} min-height: 0 !important; white-space: nowrap !important; }
      ${USED} { overflow: clip !important; overflow-clip-margin: content-box !important; }
      ${USED}::picker(select) { max-width: 100vw !important; box-sizing: border-box !important; }
      ${USED} option { white-space: normal !important; }`);
    /** @type {any} */
    const root = field.getRootNode();
    if (!root.adoptedStyleSheets.includes(sheet)) root.adoptedStyleSheets.push(sheet);
    root.addEventListener("focusout", leave);
  };
  /** @param {FocusEvent & { target: any, relatedTarget: any }} event */
  const leave = ({ target, relatedTarget }) => {
    if (used.contains(target) && !used.contains(relatedTarget)) sheet.replaceSync("");
  };
  shell.listen("mousedown", openWithin, true);
  shell.listen("keydown", openWithin, true);

  // In such a list the space bar would choose an option, even in the middle of a name that is typed to find one. So
  // typing is handled here.
  const TYPING_MS = 1000;
  let typed = "";
  let typedAt = -Infinity;
  const findOption = (event) => {
    const { key, isTrusted, timeStamp, ctrlKey, altKey, metaKey } = event;
    const isLetter = key?.length === 1 && !ctrlKey && !altKey && !metaKey;
    if (!isTrusted || !isLetter || !used?.matches(":open")) return;
    if (timeStamp - typedAt > TYPING_MS) typed = "";
    if (key === " " && typed === "") return;
    typed += key.toLowerCase();
    typedAt = timeStamp;
    if (!typed.includes(" ")) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const options = [...used.options].filter((option) => !option.disabled && option.checkVisibility());
    options.find((option) => option.label.trim().toLowerCase().startsWith(typed))?.focus();
  };
  shell.listen("keydown", findOption, true);
};
