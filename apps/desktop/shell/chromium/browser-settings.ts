// Settings that a running Chromium accepts only from an extension.
import type { ProxyServer } from "../partition.ts";
import type { HelperExtension } from "./helper-extension.ts";

export async function applyProxy(helper: HelperExtension, proxy: ProxyServer | null): Promise<void> {
  if (!proxy) {
    await helper.run(`chrome.proxy.settings.clear({ scope: "regular" })`);
    return;
  }
  const { bypass = [], ...singleProxy } = proxy;
  const value = { mode: "fixed_servers", rules: { singleProxy, bypassList: bypass } };
  await helper.run(`chrome.proxy.settings.set({ scope: "regular", value: ${JSON.stringify(value)} })`);
}

/**
 * Blocks ports with the browser's own filter, which sees every request of every page, frame and worker, redirects and
 * sockets too.
 */
export async function applyBlockedPorts(helper: HelperExtension, ports: readonly number[]): Promise<void> {
  const rule = {
    id: 1,
    action: { type: "block" },
    condition: {
      regexFilter: `^[a-z]+://[^/?#]*:(${ports.join("|")})([/?#]|$)`,
      resourceTypes: REQUEST_TYPES,
    },
  };
  const rules = { removeRuleIds: [rule.id], addRules: ports.length > 0 ? [rule] : [] };
  await helper.run(`chrome.declarativeNetRequest.updateSessionRules(${JSON.stringify(rules)})`);
}

const REQUEST_TYPES = [
  ...["main_frame", "sub_frame", "stylesheet", "script", "image", "font", "object", "xmlhttprequest", "ping"],
  ...["csp_report", "media", "websocket", "webtransport", "webbundle", "other"],
];
