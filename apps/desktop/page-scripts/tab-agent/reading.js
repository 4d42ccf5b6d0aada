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
  /** Returns what style sheets say of the pointer, with whole selectors. `around` is that of the rule around. */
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
  /** Returns the elements over which the pointer has to be for what the rule shows, and nothing else does. */
  const openersOf = (rule) => {
    // Without a blank after it, the rule is about the looks of the element under the pointer itself.
    const [, opener] = /((?:[^\s(),]|\([^()]*\))+):hover[^,]* /.exec(rule.selector) ?? [];
    if (!opener) return [];
    const isShown = (part) => (!isSeen(part) || part.matches(rule.selector)) && isOfUse(part);
    const openerOf = ({ parentElement: around }) => around?.closest(opener) ?? around?.querySelector(opener);
    return orNone(() => partsOf(rule).filter(isShown).map(openerOf)).filter((one) => one && isSeen(one));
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
    const rules = sheets.flatMap((sheet) => hoverRules(orNone(() => sheet.cssRules)));
    const withoutHand = (parts) => parts.filter((one) => getComputedStyle(one).cursor !== "pointer");
    const openers = withoutHand(rules.filter(isShowing).flatMap(openersOf));
    const hands = withoutHand(rules.filter(({ style }) => style.cursor === "pointer").flatMap(partsOf));
    // Look at all of them first: after each change, the browser would compute the next look anew. What an opener holds
    // keeps its own look.
    const held = openers.flatMap(({ children }) => [...children]);
    const cursors = new Map(held.map((one) => [one, getComputedStyle(one).cursor]));
    for (const one of [...openers, ...hands]) cursors.set(one, "pointer");
    for (const [part, cursor] of cursors) give(part, { cursor: [cursor, cursor] });
  });
};
