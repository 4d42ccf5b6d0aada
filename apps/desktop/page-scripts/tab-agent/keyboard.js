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
  /**
   * Remembers which element has the keyboard, and returns the name that a person would give it. Returns null if another
   * frame has the keyboard.
   */
  let keyboard;
  let calledThen;
  shell.on("keyboard", () => {
    keyboard = agent.focused();
    if (!document.hasFocus() || keyboard instanceof HTMLIFrameElement) return null;
    calledThen = keyboard ? nameOf(keyboard) : "";
    return { name: calledThen, isField: !keyboard?.matches(PRESSED) };
  });
  shell.on(
    "keyboard-unchanged",
    () =>
      document.hasFocus() &&
      keyboard?.isConnected &&
      keyboard === agent.focused() &&
      nameOf(keyboard) === calledThen,
  );
  /** Takes the keyboard out of the field that has it. Returns false if none has. */
  shell.on("leave", () => {
    const field = agent.focused();
    if (!field || field === document.body || field.matches(PRESSED)) return false;
    field.blur();
    return true;
  });
  shell.on("expect-keyboard", (text) => agent.expect(keyboard ?? document.documentElement, text));
};
