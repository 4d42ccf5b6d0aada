// Runs in every document: stops navigations that the network never sees, and reports the page's title.
({ isApp }) => {
  // Addresses that may open here. All others are for other programs. The app's windows also refuse documents that
  // scripts make ("blob:", "about:").
  const own = isApp
    ? /^(https?|file|data|javascript):/i
    : /^(https?|file|data|javascript|blob|about|chrome):/i;
  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || event.downloadRequest !== null || !event.cancelable || own.test(url)) return;
    event.preventDefault();
    if (window !== window.top) return;
    shell.send("navigation-refused", { url, userGesture: navigator.userActivation.isActive });
  });

  if (window !== window.top) return;
  let told;
  const tellTitle = () => {
    const title = document.title.slice(0, 1000);
    if (title === told) return;
    told = title;
    shell.send("title", told);
  };
  // Listen on the window, not on the document: a window that a site opens keeps its listeners while its first, empty
  // document is replaced.
  shell.listen("DOMContentLoaded", () => {
    tellTitle();
    const changes = { childList: true, characterData: true, subtree: true };
    if (document.head) new MutationObserver(tellTitle).observe(document.head, changes);
  });
};
