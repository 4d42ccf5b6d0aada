// Lets input of the agent reach only the element that it is meant for.
() => {
  const { agent } = shell;
  /** The element that the coming press or key is meant for. Null if the input is meant for another frame. */
  let expected;
  /** "waiting" for the input, then "met" or "missed". */
  let outcome;
  /** The text that a paste is meant to bring, or null. */
  let pasted;
  /** The element and the point of the last click, with all elements around it. */
  let pressed;
  const MENU = "[role=menu], [role=listbox], [role=tree], [role=grid], [role=dialog]";
  /** Returns the part of the page that is drawn over the rest of it and holds the element, or the document. */
  const layerOf = (element) => {
    let layer = element;
    while (layer instanceof Element && !/absolute|fixed/.test(getComputedStyle(layer).position))
      layer = agent.parentOf(layer);
    return layer ?? document;
  };
  /**
   * Returns the pointer's place, or null if something has come over the page there since the last click, such as a
   * notice. A menu doesn't count, as it would close without the pointer.
   */
  shell.on("resting-place", () => {
    if (!pressed) return null;
    const { element, around, x, y } = pressed;
    const hit = agent.deepest(x, y);
    if (!hit) return null;
    const isOther = (part) => part !== null && !around.includes(part);
    const mayStay = agent.isFor(hit, element) || !isOther(layerOf(hit)) || isOther(hit.closest(MENU));
    return mayStay ? { x, y } : null;
  });

  const BEGINNINGS = ["pointerdown", "keydown", "keypress", "beforeinput"];
  const LATER = ["paste", "mousedown", "pointerup", "mouseup", "click", "auxclick", "keyup"];
  for (const type of [...BEGINNINGS, ...LATER]) {
    shell.listen(
      type,
      (event) => {
        if (expected === undefined || !event.isTrusted) return;
        // Once the input has met its element, the events that follow belong to it, wherever they move the keyboard.
        if (outcome === "waiting" && BEGINNINGS.includes(type)) {
          outcome = expected && agent.isFor(event.composedPath()[0], expected) ? "met" : "missed";
          if (type === "pointerdown" && outcome === "met")
            pressed = {
              element: expected,
              around: event.composedPath(),
              x: event.clientX,
              y: event.clientY,
            };
        }
        // All tabs share one clipboard. Something else may have been copied at the last moment.
        const isOther = () =>
          agent.lettersOf(event.clipboardData.getData("text/plain")) !== agent.lettersOf(pasted);
        if (type === "paste" && pasted !== null && isOther()) outcome = "missed";
        if (outcome !== "missed") {
          if (/input|paste/.test(type)) agent.written = agent.focused();
          return;
        }
        event.preventDefault();
        event.stopImmediatePropagation();
      },
      { capture: true, passive: false },
    );
  }
  agent.isActing = () => expected !== undefined;
  agent.expect = (element, text) => {
    expected = element ?? null;
    outcome = "waiting";
    pasted = text;
  };
  shell.on("expect", (text, element) => {
    agent.expect(element, text);
    if (text !== null) agent.noteWriting(element, text);
  });
  /**
   * Ends the wait and returns its outcome. After "missed", the site has received nothing. A document that has come
   * since knows no outcome.
   */
  shell.on("expected", () => {
    expected = undefined;
    return outcome;
  });
};
