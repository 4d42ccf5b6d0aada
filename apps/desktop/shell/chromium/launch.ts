// Starts a partition's Chromium, and asks it for pages.
import { execFile } from "node:child_process";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { Worker } from "node:worker_threads";
import { pageScriptPath } from "../page-scripts.ts";
import type { PageOptions, ShellHost } from "../partition.ts";
import { isMissing, runTool } from "../tools.ts";
import {
  type Chromium,
  ChromiumMissing,
  type ChromiumOptions,
  DevToolsPortTaken,
  startChromium,
  switchArguments,
} from "./chromium.ts";
import { forbidConnectionsAhead } from "./preferences.ts";
import { REQUEST_GATE_ID } from "./request-gate.ts";

/** The partition whose pages are windows of the app; all others work out of sight. */
export const APP_PARTITION = "app";
/** The worker's file: beside this module in a build, else in the last build of the checkout. */
const NAME_WORKER = new URL(
  import.meta.url.endsWith(".ts") ? "../../../../dist/window-name-worker.js" : "window-name-worker.js",
  import.meta.url,
);
const FOLDERS: Record<string, string> = { "persist:tidewell-browser": "browser" };

/**
 * Passkeys, sign-ins and wallets of the browser, shared screens, colours from the screen, files that a site writes to.
 * Their questions would open where nobody sees them, and some would stop the page. Without these features, sites offer
 * another way: for files, the plain field and downloads.
 */
const ASKING_FEATURES =
  "WebAuth,FedCm,WebIdentityDigitalCredentials,GetDisplayMedia,EyeDropperAPI,FileSystemAccessLocal";

/** Without a window, Chromium knows of no mouse. Sites would show nothing under the pointer, and fields as on a phone. */
const MOUSE = "primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4";

/**
 * Starts Chromium. With a token for a first page, that opens together with Chromium: asking the running process for a
 * page takes as long again.
 */
export async function launchChromium(
  partition: string,
  host: ShellHost,
  firstToken: string | undefined,
): Promise<Chromium> {
  const isApp = partition === APP_PARTITION;
  const headless = host.headless || !isApp;
  const switches = new Map(host.switchesFor(partition));
  const add = (name: string, value: string) =>
    switches.set(name, [switches.get(name), value].filter(Boolean).join(","));
  if (isApp) {
    switches.set("class", host.appName);
    // Without this, Chromium starts a spare page process, which slows down the process of the first window.
    add("disable-features", "SpareRendererForSitePerProcess");
    // Run the network in the main process, as this partition loads little but the app's own page. Other partitions
    // can't: their extension that filters requests would then stop all of them. And let no frame take the keyboard by
    // itself: what the person is typing elsewhere, such as a password, would go on in an App.
    add("enable-features", "NetworkServiceInProcess2,BlockingFocusWithoutUserActivation");
  } else {
    switches.set("allowlisted-extension-id", REQUEST_GATE_ID);
    // The print preview needs a window. Without one, the document that is to be printed crashes.
    switches.set("disable-print-preview", null);
    add("disable-blink-features", ASKING_FEATURES);
    add("blink-settings", MOUSE);
  }
  // Without a window, Chromium gives another name for itself, and some sites turn such visitors away.
  if (!isApp && !switches.has("user-agent")) switches.set("user-agent", await plainUserAgent());
  // Without a display, Chromium would send pictures of pages in CSS pixels only.
  if (!isApp && host.displayScale && !switches.has("force-device-scale-factor"))
    switches.set("force-device-scale-factor", String(host.displayScale));
  const dataDir = dataFolder(partition, host);
  if (isApp) forbidConnectionsAhead(dataDir);
  if (firstToken) switches.set("app", startPage(host, firstToken));
  else switches.set("no-startup-window", null);
  return startOnFreePort({ dataDir, headless, switches, ignoresConsole: !isApp });
}

/** Returns the folder in which Chromium keeps a partition's data. */
export function dataFolder(partition: string, { userData }: ShellHost): string {
  return join(userData, "web", FOLDERS[partition] ?? partition.replace(/[^\w-]+/g, "-"));
}

/** Returns the page that a window shows until the app's page comes. Both are files, so they share one process. */
function startPage({ appName, headless }: ShellHost, token: string): string {
  const page = pathToFileURL(pageScriptPath("start.html"));
  // On an X display, a new window would bear the file's name for a moment. Other displays don't need this.
  if (!headless && process.env.DISPLAY) nameWindow(page.pathname, appName);
  page.search = encodeURIComponent(appName);
  page.hash = token;
  return page.href;
}

function nameWindow(path: string, title: string): void {
  const worker = new Worker(NAME_WORKER, { workerData: { path, title }, execArgv: [] });
  // Without the worker, the window only bears the wrong name for a moment.
  worker.on("error", () => {}).unref();
}

/** Asks a running Chromium for a page, which then has the token in its address. */
export async function requestPage(
  chromium: Chromium,
  token: string,
  { width = 1280, height = 800 }: PageOptions,
  host: ShellHost,
): Promise<void> {
  if (chromium.headless) {
    await chromium.send("Target.createTarget", {
      url: `about:blank#${token}`,
      newWindow: true,
      width,
      height,
    });
    return;
  }
  // Only a second start of Chromium makes a window without tabs and address bar. The second process hands the request
  // to the running one.
  const switches = new Map<string, string | null>([
    ["user-data-dir", chromium.dataDir],
    ["class", host.appName],
    ["test-type", null],
    ["app", startPage(host, token)],
  ]);
  if (process.getuid?.() === 0) switches.set("no-sandbox", null);
  // The second process ends with this one. With no running Chromium to hand over to, it would otherwise stay, as a
  // browser of its own.
  void runTool("chromium", switchArguments(switches)).catch(() => {});
}

/**
 * Starts again without the DevTools port if another program has taken the port meanwhile. Pages matter more than the
 * port.
 */
async function startOnFreePort(options: ChromiumOptions): Promise<Chromium> {
  try {
    return await startChromium(options);
  } catch (error) {
    if (!(error instanceof DevToolsPortTaken)) throw error;
    console.warn(`[shell] ${error.message}; going on without it`);
    const switches = new Map(options.switches);
    switches.delete("remote-debugging-port");
    return startChromium({ ...options, switches });
  }
}

let userAgent: Promise<string> | undefined;

function plainUserAgent(): Promise<string> {
  userAgent ??= promisify(execFile)("chromium", ["--version"]).then(
    ({ stdout }) => {
      const major = /\d+/.exec(stdout)?.[0] ?? "0";
      return `Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Safari/537.36`;
    },
    (error) => {
      userAgent = undefined;
      throw isMissing(error) ? new ChromiumMissing() : error;
    },
  );
  return userAgent;
}
