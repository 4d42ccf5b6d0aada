// The one browsing session of all tabs, and the only way to a page in it. No page can reach the app's own ports, open
// files, or go where the organisation says no.
import {
  callOf,
  type Download,
  Emitter,
  type Notices,
  type Page,
  type Partition,
  SHELL_WORLD,
} from "../shell/index.ts";
import { portOf } from "./addresses.ts";
import type { PortWatch } from "./own-ports.ts";
import type { CheckPolicy } from "./policy-check.ts";

export const BROWSER_PARTITION = "persist:tidewell-browser";

export interface SessionEvents {
  /** A site has opened a window, which will become a tab. */
  "page-opened": { page: Page; opener: Page | undefined };
  download: Download;
  /** The browser's process has ended, and all pages with it. */
  closed: undefined;
}

export interface SessionNeeds {
  partition: Partition;
  /** Ports on which this process listens. A site that reached one of them could read the app's tokens. */
  ownPorts: PortWatch;
  /** Port at which tools drive the browser, or 0 for none. */
  remoteDebugPort: number;
  checkPolicy: CheckPolicy;
  /** Whether `checkPolicy` is asked about every request. If not, requests aren't held up for it. */
  isPolicyEnforced: boolean;
  /** Called once, before the first page of the session is made. */
  prepare?(partition: Partition): void;
}

export interface BrowserSession extends Notices<SessionEvents> {
  /** Returns the same partition every time. The first call makes it ready for pages. */
  ensureBrowserSession(): Partition;
  /** Makes an empty page, ready to load an address. */
  createPage(): Promise<Page>;
  /** Whether the address leads to one of the app's own ports. */
  isOwnPort(url: string): boolean;
}

export function createBrowserSession(needs: SessionNeeds): BrowserSession {
  return new Session(needs);
}

const SIZE = { width: 1024, height: 768 };
/** What runs in each tab, in this order. */
const TAB_SCRIPTS = [
  ...["reading", "calm", "places", "input", "typing", "keyboard"].map((name) => `tab-agent/${name}`),
  ...["tab-icon", "tab-entries", "tab-fields", "tab-reader"],
];

class Session extends Emitter<SessionEvents> implements BrowserSession {
  readonly #needs: SessionNeeds;
  #isReady = false;

  constructor(needs: SessionNeeds) {
    super();
    this.#needs = needs;
  }

  ensureBrowserSession(): Partition {
    const { partition, ownPorts, prepare, checkPolicy, isPolicyEnforced } = this.#needs;
    if (this.#isReady) return partition;
    this.#isReady = true;
    const block = () => void partition.blockPorts(this.#blockedPorts()).catch(reportBlocking);
    ownPorts.on("changed", block);
    block();
    if (isPolicyEnforced) {
      partition.onRequest(async (request) => {
        await checkPolicy(request);
        return true;
      });
    }
    for (const name of TAB_SCRIPTS) {
      partition.setScript(name, { world: SHELL_WORLD, source: callOf(`${name}.js`) });
    }
    prepare?.(partition);
    partition.on("page-opened", (opened) => {
      guardFiles(opened.page);
      this.emit("page-opened", opened);
    });
    partition.on("download", (download) => this.emit("download", download));
    partition.on("closed", () => this.emit("closed", undefined));
    return partition;
  }

  async createPage(): Promise<Page> {
    const page = await this.ensureBrowserSession().createPage(SIZE);
    guardFiles(page);
    return page;
  }

  isOwnPort(url: string): boolean {
    return this.#blockedPorts().includes(portOf(url));
  }

  #blockedPorts(): number[] {
    const { ownPorts, remoteDebugPort } = this.#needs;
    return [...ownPorts.ports, ...(remoteDebugPort > 0 ? [remoteDebugPort] : [])];
  }
}

/** Refuses addresses of files. Chromium keeps sites from them, but not an outside program that drives the browser. */
function guardFiles(page: Page): void {
  page.on("will-navigate", ({ url, refuse }) => {
    if (/^(file|chrome|devtools|view-source):/i.test(url)) refuse();
  });
}

function reportBlocking(error: unknown): void {
  console.error("[browser] the app's own ports could not be closed to pages", error);
}
