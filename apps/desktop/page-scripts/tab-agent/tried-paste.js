// Tells what a key would paste. The site hears nothing of it.
() => {
  let tried;
  for (const type of ["keydown", "keypress", "beforeinput", "paste", "keyup"]) {
    shell.listen(
      type,
      (event) => {
        if (!tried) return;
        if (type === "paste") tried.text = event.clipboardData.getData("text/plain");
        if (type === "paste") event.preventDefault();
        event.stopImmediatePropagation();
      },
      { capture: true, passive: false },
    );
  }
  shell.on("try-paste", (isTrying) => {
    const text = tried?.text;
    tried = isTrying ? {} : undefined;
    return text;
  });
};
