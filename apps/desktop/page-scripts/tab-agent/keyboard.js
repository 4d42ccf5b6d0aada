// Tells what has the keyboard, for the keys of the agent.
() => {
  const { agent } = shell;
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
  /** The element that had the keyboard when the desktop process last asked, and the name that it had then. */
  let keyboard;
  let nameThen;
  /** The field that the agent has left last, while nothing else was pressed. */
  let left;
  shell.listen(
    "pointerdown",
    () => {
      left = undefined;
    },
    true,
  );
  /**
   * Remembers which element has the keyboard, and returns the name that a person would give it. Returns null if another
   * frame has the keyboard.
   */
  shell.on("keyboard", () => {
    // Give the keyboard back to the field that the agent has left: it may want to press Enter there.
    if (document.hasFocus() && (agent.focused() ?? document.body) === document.body)
      left?.focus({ preventScroll: true });
    keyboard = agent.focused();
    if (!document.hasFocus() || keyboard instanceof HTMLIFrameElement) return null;
    nameThen = keyboard ? nameOf(keyboard) : "";
    return { name: nameThen, isField: !keyboard?.matches(PRESSED) };
  });
  shell.on(
    "keyboard-unchanged",
    () =>
      document.hasFocus() &&
      keyboard?.isConnected &&
      keyboard === agent.focused() &&
      nameOf(keyboard) === nameThen,
  );
  /**
   * Takes the keyboard out of the field with the agent's last text. Returns false if it isn't there, or a choice is still
   * open: many a site would drop the text.
   */
  shell.on("leave", () => {
    const field = agent.written;
    if (!field || field !== agent.focused() || field.ariaExpanded === "true") return false;
    agent.written = undefined;
    left = field;
    field.blur();
    return true;
  });
  shell.on("expect-keyboard", (text) => agent.expect(keyboard ?? document.documentElement, text));
};
