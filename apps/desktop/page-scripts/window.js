// Makes a page into an app's window, with the app's title and icon. Keys that a browser would take belong to the app,
// too.
({ title, icon, shortcuts }, pressedKeys) => {
  const browserKeys = new Set(
    [
      "ctrl+n ctrl+t ctrl+w ctrl+r ctrl+p ctrl+f ctrl+g ctrl+o ctrl+s ctrl+u ctrl+h ctrl+j ctrl+k ctrl+l ctrl+e ctrl+d",
      "ctrl+shift+n ctrl+shift+t ctrl+shift+w ctrl+shift+r ctrl+shift+i ctrl+shift+j ctrl+shift+c ctrl+shift+b",
      "ctrl+shift+o ctrl+shift+p ctrl+shift+g ctrl+shift+d ctrl+shift+a ctrl+shift+m ctrl+shift+q ctrl+shift+delete",
      "ctrl++ ctrl+- ctrl+0 ctrl+1 ctrl+2 ctrl+3 ctrl+4 ctrl+5 ctrl+6 ctrl+7 ctrl+8 ctrl+9 ctrl+f4 ctrl+f5",
      "ctrl+tab ctrl+shift+tab ctrl+pageup ctrl+pagedown alt+arrowleft alt+arrowright alt+home alt+e alt+f alt+d",
      "f1 f3 shift+f3 f5 shift+f5 f6 f7 f10 f12 browserback browserforward browserrefresh browsersearch browserhome",
    ].flatMap((line) => line.split(" ")),
  );
  /** Keys that belong to the site with the keyboard, where people expect them to make text bold. */
  const siteKeys = new Set(["ctrl+b", "meta+b"]);
  /** Keys that the app's page answers, also while a site has the keyboard, as after a click on a link. */
  const pageKeys = new Set(["ctrl+n", "meta+n", "ctrl+`"]);
  shell.pressedKeys = pressedKeys;
  window.addEventListener(
    "keydown",
    (event) => {
      const isModifier = /^(Control|Shift|Alt|AltGraph|Meta)$/.test(event.key);
      if (!event.isTrusted || event.isComposing || !event.key || isModifier) return;
      const keys = pressedKeys(event);
      const target = event.composedPath()[0];
      const shortcut = siteKeys.has(keys) && shell.isTab?.(target) ? undefined : shortcuts[keys];
      if (!shell.isTab?.(target)) shell.send("key", keys);
      const isForPage = pageKeys.has(keys) && shell.isTab?.(target);
      if (!shortcut && !isForPage && !browserKeys.has(keys)) return;
      // Give the page a copy of the key. If the page leaves it alone, it is for the app.
      event.preventDefault();
      event.stopImmediatePropagation();
      shell.copy = new KeyboardEvent("keydown", event);
      // In a tab the app comes first, as the tab's site cannot answer in time.
      const listener = isForPage ? document.body : target;
      const isLeftAlone = (shortcut && shell.isTab?.(target)) || listener.dispatchEvent(shell.copy);
      if (isLeftAlone && shortcut) shell.send("shortcut", shortcut);
    },
    true,
  );
  const stop = (event) => event.preventDefault();
  window.addEventListener("wheel", (event) => event.ctrlKey && stop(event), {
    capture: true,
    passive: false,
  });
  window.addEventListener("mouseup", (event) => event.button > 2 && stop(event), true);
  shell.on("shortcuts", (next) => {
    shortcuts = next;
  });
  if (window !== window.top) return;

  /** The title as the document returns it, for instance without repeated blanks. */
  let shownTitle;
  const dress = () => {
    if (document.title !== shownTitle) {
      document.title = title;
      shownTitle = document.title;
    }
    if (!icon || !document.head) return;
    const links = [...document.head.querySelectorAll("link")].filter((link) => link.matches("[rel~=icon]"));
    if (links.length === 0) {
      const link = document.createElement("link");
      link.rel = "icon";
      link.href = icon;
      document.head.append(link);
    }
    for (const link of links) if (link.href !== icon) link.href = icon;
  };
  const watch = () => {
    dress();
    const changes = { childList: true, characterData: true, subtree: true, attributeFilter: ["href"] };
    if (document.head) new MutationObserver(dress).observe(document.head, changes);
  };
  if (document.head || document.readyState !== "loading") watch();
  else {
    // Set the title at once: until the page's scripts have loaded, the window would bear the name of its file.
    const beginning = new MutationObserver(() => {
      if (!document.head) return;
      beginning.disconnect();
      watch();
    });
    beginning.observe(document, { childList: true, subtree: true });
  }
  shell.on("dress", (next) => {
    ({ title, icon } = next);
    shownTitle = undefined;
    dress();
  });

  /** Device pixels of a CSS pixel. The number changes with the zoom, and on another display. */
  let ratio;
  const followRatio = () => {
    if (devicePixelRatio === ratio) return;
    if (ratio) shell.send("ratio");
    ratio = devicePixelRatio;
    matchMedia(`(resolution: ${ratio}dppx)`).addEventListener("change", followRatio);
  };
  followRatio();
  window.addEventListener("resize", followRatio);

  // Whether the page is being left for another address. Otherwise the user wants to close the window, and the app may
  // ask about that.
  let isLeaving = false;
  navigation.addEventListener("navigate", ({ destination }) => {
    isLeaving = !destination.sameDocument;
    setTimeout(() => {
      isLeaving = false;
    });
  });
  window.addEventListener("beforeunload", (event) => isLeaving || event.preventDefault());

  const tellFocus = () => shell.send("focus", document.hasFocus());
  window.addEventListener("focus", tellFocus, true);
  // "blur" also comes when the focus moves into a frame. Only afterwards is it known whether the focus stayed in the
  // window.
  window.addEventListener("blur", () => setTimeout(tellFocus), true);
};
