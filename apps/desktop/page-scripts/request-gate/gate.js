// The browser wants its answer at once, so the work stops here until the desktop process has set `isAllowed`.
chrome.webRequest.onBeforeRequest.addListener(
  ({ url, method, type }) => {
    // All others pass the interception of requests. A filter can't name the second of these two.
    if (type !== "websocket" && type !== "webtransport") return {};
    const request = { url, method, hasUpload: false };
    let isAllowed = false;
    debugger;
    return { cancel: !isAllowed };
  },
  { urls: ["<all_urls>"] },
  ["blocking"],
);
