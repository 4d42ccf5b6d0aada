// Shows pages of another process inside the app's page, which can neither look into these pages nor send them input.
() => {
  const views = new Map();
  const swallowed = [
    "pointerdown pointerup pointermove mousedown mouseup mousemove click dblclick auxclick contextmenu wheel",
    "keydown keypress keyup beforeinput input copy cut paste compositionstart compositionupdate compositionend",
    "dragstart selectstart",
  ].flatMap((line) => line.split(" "));
  const RETRY_MS = 200;
  const BUTTONS = ["left", "middle", "right", "back", "forward"];
  const modifiersOf = (event) =>
    (event.altKey ? 1 : 0) + (event.ctrlKey ? 2 : 0) + (event.metaKey ? 4 : 0) + (event.shiftKey ? 8 : 0);
  let sending = Promise.resolve();
  /** Sends input in its order. What follows a pasted picture waits until that has been read. */
  const send = ({ id }, kind, input) => {
    sending = sending
      .then(async () => shell.send("tab-input", { id, kind, input: await input }))
      .catch((error) => console.warn(error));
  };

  const mouse = (view, event, type, more) => {
    const box = view.canvas.getBoundingClientRect();
    send(view, "mouse", {
      type,
      x: ((event.clientX - box.left) / box.width) * view.width,
      y: ((event.clientY - box.top) / box.height) * view.height,
      modifiers: modifiersOf(event),
      buttons: event.buttons,
      ...more,
    });
  };
  /** Returns the held button. Without one, a move would not count as a drag. */
  const heldButton = ({ buttons }) =>
    buttons & 1 ? "left" : buttons & 2 ? "right" : buttons & 4 ? "middle" : "none";
  const key = (view, event, type) => {
    const isText =
      event.key.length === 1 && (!(event.ctrlKey || event.metaKey) || event.getModifierState("AltGraph"));
    const text = isText ? event.key : event.key === "Enter" ? "\r" : undefined;
    send(view, "key", {
      type: type === "keyUp" ? type : text ? "keyDown" : "rawKeyDown",
      key: event.key,
      code: event.code,
      modifiers: modifiersOf(event),
      windowsVirtualKeyCode: event.keyCode,
      autoRepeat: event.repeat,
      location: event.location,
      ...(text && type !== "keyUp" && { text }),
    });
  };
  /**
   * Tells whether the letter of a key is still unknown, as with an input method, or with a layout that the browser
   * cannot name.
   */
  const isUnnamed = (event) =>
    event.isComposing || event.keyCode === 229 || event.key < " " || event.key === "Unidentified";
  const isClipboardKey = (event) =>
    /^((ctrl|meta)\+(shift\+)?[cxv]|(ctrl|shift)\+insert|shift\+delete)$/.test(shell.pressedKeys(event));

  const actions = {
    pointerdown: (view, event) => view.host.setPointerCapture(event.pointerId),
    mousedown: (view, event) => {
      event.preventDefault();
      view.field.focus({ preventScroll: true });
      // An input method opens its window at the field, so move the field there.
      Object.assign(view.field.style, { left: `${event.offsetX}px`, top: `${event.offsetY}px` });
      mouse(view, event, "mousePressed", { button: BUTTONS[event.button], clickCount: event.detail });
    },
    mouseup: (view, event) => {
      event.preventDefault();
      mouse(view, event, "mouseReleased", { button: BUTTONS[event.button], clickCount: event.detail });
    },
    mousemove: (view, event) => mouse(view, event, "mouseMoved", { button: heldButton(event) }),
    wheel: (view, event) => {
      event.preventDefault();
      if (!event.ctrlKey) mouse(view, event, "mouseWheel", { deltaX: event.deltaX, deltaY: event.deltaY });
    },
    contextmenu: (_view, event) => event.preventDefault(),
    keydown: (view, event) => {
      const isAfterAccent = view.hasAccent && event.key.length === 1;
      if (!/^(Shift|AltGraph)$/.test(event.key)) view.hasAccent = event.key === "Dead";
      // Keys without a letter come as text afterwards, as does an accent with its letter: the letter's own key tells
      // only the bare one. The clipboard's keys come as events of their own.
      if (isAfterAccent || view.hasAccent || isUnnamed(event) || isClipboardKey(event)) return;
      event.preventDefault();
      key(view, event, "keyDown");
    },
    keyup: (view, event) => {
      if (!isUnnamed(event) && !isClipboardKey(event)) key(view, event, "keyUp");
    },
    input: (view, event) => {
      if (event.isComposing) {
        view.composed = event.data ?? "";
        send(view, "compose", view.composed);
        return;
      }
      if (event.data) send(view, "text", event.data);
      refill(view);
    },
    copy: (view, event) => {
      event.preventDefault();
      send(view, "edit", "copy");
    },
    cut: (view, event) => {
      event.preventDefault();
      send(view, "edit", "cut");
    },
    paste: (view, event) => {
      event.preventDefault();
      send(view, "paste", shell.clipboard.read(event));
    },
  };
  // Keep something selected, or the browser would not offer to copy.
  const refill = (view) => {
    view.composed = undefined;
    view.field.value = " ";
    view.field.select();
  };

  for (const type of swallowed) {
    window.addEventListener(
      type,
      (event) => {
        const view = views.get(event.composedPath()[0]);
        if (!view) return;
        event.stopImmediatePropagation();
        // Copies that our own window script makes of an event count like the event.
        if (event.isTrusted || event === shell.copy) actions[type]?.(view, event);
        // Even the browser's own "compositionend" isn't marked as trusted here, so take only text that real input has
        // composed.
        if (type === "compositionend" && view.composed !== undefined) {
          send(view, "text", view.composed);
          refill(view);
        }
      },
      { capture: true, passive: false },
    );
  }

  /** What has the keys in the app's page while the person writes for a tab that isn't on screen. */
  const absentSite = () => document.querySelector("tidewell-absent-site");
  const create = ({ id, tabId, takesKeyboard, pictures }) => {
    const host = document.createElement("tidewell-tab");
    if (tabId) host.dataset.browserTabId = tabId;
    const root = host.attachShadow({ mode: "closed", delegatesFocus: true });
    // The page's content policy would stop a `style` element.
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(`
      :host { all: initial; position: fixed; z-index: 2147483000; overflow: hidden; touch-action: none; }
      canvas { position: absolute; inset: 0; width: 100%; height: 100%; background: #fff; }
      :host > div { position: absolute; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%); }
      textarea { position: absolute; width: 1px; height: 1px; padding: 0; border: 0; opacity: 0; resize: none; }`);
    root.adoptedStyleSheets = [sheet];
    const canvas = document.createElement("canvas");
    const field = document.createElement("textarea");
    field.spellcheck = false;
    field.ariaLabel = "Website";
    canvas.ariaHidden = "true";
    const spoken = document.createElement("div");
    spoken.role = "document";
    const reached = document.createElement("div");
    reached.role = "status";
    reached.ariaLive = "assertive";
    root.append(field, spoken, reached, canvas);
    const view = { id, host, canvas, field, spoken, reached, width: 0, height: 0 };
    field.addEventListener("focus", () => {
      refill(view);
      send(view, "focus", true);
    });
    field.addEventListener("blur", () => send(view, "focus", false));
    views.set(host, view);
    document.documentElement.append(host);
    const { activeElement, body } = document;
    // "none" waits for no tab at all.
    const isAwaited = activeElement?.matches('tidewell-absent-site:not([data-browser-tab-id="none"])');
    const isFree = isAwaited || (activeElement === body && navigator.userActivation.isActive);
    const isBack = isAwaited && activeElement?.getAttribute("data-browser-tab-id") === tabId;
    if (isBack || (isFree && takesKeyboard)) field.focus();
    tellScheme(view);
    void follow(view, pictures);
    return view;
  };
  /** Draws the pictures of a tab. While one is decoded, the next is already on its way. */
  const follow = async (view, { address, key }) => {
    let drawn;
    // Ask for the last picture again: a new view has none yet, and one may be lost when the computer sleeps or changes
    // its network.
    let isBehind = true;
    while (views.get(view.host) === view) {
      try {
        const response = await fetch(address, { method: "POST", body: isBehind ? `${key} again` : key });
        if (!response.ok) throw new Error("No picture");
        const image = createImageBitmap(await response.blob());
        isBehind = false;
        await drawn;
        drawn = image.then((picture) => draw(view, picture));
      } catch {
        isBehind = true;
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
      }
    }
  };
  const draw = ({ canvas }, picture) => {
    if (canvas.width !== picture.width) canvas.width = picture.width;
    if (canvas.height !== picture.height) canvas.height = picture.height;
    canvas.getContext("2d").drawImage(picture, 0, 0);
    picture.close();
  };
  /** Sites follow the window's light or dark colours. */
  const darkness = matchMedia("(prefers-color-scheme: dark)");
  const tellScheme = (view) => send(view, "scheme", darkness.matches ? "dark" : "light");
  darkness.addEventListener("change", () => views.forEach(tellScheme));
  const find = (id) => [...views.values()].find((view) => view.id === id);

  shell.on("tab-place", ({ left, top, shownWidth, shownHeight, width, height, ...facts }) => {
    const view = find(facts.id) ?? create(facts);
    Object.assign(view, { width, height });
    const style = { left, top, width: shownWidth, height: shownHeight };
    for (const [name, value] of Object.entries(style)) view.host.style[name] = `${value}px`;
  });
  shell.on("tab-cursor", ({ id, cursor }) => {
    const view = find(id);
    if (view) view.host.style.cursor = cursor;
  });
  shell.on("tab-reached", ({ id, text }) => {
    const view = find(id);
    if (!view || document.activeElement !== view.host) return;
    // Of two equal texts in a row, screen readers would say only the first.
    view.reached.textContent = view.reached.textContent === text ? `${text}\u00a0` : text;
  });
  shell.on("tab-focus", (id) => find(id)?.field.focus({ preventScroll: true }));
  /** Makes the text behind the picture, for screen readers. */
  const spokenNode = (view, { role, name, value, states = {}, element, children = [] }) => {
    if (role === "text") return document.createTextNode(`${name} `);
    const node = document.createElement("div");
    node.role = role;
    if (name) node.ariaLabel = name;
    for (const [state, is] of Object.entries(states)) node.setAttribute(`aria-${state}`, is);
    node.append(value ?? "", ...children.map((child) => spokenNode(view, child)));
    if (element) node.addEventListener("click", () => send(view, "reach", element));
    return node;
  };
  shell.on("tab-spoken", ({ id, title, nodes }) => {
    const view = find(id);
    if (!view) return false;
    view.field.ariaLabel = view.spoken.ariaLabel = title || "Website";
    view.spoken.replaceChildren(...nodes.map((node) => spokenNode(view, node)));
    return true;
  });
  /**
   * Moves the keyboard out of the tab. The tab comes last in the page, so the keyboard goes to the page's beginning, or
   * back to what stands before the tab.
   */
  shell.on("tab-left", ({ id, isBackwards }) => {
    if (document.activeElement !== find(id)?.host) return;
    const fields = document.querySelectorAll("a[href], button, input, select, textarea, summary, [tabindex]");
    const isUsable = (one) =>
      one.tabIndex >= 0 &&
      !one.matches(":disabled, [inert] *") &&
      one.checkVisibility({ visibilityProperty: true });
    [...fields]
      .filter(isUsable)
      .at(isBackwards ? -1 : 0)
      ?.focus();
  });
  let picker;
  shell.on("tab-pick", ({ id, x, y, width, height, ...facts }) => {
    const view = find(id);
    if (!view) return;
    picker?.remove();
    // Put the picker beside the tab: all events within the tab go to the site.
    picker = document.createElement("tidewell-picker");
    const field = document.createElement("input");
    picker.attachShadow({ mode: "closed" }).append(field);
    Object.assign(field, facts, { tabIndex: -1, ariaHidden: "true" });
    const box = view.canvas.getBoundingClientRect();
    const scale = box.width / view.width;
    const place = {
      left: box.left + x * scale,
      top: box.top + y * scale,
      width: width * scale,
      height: height * scale,
    };
    Object.assign(field.style, {
      position: "fixed",
      opacity: "0",
      pointerEvents: "none",
      boxSizing: "border-box",
    });
    for (const [name, length] of Object.entries(place)) field.style[name] = `${length}px`;
    field.addEventListener("input", () => send(view, "picked", field.value));
    document.documentElement.append(picker);
    // Lay the field out now, as a calendar opens where the field was last laid out.
    field.getBoundingClientRect();
    field.showPicker();
  });
  shell.on("tab-copied", shell.clipboard.write);
  shell.on("tab-hide", (id) => {
    const view = find(id);
    if (!view) return;
    const hadKeys = document.activeElement === view.host;
    views.delete(view.host);
    view.host.remove();
    const absent = hadKeys && absentSite();
    if (absent) {
      absent.setAttribute("data-browser-tab-id", view.host.dataset.browserTabId ?? "");
      absent.focus?.();
    }
    picker?.remove();
  });
  shell.isTab = (target) => views.has(target);
};
