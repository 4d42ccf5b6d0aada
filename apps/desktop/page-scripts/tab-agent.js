// In every frame of a tab: the agent's eyes and hands, where the site's scripts can neither see nor change them.
() => {
  const QUIET_MS = 300;

  /** How much there is to read; the desktop process does not ask for more than it can take. */
  shell.on("size", () => ({
    elements: document.getElementsByTagName("*").length,
    characters: document.documentElement?.textContent.length ?? 0,
  }));
  shell.on("plain-text", (length) => (document.body?.innerText ?? "").slice(0, length));

  /** Settles once nothing has changed for a while. */
  shell.on(
    "quiet",
    () =>
      new Promise((resolve) => {
        const done = () => {
          watcher.disconnect();
          resolve();
        };
        let timer = setTimeout(done, QUIET_MS);
        const watcher = new MutationObserver(() => {
          clearTimeout(timer);
          timer = setTimeout(done, QUIET_MS);
        });
        watcher.observe(document, { subtree: true, childList: true, characterData: true, attributes: true });
      }),
  );

  const parentOf = (node) => node.parentNode ?? (node instanceof ShadowRoot ? node.host : null);
  const isWithin = (node, element) => {
    for (let one = node; one; one = parentOf(one)) if (one === element) return true;
    return false;
  };
  const deepest = (x, y) => {
    let hit = document.elementFromPoint(x, y);
    for (;;) {
      const inner = hit?.shadowRoot?.elementFromPoint(x, y);
      if (!inner || inner === hit) return hit;
      hit = inner;
    }
  };
  /** What lies in a closed tree is hit as the element that holds the tree. */
  const isHidden = (node, element) =>
    element.getRootNode() !== node.getRootNode() && isWithin(element, node) && !node.shadowRoot;
  /** Whether a press on `node` is one on the element, as its label or what it holds. */
  const isFor = (node, element) =>
    isWithin(node, element) ||
    isHidden(node, element) ||
    [...(element.labels ?? [])].some((label) => isWithin(node, label));

  /** What a person would know the element by, and what it would do. */
  const facts = (element) =>
    [
      element.localName,
      element.getAttribute("aria-label") ?? "",
      (element.innerText ?? "").slice(0, 500),
      element.type === "submit" || element.type === "button" ? element.value : "",
      element.href ?? "",
      element.form?.action ?? "",
    ].join("\n");

  /** The middle of the part that can be seen, or nothing where there is none. */
  const middle = (element) => {
    for (const { left, top, right, bottom } of element.getClientRects()) {
      const [x1, x2] = [Math.max(left, 0), Math.min(right, innerWidth)];
      const [y1, y2] = [Math.max(top, 0), Math.min(bottom, innerHeight)];
      if (x2 - x1 >= 1 && y2 - y1 >= 1) return { x: (x1 + x2) / 2, y: (y1 + y2) / 2 };
    }
    return undefined;
  };

  /** Where the element can be pressed, or nothing. */
  const placeOf = (element) => {
    // Such as a box that a site draws itself, over its own unseen one.
    const place = [element, ...(element.labels ?? [])].map(middle).find(Boolean);
    if (!place || !element.checkVisibility({ visibilityProperty: true })) return null;
    const hit = deepest(place.x, place.y);
    return hit && isFor(hit, element) ? place : null;
  };
  shell.on("locate", ({ scroll }, element) => {
    if (!element.isConnected) return null;
    let place = placeOf(element);
    // Only then: an open list would move along, and be elsewhere a moment later.
    if (!place && scroll) {
      element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
      place = placeOf(element);
    }
    return place && { ...place, facts: facts(element) };
  });

  /** A point inside a frame, in the pixels of the document around it; nothing where something covers the frame. */
  shell.on("locate-in-frame", ({ x, y, scroll }, element) => {
    if (scroll) element.scrollIntoView({ block: "nearest", inline: "nearest", behavior: "instant" });
    const box = element.getBoundingClientRect();
    const scale = box.width / element.offsetWidth || 1;
    const style = getComputedStyle(element);
    const left = element.clientLeft + Number.parseFloat(style.paddingLeft);
    const top = element.clientTop + Number.parseFloat(style.paddingTop);
    const point = { x: box.left + (left + x) * scale, y: box.top + (top + y) * scale };
    return deepest(point.x, point.y) === element ? point : null;
  });

  /** The element that a coming press or key is meant for; null for one that is meant for another frame. */
  let expected;
  let isMissed = false;
  const POINTER = ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "auxclick"];
  const KEYS = ["keydown", "keypress", "keyup", "beforeinput"];
  for (const type of [...POINTER, ...KEYS]) {
    window.addEventListener(
      type,
      (event) => {
        if (expected === undefined || !event.isTrusted) return;
        // Once the press has met its element, what follows belongs to it.
        if (type === "pointerdown" || KEYS.includes(type)) {
          isMissed ||= expected === null || !isFor(event.composedPath()[0], expected);
        }
        if (!isMissed) return;
        event.preventDefault();
        event.stopImmediatePropagation();
      },
      { capture: true, passive: false },
    );
  }
  shell.on("expect", (_, element) => {
    expected = element ?? null;
    isMissed = false;
  });
  /** Answers whether something else was there, which then got nothing. */
  shell.on("expected", () => {
    expected = undefined;
    return isMissed;
  });

  const focused = () => {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  };
  const WITHOUT_TEXT = /^(button|checkbox|color|file|hidden|image|radio|range|reset|submit)$/;
  const PICKED = /^(color|date|datetime-local|month|range|time|week)$/;

  /** Fills a field that takes a value and no text. Answers whether it took this one; null for all other elements. */
  shell.on("pick", (value, element) => {
    if (!element.matches("input:enabled:not([readonly])") || !PICKED.test(element.type)) return null;
    const before = element.value;
    element.focus({ preventScroll: true });
    element.value = value;
    const isTaken = element.value.toLowerCase() === value.toLowerCase();
    if (!isTaken) element.value = before;
    else for (const type of ["input", "change"]) element.dispatchEvent(new Event(type, { bubbles: true }));
    return isTaken;
  });

  /** Puts the cursor where text is to come: over what stands in a field, after what stands in a document. */
  shell.on("begin-typing", (_, element) => {
    const isField = element.matches("textarea, input") && !WITHOUT_TEXT.test(element.type);
    if (isField ? element.readOnly || element.disabled : !element.isContentEditable) return false;
    element.focus({ preventScroll: true });
    if (!isWithin(focused(), element)) return false;
    if (isField) element.select();
    else getSelection().selectAllChildren(element), getSelection().collapseToEnd();
    return true;
  });

  /** Remembers who has the keyboard, and says how a person would call it. Nothing where another frame has it. */
  let keyboard;
  const nameOf = (element) =>
    (element.getAttribute("aria-label") || element.labels?.[0]?.innerText || element.placeholder || "").trim();
  shell.on("keyboard", () => {
    keyboard = focused();
    if (!document.hasFocus() || keyboard instanceof HTMLIFrameElement) return null;
    return { name: keyboard && keyboard !== document.body ? nameOf(keyboard).slice(0, 200) : "" };
  });
  shell.on("keyboard-unchanged", () => document.hasFocus() && keyboard?.isConnected && keyboard === focused());
  shell.on("expect-keyboard", () => {
    expected = keyboard ?? document.documentElement;
    isMissed = false;
  });
};
