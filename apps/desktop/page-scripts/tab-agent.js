// Reads and uses the page for the agent, in every frame of a tab. The site's scripts can neither see nor change this
// one.
() => {
  /**
   * How long a page must be quiet. A young page needs longer, as pages that build themselves pause between their parts.
   */
  const [QUIET_MS, YOUNG_QUIET_MS, YOUNG_MS] = [300, 800, 10_000];
  const quietMs = () => (performance.now() < YOUNG_MS ? YOUNG_QUIET_MS : QUIET_MS);

  /** Measures how much there is to read, so that the desktop process asks for no more than it can take. */
  shell.on("size", () => {
    const scripts = [...document.querySelectorAll("script, style")];
    const unseen = scripts.reduce((sum, { textContent }) => sum + textContent.length, 0);
    const characters = (document.documentElement?.textContent.length ?? 0) - unseen;
    return { elements: document.getElementsByTagName("*").length, characters, unseen };
  });
  shell.on("plain-text", (length) => (document.body?.innerText ?? "").slice(0, length));

  /** Returns selectors for all that shows the hand only under the pointer. `around` is that of the rule around. */
  const handSelectors = (rules, around) =>
    [...rules].flatMap((rule) => {
      const own = around ? rule.selectorText?.replaceAll("&", `:is(${around})`) : rule.selectorText;
      const isHand = rule.style?.cursor === "pointer" && own?.includes(":hover");
      return [
        isHand ? own.replaceAll(":hover", ":is(*)") : [],
        handSelectors(rule.cssRules ?? [], own ?? around),
      ].flat();
    });
  const rulesOf = (sheet) => {
    try {
      return sheet.cssRules;
    } catch {
      // No script may read the style sheets of another site.
      return [];
    }
  };
  /**
   * Makes the browser lay out the parts that a site puts off until they are scrolled to, and show every hand. The
   * site's document doesn't change.
   */
  const drawn = [];
  shell.on("draw-all", (isWanted) => {
    for (const animation of drawn.splice(0)) animation.cancel();
    if (!isWanted) return;
    const give = (element, style) => drawn.push(element.animate(style, { fill: "forwards" }));
    const all = [...document.getElementsByTagName("*")];
    for (const part of all.filter((one) => getComputedStyle(one).contentVisibility === "auto"))
      give(part, { contentVisibility: ["visible", "visible"] });
    const sheets = [...document.styleSheets, ...document.adoptedStyleSheets];
    const selectors = new Set(sheets.flatMap((sheet) => handSelectors(rulesOf(sheet))));
    const withHand = [...selectors]
      .filter((selector) => CSS.supports(`selector(${selector})`))
      .flatMap((selector) => [...document.querySelectorAll(selector)]);
    // Look at all of them first: after each change, the browser would compute the next look anew.
    for (const part of withHand.filter((one) => getComputedStyle(one).cursor !== "pointer"))
      give(part, { cursor: ["pointer", "pointer"] });
  });

  /**
   * Parts that the site marks as unfinished, and since when. The mark counts only for a while, as some sites never
   * remove it.
   */
  const busy = new WeakMap();
  const BUSY_MS = 10_000;
  const isBusy = () =>
    [...document.querySelectorAll("[aria-busy=true]")].some((part) => {
      if (!busy.has(part)) busy.set(part, performance.now());
      return performance.now() - busy.get(part) < BUSY_MS && part.checkVisibility();
    });

  /** Settles once nothing has changed for a while. */
  shell.on(
    "quiet",
    () =>
      new Promise((resolve) => {
        const done = () => {
          if (isBusy()) {
            timer = setTimeout(done, quietMs());
            return;
          }
          watcher.disconnect();
          resolve(undefined);
        };
        let timer = setTimeout(done, quietMs());
        const watcher = new MutationObserver(() => {
          clearTimeout(timer);
          timer = setTimeout(done, quietMs());
        });
        watcher.observe(document, { subtree: true, childList: true, characterData: true, attributes: true });
      }),
  );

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
  const isHidden = (node, element) =>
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
  /** The row of the hour at which a calendar's day is to be pressed. It may lie over the day, or beside it. */
  let hour;
  /** Tells whether a press on `node` counts for the element, because it hits its label or something within it. */
  const isFor = (node, element) =>
    (hour && isWithin(node, hour)) ||
    isHidden(node, element) ||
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
    if (hour) {
      const [{ left, right }, { top, bottom }] = [element, hour].map((one) => one.getBoundingClientRect());
      return [{ x: (left + right) / 2, y: (top + bottom) / 2 }].find(isFree) ?? null;
    }
    // The label may be the only visible part, such as a box that a site draws in place of the real one.
    const places = (editor?.surfaces ?? [element, ...(element.labels ?? [])]).map(middle);
    const inner = [...element.children].slice(0, MAX_PARTS).map(middle);
    return places.find(isBeside) ?? inner.find(isBeside) ?? places.find(isFree) ?? null;
  };
  shell.on("in-hour", (_, element) => {
    hour = element;
  });
  shell.on("locate", ({ scroll, isEditor, isInHour }, element) => {
    if (!isInHour) hour = undefined;
    if (!element.isConnected) return null;
    editor = isEditor ? editorOf(element) : undefined;
    let place = placeOf(element);
    // Scroll only if there is no other way: an open list would move along, and be elsewhere a moment later.
    if (!place && scroll) {
      (hour ?? editor?.around ?? element).scrollIntoView({
        block: "center",
        inline: "nearest",
        behavior: "instant",
      });
      place = placeOf(element);
    }
    return place && { ...place, facts: facts(element) };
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

  /** The element that the coming press or key is meant for. Null if the input is meant for another frame. */
  let expected;
  /** "waiting" for the input, then "met" or "missed". */
  let outcome;
  /** The text that the element is about to get, what it read before, and whether the site has heard of new text. */
  let writing;
  const BEGINNINGS = ["pointerdown", "keydown", "keypress", "beforeinput"];
  const LATER = ["paste", "mousedown", "pointerup", "mouseup", "click", "auxclick", "keyup"];
  for (const type of [...BEGINNINGS, ...LATER]) {
    shell.listen(
      type,
      (event) => {
        if (expected === undefined || !event.isTrusted) return;
        // Once the input has met its element, the events that follow belong to it, wherever they move the keyboard.
        if (outcome === "waiting" && BEGINNINGS.includes(type)) {
          outcome = expected && isFor(event.composedPath()[0], expected) ? "met" : "missed";
        }
        // All tabs share one clipboard. Something else may have been copied at the last moment.
        const isOther = () =>
          lettersOf(event.clipboardData.getData("text/plain")) !== lettersOf(writing.text);
        if (type === "paste" && writing && isOther()) outcome = "missed";
        if (outcome !== "missed") return;
        event.preventDefault();
        event.stopImmediatePropagation();
      },
      { capture: true, passive: false },
    );
  }
  const expect = (element, text) => {
    expected = element ?? null;
    outcome = "waiting";
    writing = text === null ? undefined : { element, text, before: readingOf(element), isHeard: false };
  };
  shell.on("expect", (text, element) => expect(element, text));
  /**
   * Ends the wait and returns its outcome. After "missed", the site has received nothing. A document that has come
   * since knows no outcome.
   */
  shell.on("expected", () => {
    expected = undefined;
    return outcome;
  });

  const lettersOf = (text) => text.replace(/[\s\u200b]/g, "");
  const readingOf = (element) => {
    if (editor?.field === element) return lettersOf(editor.around.textContent);
    return lettersOf(isTextField(element) ? element.value : element.textContent);
  };
  shell.listen("input", () => {
    if (writing) writing.isHeard = true;
  });
  const [ARRIVAL_MS, LOOK_MS] = [1_000, 50];
  /**
   * Tells whether the text has arrived: the browser has written it, or the site has, which may take a moment. A site
   * may also refuse what is pasted, and say nothing.
   */
  shell.on("arrived", async () => {
    const { element, text, before } = writing;
    const hasArrived = () => {
      const now = readingOf(element);
      return writing.isHeard || !element.isConnected || now !== before || now.includes(lettersOf(text));
    };
    const end = performance.now() + ARRIVAL_MS;
    while (!hasArrived() && performance.now() < end)
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    return hasArrived();
  });

  /** Returns the focused element, also inside components. In a closed tree, only the tree's own scripts can see it. */
  const focused = (root = document) => {
    let element = root.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  };
  const WITHOUT_TEXT = /^(button|checkbox|color|file|hidden|image|radio|range|reset|submit)$/;
  const PICKED = /^(color|date|datetime-local|month|range|time|week)$/;

  /**
   * Fills a field that takes a value and no text. Returns whether the field took this value, or null for any other
   * element.
   */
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

  const isTextField = (element) => element.matches("textarea, input") && !WITHOUT_TEXT.test(element.type);
  /** Returns the element whose lines a text node shares. */
  const blockOf = (node) => {
    let block = node.parentElement;
    while (getComputedStyle(block).display.startsWith("inline") && block.parentElement)
      block = block.parentElement;
    return block;
  };
  /** Returns the text of a document line by line, with the place of each text node in it. */
  const textOf = (element) => {
    const pieces = [];
    let text = "";
    let block;
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      const isText = node instanceof Text;
      if (isText ? block && blockOf(node) !== block : /^br$/i.test(node.nodeName)) text += "\n";
      if (!isText) continue;
      block = blockOf(node);
      pieces.push({ node, start: text.length });
      text += node.nodeValue;
    }
    return { text, pieces };
  };
  /** Returns where a pattern begins and ends in a text, or undefined unless it is there exactly once. */
  const findOnce = (text, pattern) => {
    // Look ahead only, to find places that overlap, too.
    const [only, other] = text.matchAll(new RegExp(`(?=(${pattern}))`, "g"));
    return only && !other ? [only.index, only.index + only[1].length] : undefined;
  };
  /**
   * Finds a part of the element's text.
   * @returns {any} what to hand to the function that marks it
   */
  const findPart = (element, part) => {
    // The hidden field of an editor of code holds something else than the editor.
    if (editor?.field === element || !part.trim()) return undefined;
    if (isTextField(element))
      return element.selectionStart === null ? undefined : findOnce(element.value, RegExp.escape(part));
    const { text, pieces } = textOf(element);
    // The agent reads a document without its exact blanks.
    const [before, after] = [/^\s/, /\s$/].map((blank) => (blank.test(part) ? "\\s" : ""));
    const words = part.trim().split(/\s+/).map(RegExp.escape).join("\\s+");
    const found = findOnce(text, before + words + after);
    if (!found) return undefined;
    const placeOf = (index) => {
      const { node, start } = pieces.findLast((piece) => piece.start <= index) ?? pieces[0];
      return [node, Math.min(index - start, node.length)];
    };
    const [last, at] = placeOf(found[1] - 1);
    return [...placeOf(found[0]), last, Math.min(at + 1, last.length)];
  };
  shell.on("holds", (part, element) => findPart(element, part) !== undefined);
  /**
   * Editors put back their own selection when they get the keyboard, and learn of another one a moment later. Many a
   * plain field then selects all that it holds.
   */
  const SELECTION_MS = 150;
  /** Marks a part of the element's text. Returns whether it is marked. */
  const markPart = async (element, part) => {
    const pause = () => new Promise((resolve) => setTimeout(resolve, SELECTION_MS));
    await pause();
    const found = findPart(element, part);
    if (!found) return false;
    const [start, end, lastNode, lastEnd] = found;
    if (isTextField(element)) element.setSelectionRange(start, end);
    else getSelection().setBaseAndExtent(start, end, lastNode, lastEnd);
    await pause();
    return lettersOf(String(getSelection())) === lettersOf(part);
  };

  /**
   * Gives the element the keyboard and returns where text will go. "field": in place of the field's text, or of `part`
   * of it. "over": in place of the marked text. "end": to the end of a document, which a key has to find, as the page
   * may hold only a part of the document. "editor": wherever the editor has its cursor.
   */
  shell.on("begin-typing", async (part, element) => {
    const isEditor = editor?.field === element;
    const isField = !isEditor && isTextField(element);
    if (isField ? element.readOnly || element.disabled : !isEditor && !element.isContentEditable) return null;
    const isMarking = focused(element.getRootNode()) === element && getSelection().type === "Range";
    element.focus({ preventScroll: true });
    if (!isWithin(focused(element.getRootNode()), element)) return null;
    if (part) return (await markPart(element, part)) ? (isField ? "field" : "over") : null;
    if (isEditor) return "editor";
    if (!isField) return isMarking ? "over" : "end";
    element.select();
    return "field";
  });

  /** Elements for which a key such as Enter is a press. */
  const PRESSED =
    "a, button, summary, [type=button], [type=reset], [type=submit], [role=button], [role=link], [role=menuitem], [role=tab]";
  const nameOf = (element) => {
    if (element === document.body) return "";
    const text = element.matches(PRESSED) ? element.value || element.innerText : element.placeholder;
    const names = [element.getAttribute("aria-label"), element.labels?.[0]?.innerText, text, element.title];
    // The sign of an icon font is no name.
    return (names.find((name) => /[\p{L}\p{N}]/u.test(name ?? "")) ?? "").trim().slice(0, 200);
  };
  /**
   * Remembers which element has the keyboard, and returns the name that a person would give it. Returns null if another
   * frame has the keyboard.
   */
  let keyboard;
  let calledThen;
  shell.on("keyboard", () => {
    keyboard = focused();
    if (!document.hasFocus() || keyboard instanceof HTMLIFrameElement) return null;
    calledThen = keyboard ? nameOf(keyboard) : "";
    return { name: calledThen, isField: !keyboard?.matches(PRESSED) };
  });
  shell.on(
    "keyboard-unchanged",
    () =>
      document.hasFocus() &&
      keyboard?.isConnected &&
      keyboard === focused() &&
      nameOf(keyboard) === calledThen,
  );
  shell.on("expect-keyboard", (text) => expect(keyboard ?? document.documentElement, text));
};
