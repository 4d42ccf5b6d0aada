// The browser wants its answer at once, so this script stops in the debugger until the desktop process has set
// `isAllowed`.
chrome.webRequest.onBeforeRequest.addListener(
  ({ url, method, type }) => {
    // Only these two kinds bypass the interception of requests. A filter can't name "webtransport", so all requests
    // come here.
    if (type !== "websocket" && type !== "webtransport") return {};
    // biome-ignore lint/correctness/noUnusedVariables: the desktop process reads it
    const request = { url, method, hasUpload: false };
    // biome-ignore lint/style/useConst: the desktop process sets it
    let isAllowed = false;
    // biome-ignore lint/suspicious/noDebugger: it is the way to wait for an answer without a promise
    debugger;
    return { cancel: !isAllowed };
  },
  { urls: ["<all_urls>"] },
  ["blocking"],
);
