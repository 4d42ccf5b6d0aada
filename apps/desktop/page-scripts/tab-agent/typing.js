// Readies fields and documents for a text of the agent, and tells whether it has arrived.
() => {
  const { agent } = shell;
  /** Returns the focused element, also inside components. In a closed tree, only the tree's own scripts can see it. */
  const focused = (root = document) => {
    let element = root.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  };
  const lettersOf = (text) => text.replace(/[\s\u200b]/g, "");
  const readingOf = (element) => {
    const editor = agent.editorOf(element);
    if (editor) return lettersOf(editor.around.textContent);
    return lettersOf(isTextField(element) ? element.value : element.textContent);
  };
  /** Counts how often the text's first line stands in the element's document. */
  const timesBeside = (element, text) => {
    const root = element.getRootNode();
    const [line] = text.trim().split("\n");
    return lettersOf((root.body ?? root).textContent).split(lettersOf(line)).length;
  };
  /** The text that an element is about to get, what it read before, and whether the site has heard of new text. */
  let writing;
  const noteWriting = (element, text) => {
    writing = {
      element,
      text,
      before: readingOf(element),
      times: timesBeside(element, text),
      isHeard: false,
    };
  };
  shell.listen("input", () => {
    if (writing) writing.isHeard = true;
  });
  const [ARRIVAL_MS, LOOK_MS] = [1_000, 50];
  /**
   * Tells whether the text has arrived: the browser has written it, or the site has, which may take a moment, and may
   * put it into new elements. A site may also refuse what is pasted, and say nothing.
   */
  shell.on("arrived", async () => {
    const { element, text, before, times } = writing;
    const hasArrived = () => {
      const now = readingOf(element);
      return (
        writing.isHeard ||
        !element.isConnected ||
        now !== before ||
        now.includes(lettersOf(text)) ||
        timesBeside(element, text) > times
      );
    };
    const end = performance.now() + ARRIVAL_MS;
    while (!hasArrived() && performance.now() < end)
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    return hasArrived();
  });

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
    agent.written = element;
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
    if (agent.editorOf(element) || !part.trim()) return undefined;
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
    const isEditor = agent.editorOf(element) !== undefined;
    const isField = !isEditor && isTextField(element);
    if (isField ? element.readOnly || element.disabled : !isEditor && !element.isContentEditable) return null;
    const isMarking = focused(element.getRootNode()) === element && getSelection().type === "Range";
    element.focus({ preventScroll: true });
    if (!agent.isWithin(focused(element.getRootNode()), element)) return null;
    if (part) return (await markPart(element, part)) ? (isField ? "field" : "over") : null;
    if (isEditor) return "editor";
    if (!isField) return isMarking ? "over" : "end";
    element.select();
    return "field";
  });

  Object.assign(agent, { focused, lettersOf, noteWriting });
};
