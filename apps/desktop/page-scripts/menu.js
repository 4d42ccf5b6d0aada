// Draws pop-up menus over the page, in a tree that the page's scripts cannot reach. Only real input can choose an item.
() => {
  const style = `
    :host { all: initial; outline: none; position: fixed; inset: 0; z-index: 2147483647; color-scheme: light dark; }
    menu { position: fixed; margin: 0; padding: 4px; list-style: none; min-width: 160px; max-width: 420px;
      max-height: calc(100vh - 8px); overflow: auto; box-sizing: border-box; border-radius: 8px; outline: none;
      font: 13px/1.4 system-ui, sans-serif; cursor: default; user-select: none;
      color: light-dark(#1f2328, #e6e6e6); background: light-dark(#fff, #2b2b2e);
      border: 1px solid light-dark(#0002, #fff3); box-shadow: 0 6px 24px #0004; }
    li { display: flex; gap: 24px; padding: 4px 10px; border-radius: 5px; white-space: nowrap; }
    li span { overflow: hidden; text-overflow: ellipsis; }
    li small { margin-left: auto; font-size: 12px; opacity: 0.6; }
    li[aria-disabled=true] { opacity: 0.45; }
    li[data-on] { color: #fff; background: #2f6fdb; }
    hr { margin: 4px 8px; border: 0; border-top: 1px solid light-dark(#0002, #fff2); }`;
  let close = () => {};

  /**
   * Opens a menu. `ended` is called with the chosen item, `aside` with -1 or 1 when the keyboard moves on to the menu
   * beside this one.
   */
  const open = ({ items, x, y, top = 0 }, ended, aside = (_step) => {}) => {
    close();
    const host = document.createElement("tidewell-menu");
    // Leave the menu bar above uncovered, so that it can still be used.
    host.style.top = `${top}px`;
    // The page's rules for focused elements would reach this element too.
    host.style.outline = "none";
    const root = host.attachShadow({ mode: "closed" });
    // The page's content policy would stop a `style` element.
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(style);
    root.adoptedStyleSheets = [sheet];
    const focused = document.activeElement;
    // If a frame has the focus, such as an App, leave it there: the menu acts on the frame's field, which wouldn't get
    // the focus back.
    const isInFrame = focused instanceof HTMLIFrameElement;
    /** The open menus, from the first to the innermost submenu. */
    const menus = [];

    const end = (id) => {
      if (!host.isConnected) return;
      host.remove();
      window.removeEventListener("keydown", onKey, true);
      window.removeEventListener("blur", onBlur);
      close = () => {};
      if (!isInFrame) focused?.focus?.({ preventScroll: true });
      ended(id);
    };
    const choose = (row) => {
      if (!row || row.item.enabled === false) return;
      if (row.item.submenu) openSubmenu(row);
      else end(row.item.id);
    };
    const light = (menu, row) => {
      for (const other of menu.rows) other.element.toggleAttribute("data-on", other === row);
      menu.current = row;
    };
    const openSubmenu = (row) => {
      const box = row.element.getBoundingClientRect();
      show(row.item.submenu, box.right - 2, box.top - 5, box.left + 2);
    };
    const closeAfter = (menu) => {
      for (const inner of menus.splice(menus.indexOf(menu) + 1)) inner.element.remove();
    };

    const show = (list, left, top, flipLeft = left) => {
      const menu = { element: document.createElement("menu"), rows: [], current: undefined };
      menu.element.setAttribute("role", "menu");
      for (const item of list) {
        if (item.type === "separator") {
          menu.element.append(document.createElement("hr"));
          continue;
        }
        const row = { item, element: document.createElement("li") };
        const label = document.createElement("span");
        label.textContent = item.label;
        const hint = document.createElement("small");
        hint.textContent = item.submenu ? "›" : (item.accelerator ?? "");
        row.element.append(label, hint);
        row.element.setAttribute("role", "menuitem");
        row.element.setAttribute("aria-disabled", String(item.enabled === false));
        // Wait for a move: a menu that opens under a resting pointer is not yet pointed at.
        row.element.addEventListener("pointermove", (event) => {
          if (!event.isTrusted || menu.current === row) return;
          closeAfter(menu);
          light(menu, row);
          if (item.submenu && item.enabled !== false) openSubmenu(row);
        });
        // Choose on release, so that press, drag and release works too.
        row.element.addEventListener("pointerup", (event) => event.isTrusted && choose(row));
        menu.rows.push(row);
        menu.element.append(row.element);
      }
      root.append(menu.element);
      menus.push(menu);
      const { width, height } = menu.element.getBoundingClientRect();
      const last = innerWidth - width - 4;
      menu.element.style.left = `${Math.max(4, left <= last ? left : Math.min(flipLeft - width, last))}px`;
      menu.element.style.top = `${Math.max(4, Math.min(top, innerHeight - height - 4))}px`;
    };

    const onKey = (event) => {
      if (!event.isTrusted) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const menu = menus.at(-1);
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      if (step) {
        const rows = menu.rows.filter(({ item }) => item.enabled !== false);
        const at = rows.indexOf(menu.current);
        light(menu, rows.at(at < 0 ? (step > 0 ? 0 : -1) : (at + step) % rows.length));
      } else if (event.key === "Enter" || event.key === " ") choose(menu.current);
      else if (event.key === "ArrowRight") menu.current?.item.submenu ? choose(menu.current) : aside(1);
      else if (event.key === "ArrowLeft") menus.length > 1 ? closeAfter(menus.at(-2)) : aside(-1);
      else if (event.key === "Escape") {
        if (menus.length > 1) closeAfter(menus.at(-2));
        else end(null);
      }
    };
    const onBlur = () => end(null);

    root.addEventListener("contextmenu", (event) => event.preventDefault());
    host.addEventListener("pointerdown", (event) => {
      // From outside the closed tree, every press seems to be on the host. Only a press on a menu has inner elements on
      // its path.
      if (event.isTrusted && !menus.some(({ element }) => isInside(element, event))) end(null);
    });
    window.addEventListener("keydown", onKey, true);
    window.addEventListener("blur", onBlur);
    document.documentElement.append(host);
    // Take the focus: otherwise a tab in the window would receive the keys.
    host.tabIndex = -1;
    if (isInFrame) host.addEventListener("mousedown", (event) => event.preventDefault());
    else host.focus({ preventScroll: true });
    close = () => end(null);
    show(items, x, y);
  };

  const isInside = (element, { clientX, clientY }) => {
    const { left, right, top, bottom } = element.getBoundingClientRect();
    return clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
  };

  shell.on("menu", ({ token, items, x, y }) => {
    // A right click in a frame of another site comes with the frame's own coordinates, so add the frame's place.
    const frame = document.activeElement;
    const isOtherSite = frame instanceof HTMLIFrameElement && !frame.contentDocument;
    const from = isOtherSite ? frame.getBoundingClientRect() : { x: 0, y: 0 };
    open({ items, x: from.x + x, y: from.y + y }, (id) => shell.send("menu-closed", { token, id }));
  });
  shell.on("menu-close", () => close());
  /** Opens a menu for the menu bar. Returns the function that closes it. */
  shell.openMenu = (...menu) => {
    open(...menu);
    return close;
  };
};
