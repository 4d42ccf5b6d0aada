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
};
