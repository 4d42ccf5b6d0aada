// A message with its buttons, as a window's whole content. Answers the index of the chosen one.
({ message, detail, buttons, defaultId, cancelId }) =>
  new Promise((answer) => {
    const make = (name, text = "") => Object.assign(document.createElement(name), { textContent: text });
    const style = `
      :root { color-scheme: light dark; font: 14px/1.45 system-ui, sans-serif; }
      body { margin: 0; padding: 20px; box-sizing: border-box; height: 100vh; display: flex; flex-direction: column; gap: 12px; }
      h1 { margin: 0; font-size: 15px; white-space: pre-wrap; overflow-wrap: anywhere; }
      p { margin: 0; flex: 1; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; }
      footer { display: flex; flex-wrap: wrap; justify-content: end; gap: 8px; }
      button { font: inherit; padding: 5px 14px; }`;
    const row = make("footer");
    row.append(
      ...buttons.map((label, index) =>
        Object.assign(make("button", label), { onclick: () => answer(index) }),
      ),
    );
    document.head.append(make("style", style));
    document.body.replaceChildren(make("h1", message), make("p", detail), row);
    document.body.setAttribute("role", "alertdialog");
    row.children[defaultId]?.focus();
    window.addEventListener("keydown", ({ key }) => key === "Escape" && answer(cancelId));
  });
