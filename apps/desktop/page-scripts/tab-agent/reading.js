// Tells how much there is to read in a frame, and has the browser draw all of it.
() => {
  /** Measures how much there is to read, so that the desktop process asks for no more than it can take. */
  shell.on("size", () => {
    const scripts = [...document.querySelectorAll("script, style")];
    const unseen = scripts.reduce((sum, { textContent }) => sum + textContent.length, 0);
    const characters = (document.documentElement?.textContent.length ?? 0) - unseen;
    return { elements: document.getElementsByTagName("*").length, characters, unseen };
  });
  shell.on("plain-text", (length) => (document.body?.innerText ?? "").slice(0, length));

  const HOVER = /(?<!\\):hover/g;
  /** Returns the rules for what the pointer is over, with whole selectors. `around` is the selector around `rules`. */
  const hoverRules = (rules, around) =>
    [...rules].flatMap(({ selectorText, style, cssRules = [] }) => {
      const own = (around ? selectorText?.replaceAll("&", `:is(${around})`) : selectorText) ?? around;
      const isOne = style && own?.search(HOVER) >= 0;
      return [isOne ? { selector: own, style } : [], hoverRules(cssRules, own)].flat();
    });
  /** Some style sheets are closed to scripts, and some of their selectors mean nothing outside of them. */
  const orNone = (look) => {
    try {
      return look();
    } catch {
      return [];
    }
  };
  const partsOf = ({ selector }) =>
    orNone(() => [...document.querySelectorAll(selector.replace(HOVER, ":is(*)"))]);
  const HIDING = { display: "none", visibility: "hidden", opacity: "0" };
  const isShowing = ({ style }) =>
    Object.entries(HIDING).some(([name, hidden]) => style[name] && style[name] !== hidden);
  const isSeen = (part) => part.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  /** Tells whether there is something to read or to press, and no mere ornament. */
  const isOfUse = (part) =>
    part.textContent.trim() !== "" ||
    [part, ...part.querySelectorAll("*")].some(
      (one) => one.matches("button, input") || getComputedStyle(one).cursor === "pointer",
    );
  /** Returns the elements to which the pointer has to go before the rule shows something that is hidden otherwise. */
  const openersOf = (rule) => {
    // Without a blank after it, the rule is about the looks of the element under the pointer itself.
    const [, opener] = /((?:[^\s(),]|\([^()]*\))+):hover[^,]* /.exec(rule.selector) ?? [];
    if (!opener) return [];
    const isShown = (part) => (!isSeen(part) || part.matches(rule.selector)) && isOfUse(part);
    const openerOf = ({ parentElement: around }) => around?.closest(opener) ?? around?.querySelector(opener);
    return orNone(() => partsOf(rule).filter(isShown).map(openerOf)).filter((one) => one && isSeen(one));
  };
  /** Over what can be pressed, the pointer is a hand. The agent is told of such elements as buttons. */
  const hasHand = (part) => getComputedStyle(part).cursor === "pointer";
  const isRead = (part) =>
    isSeen(part) && [...part.childNodes].some((node) => node instanceof Text && node.data.trim() !== "");
  const blockOf = (part) =>
    getComputedStyle(part).display === "inline" ? blockOf(part.parentElement) : part;
  const handsIn = (part) =>
    [part, ...part.querySelectorAll("*")].filter((one) => hasHand(one) && isSeen(one));
  /**
   * Returns the element to press for what an opener shows. An opener with several texts would be read as a single
   * button, without its lines, cells and buttons. So the first of these texts that does nothing else is taken in its
   * place.
   */
  const handleOf = (opener) => {
    const texts = new Set([opener, ...opener.querySelectorAll("*")].filter(isRead).map(blockOf));
    if (texts.size > 1)
      return [...texts].find((text) => !text.closest("button") && handsIn(text).length === 0);
    return handsIn(opener).every((one) => one.closest("a, button")) ? opener : undefined;
  };
  /**
   * Makes the browser lay out the parts that a site puts off until they are scrolled to, and show a hand over all that
   * gets one only when the pointer comes. The site's document doesn't change.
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
    const rules = sheets.flatMap((sheet) => hoverRules(orNone(() => sheet.cssRules)));
    const withoutHand = (parts) => parts.filter((one) => !hasHand(one));
    const shown = new Set(rules.filter(isShowing).flatMap(openersOf));
    const openers = withoutHand([...shown].flatMap((one) => handleOf(one) ?? []));
    const hands = withoutHand(rules.filter(({ style }) => style.cursor === "pointer").flatMap(partsOf));
    // Read the shape of the pointer over all of them before changing any: after each change, the browser would compute
    // all styles anew. The elements within an opener keep their own shape.
    const held = openers.flatMap(({ children }) => [...children]);
    const cursors = new Map(held.map((one) => [one, getComputedStyle(one).cursor]));
    for (const one of [...openers, ...hands]) cursors.set(one, "pointer");
    for (const [part, cursor] of cursors) give(part, { cursor: [cursor, cursor] });
  });
};
