// Draws the app's menus as a bar above the page. Like the pop-up menus, the bar is out of reach for the page's scripts.
(bar) => {
  if (window !== window.top) return;
  const HEIGHT = 30;
  const style = `
    :host { all: initial; position: fixed; inset: 0 0 auto; height: ${HEIGHT}px; z-index: 2147483647;
      display: flex; align-items: center; gap: 2px; padding: 0 6px; box-sizing: border-box; cursor: default;
      user-select: none; color-scheme: light dark; font: 13px system-ui, sans-serif;
      color: light-dark(#1f2328, #e6e6e6); background: light-dark(#f1f1ee, #242528);
      border-bottom: 1px solid light-dark(#0002, #fff2); }
    span { padding: 4px 10px; border-radius: 5px; }
    span:hover, span[aria-expanded=true] { background: light-dark(#0001, #fff2); }`;
  // Gives the page the room below the bar. Popovers are still measured from the window's edge, so they are moved.
  const room = new CSSStyleSheet();
  room.replaceSync(`
    html { padding-top: ${HEIGHT}px !important; box-sizing: border-box !important; }
    body { transform: translate(0); }
    [popover]:popover-open { translate: 0 ${HEIGHT}px; }`);

  let host;
  let buttons = [];
  let openAt = -1;
  let close = () => {};

  const open = (index) => {
    const at = (index + buttons.length) % buttons.length;
    const { left } = buttons[at].getBoundingClientRect();
    close();
    close = shell.openMenu(
      { items: bar.menus[at].submenu, x: left, y: HEIGHT, top: HEIGHT },
      (id) => {
        light(-1);
        if (id !== null) shell.send("menu-chosen", id);
      },
      (step) => open(at + step),
    );
    light(at);
  };
  const light = (index) => {
    openAt = index;
    buttons.forEach((button, at) => {
      button.setAttribute("aria-expanded", String(at === index));
    });
  };
  const createButton = ({ label }, index) => {
    const button = document.createElement("span");
    button.textContent = label;
    button.setAttribute("role", "menuitem");
    button.setAttribute("aria-haspopup", "menu");
    button.addEventListener("pointerdown", (event) => {
      if (!event.isTrusted || event.button !== 0) return;
      // Keep the focus in the page, as the menus act on it.
      event.preventDefault();
      if (openAt === index) close();
      else open(index);
    });
    button.addEventListener("mousedown", (event) => event.preventDefault());
    button.addEventListener("pointerenter", (event) => {
      if (event.isTrusted && openAt >= 0 && openAt !== index) open(index);
    });
    return button;
  };

  const draw = () => {
    close();
    host?.remove();
    host = undefined;
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== room);
    if (!bar.isVisible) return;
    host = document.createElement("tidewell-menu-bar");
    host.setAttribute("role", "menubar");
    const root = host.attachShadow({ mode: "closed" });
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(style);
    root.adoptedStyleSheets = [sheet];
    buttons = bar.menus.map(createButton);
    root.append(...buttons);
    root.addEventListener("contextmenu", (event) => event.preventDefault());
    document.adoptedStyleSheets.push(room);
    document.documentElement.append(host);
    light(-1);
  };

  window.addEventListener(
    "keydown",
    (event) => {
      // The window's own script takes the key from the browser and hands on a copy, which counts like the real one.
      const isReal = event.isTrusted || event === shell.copy;
      if (!host || !isReal || event.key !== "F10" || event.shiftKey) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (openAt < 0) open(0);
      else close();
    },
    true,
  );
  shell.on("menu-bar", (next) => {
    bar = next;
    draw();
  });
  if (document.readyState === "loading") window.addEventListener("DOMContentLoaded", draw);
  else draw();
};
