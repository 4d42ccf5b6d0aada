// Shows the app's questions over the page, in a tree that the page's scripts cannot reach. Only real input can answer.
() => {
  /** Time to read the question. A click or an Enter that comes sooner was meant for the page below it. */
  const READ_MS = 600;
  const style = `
    dialog { width: min(480px, calc(100vw - 32px)); max-height: calc(100vh - 32px); box-sizing: border-box; padding: 20px;
      overflow: auto; border-radius: 12px; outline: none; font: 14px/1.45 system-ui, sans-serif;
      color: light-dark(#1f2328, #e6e6e6); background: light-dark(#fff, #2b2b2e);
      border: 1px solid light-dark(#0002, #fff3); box-shadow: 0 6px 24px #0004; }
    dialog::backdrop { background: #0005; }
    h1 { margin: 0 0 12px; font-size: 15px; }
    h1, p { white-space: pre-wrap; overflow-wrap: anywhere; }
    p { margin: 0 0 16px; }
    footer { display: flex; flex-wrap: wrap; justify-content: end; gap: 8px; }
    button { font: inherit; padding: 5px 14px; }`;
  const make = (name, text = "") => Object.assign(document.createElement(name), { textContent: text });

  const ask = ({ title, message, detail, buttons, defaultId, cancelId }) =>
    new Promise((resolve) => {
      const host = make("tidewell-question");
      host.style.cssText = "all: initial; color-scheme: light dark;";
      const root = host.attachShadow({ mode: "closed" });
      // The page's content policy would stop a `style` element.
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(style);
      root.adoptedStyleSheets = [sheet];
      const answer = (event, id) => {
        event.preventDefault();
        if (!event.isTrusted) return;
        // Close the dialog before it is removed: only then does the browser put the focus back where it was.
        dialog.close();
        host.remove();
        resolve(id);
      };
      const shownAt = performance.now();
      const row = make("footer");
      for (const [index, label] of buttons.entries()) {
        const button = make("button", label);
        button.addEventListener("click", (event) => {
          if (performance.now() - shownAt > READ_MS) answer(event, index);
        });
        row.append(button);
      }
      const dialog = make("dialog");
      dialog.setAttribute("role", "alertdialog");
      dialog.setAttribute("aria-label", title);
      dialog.append(
        make("h1", title),
        ...[message, detail].filter(Boolean).map((text) => make("p", text)),
        row,
      );
      dialog.addEventListener("cancel", (event) => answer(event, cancelId));
      // Keep the keys from the page, which would take them for its own.
      for (const name of ["keydown", "keyup"])
        host.addEventListener(name, (event) => event.stopPropagation());
      root.append(dialog);
      document.documentElement.append(host);
      dialog.showModal();
      row.children[defaultId]?.focus();
    });
  shell.on("question", ask);
};
