// Where the main window's page may go, and what becomes of the rest.
import { fileURLToPath } from "node:url";
import { LOOPBACK_HOSTS } from "@tidewell/base/http-url.ts";
import type { AppWindow } from "../shell/index.ts";
import { runDetachedTask } from "./process-resilience.ts";

export interface NavigationTargets {
  /** Opens an address of the web in the built-in browser. */
  openInBrowser(url: string): unknown;
  openExternal(url: string): unknown;
  openPath(path: string): unknown;
}

const WEB_ADDRESS = /^https?:/i;

export function isMainWindowAllowedNavigation(url: string, currentUrl: string): boolean {
  if (url === "" || url.startsWith("file://") || url.startsWith("data:")) return true;
  if (currentUrl === "" || currentUrl === "about:blank" || !URL.canParse(url)) return true;
  const target = new URL(url);
  if (LOOPBACK_HOSTS.has(target.hostname)) return true;
  // Addresses without an origin all say "null", and still have nothing in common.
  return target.origin !== "null" && URL.canParse(currentUrl) && target.origin === new URL(currentUrl).origin;
}

/** Keeps the page where it is. Addresses of the web open in the built-in browser. */
export function guardNavigation(window: AppWindow, targets: NavigationTargets): void {
  const { page } = window;
  page.on("will-navigate", ({ url, refuse }) => {
    if (isMainWindowAllowedNavigation(url, page.url)) return;
    refuse();
    if (WEB_ADDRESS.test(url)) targets.openInBrowser(url);
  });
  page.on("new-window", ({ url, userGesture }) => {
    // Without a press of the user, content embedded in the page could start programs.
    if (!userGesture) return;
    const path = localPath(url);
    if (path !== undefined) runDetachedTask("open local file", () => targets.openPath(path));
    else if (WEB_ADDRESS.test(url)) targets.openInBrowser(url);
    else runDetachedTask("open external URL", () => targets.openExternal(url));
  });
}

function localPath(url: string): string | undefined {
  if (!url.startsWith("file://")) return undefined;
  try {
    return fileURLToPath(url);
  } catch {
    return undefined;
  }
}
