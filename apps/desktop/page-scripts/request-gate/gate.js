// The browser wants its answer at once, so this script stops in the debugger until the desktop process has set
// `isAllowed`.
chrome.webRequest.onBeforeRequest.addListener(
  ({ url, method, type }) => {
    // Only these two kinds bypass the interception of requests. A filter can't name "webtransport", so all requests
    // come here.
    if (type !== "websocket" && type !== "webtransport") return {};
    const request = { url, method, hasUpload: false };
    let isAllowed = false;
    debugger;
    return { cancel: !isAllowed };
  },
  { urls: ["<all_urls>"] },
  ["blocking"],
);
