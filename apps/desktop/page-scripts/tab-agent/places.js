// Finds where the agent can press an element.
() => {
  /** Returns the parent as the page is drawn: a node in a component's slot belongs to that slot. */
  const parentOf = (node) =>
    node.assignedSlot ?? node.parentNode ?? (node instanceof ShadowRoot ? node.host : null);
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
  /**
   * Tells whether a press on `node` may be one on the element. A press inside a closed tree is reported for the element
   * that holds the tree.
   */
  const isInClosedTree = (node, element) =>
    element.getRootNode() !== node.getRootNode() && isWithin(element, node) && !node.shadowRoot;
  /**
   * Tells whether the element lies around text in a component's slot. A press on bare text there is reported for the
   * component.
   */
  const lendsText = (node, element) =>
    [...(node.shadowRoot ? node.childNodes : [])].some(
      (child) => child instanceof Text && isWithin(child, element),
    );
  /**
   * The present editor of code. Editors have the keyboard in a field out of sight, and draw its text elsewhere. People
   * press where the text is.
   */
  let editor;
  const EDITOR_LEVELS = 5;
  const editorOf = (field) => {
    const isDrawing = (one) =>
      getComputedStyle(one).cursor === "text" &&
      !one.matches("input, label, textarea") &&
      !one.contains(field);
    let around = field.isContentEditable ? null : field.parentElement;
    for (let level = 0; around && around !== document.body && level < EDITOR_LEVELS; level++) {
      const surfaces = [...around.querySelectorAll("*")].filter(isDrawing);
      if (surfaces.length > 0) return { field, around, surfaces };
      around = around.parentElement;
    }
    return undefined;
  };
  const isOfEditor = (node, element) =>
    editor?.field === element && editor.surfaces.some((surface) => isWithin(node, surface));
  /** Tells whether `node` is the knob that a site draws around the real slider, which is cut away. */
  const isKnob = (node, element) => element.type === "range" && node === element.parentElement;
  /** The row at which a column is to be pressed, such as an hour of a day. It may lie over the column, or beside it. */
  let row;
  /** Tells whether a press on `node` counts for the element, because it hits its label or something within it. */
  const isFor = (node, element) =>
    (row && isWithin(node, row)) ||
    isInClosedTree(node, element) ||
    isKnob(node, element) ||
    isOfEditor(node, element) ||
    [element, ...(element.labels ?? [])].some((one) => isWithin(node, one) || lendsText(node, one));

  /** Returns what a person would recognise the element by, and what it would do. */
  const facts = (element) =>
    [
      element.localName,
      element.getAttribute("aria-label") ?? "",
      (element.innerText ?? "").slice(0, 500),
      element.type === "submit" || element.type === "button" ? element.value : "",
      element.href ?? "",
      element.form?.action ?? "",
    ].join("\n");

  /** Returns the middle of the visible part, or undefined if nothing is visible. */
  const middle = (element) => {
    for (const { left, top, right, bottom } of element.getClientRects()) {
      const [x1, x2] = [Math.max(left, 0), Math.min(right, innerWidth)];
      const [y1, y2] = [Math.max(top, 0), Math.min(bottom, innerHeight)];
      if (x2 - x1 >= 1 && y2 - y1 >= 1) return { x: (x1 + x2) / 2, y: (y1 + y2) / 2 };
    }
    return undefined;
  };

  const boxesOf = (node) => {
    if (node instanceof Element) return node;
    const range = new Range();
    range.selectNode(node);
    return range;
  };

  /** Elements that do something of their own where they stand in a row or a card. */
  const OWN =
    "a[href], button, input, select, textarea, summary, [role=button], [role=checkbox], [role=link]";
  const MAX_PARTS = 50;
  /**
   * Returns a point at which the element can be pressed, or null. If there is a choice, the point lies beside the
   * elements within.
   */
  const placeOf = (element) => {
    if (!element.checkVisibility({ visibilityProperty: true })) return null;
    const hitAt = (place) => place && deepest(place.x, place.y);
    const isFree = (place) => {
      const hit = hitAt(place);
      return hit && isFor(hit, element);
    };
    const isBeside = (place) => {
      if (!isFree(place)) return false;
      const own = hitAt(place).closest(OWN);
      return own === null || own === element || !element.contains(own);
    };
    if (row) {
      const [{ left, right }, { top, bottom }] = [element, row].map((one) => one.getBoundingClientRect());
      return [{ x: (left + right) / 2, y: (top + bottom) / 2 }].find(isFree) ?? null;
    }
    // The label may be the only visible part, such as a box that a site draws in place of the real one.
    const places = (editor?.surfaces ?? [element, ...(element.labels ?? [])]).map(middle);
    const inner = [...element.childNodes].slice(0, MAX_PARTS).map((node) => middle(boxesOf(node)));
    return places.find(isBeside) ?? inner.find(isBeside) ?? places.find(isFree) ?? null;
  };
  shell.on("at-row", (_, element) => {
    row = element;
  });
  shell.on("locate", ({ scroll, isEditor, isAtRow }, element) => {
    if (!isAtRow) row = undefined;
    if (!element.isConnected) return null;
    editor = isEditor ? editorOf(element) : undefined;
    let place = placeOf(element);
    // Scroll only if there is no other way: an open list would move along, and be elsewhere a moment later.
    if (!place && scroll) {
      (row ?? editor?.around ?? element).scrollIntoView({
        block: "center",
        inline: "nearest",
        behavior: "instant",
      });
      place = placeOf(element);
    }
    const isOfSeveral = element.closest("select")?.multiple === true;
    return place && { ...place, facts: facts(element), isOfSeveral };
  });

  /** Converts a point inside a frame to the document around it. Returns nothing if something covers the frame. */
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

  shell.agent = {
    deepest,
    isFor,
    isWithin,
    parentOf,
    /** Returns the editor of code whose text the field takes, if it is one's. */
    editorOf: (field) => (editor?.field === field ? editor : undefined),
  };
};
