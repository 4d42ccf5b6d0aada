// Runs in every frame of a tab, for people who use the keyboard or a screen reader. Reports what the keyboard reaches,
// when Tab leads out of the page, and when there is something new to read.
() => {
  let lastKey;
  shell.listen("keydown", (event) => {
    lastKey = event.isTrusted && event.key === "Tab" && !event.defaultPrevented ? event : undefined;
  });
  shell.listen("keyup", () => {
    lastKey = undefined;
  });
  shell.listen("blur", (event) => {
    // Check the focus too, as the keyboard may have gone into a frame.
    const isOut =
      event.target === window && window === window.top && document.activeElement === document.body;
    if (lastKey && isOut) shell.send("left", lastKey.shiftKey ? "backwards" : "forwards");
  });

  let isTelling = false;
  const tellReached = () => {
    if (isTelling) return;
    isTelling = true;
    setTimeout(() => {
      isTelling = false;
      shell.send("reached", document.getElementsByTagName("*").length);
    });
  };
  shell.listen("focusin", tellReached, true);
  // A box that is ticked keeps the keyboard.
  shell.listen("change", tellReached, true);
  shell.on("reached", () => [shell.agent.focused()]);

  shell.on(
    "next-change",
    () =>
      new Promise((resolve) => {
        const watcher = new MutationObserver(() => {
          watcher.disconnect();
          resolve(undefined);
        });
        watcher.observe(document, { subtree: true, childList: true, characterData: true, attributes: true });
      }),
  );
};
