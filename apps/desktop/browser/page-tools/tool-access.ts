// Shared by listing and using the tools of sites: the tab, the frames that may offer tools, the handles by which the
// agent names them, and how many may run at a time.
import { randomBytes } from "node:crypto";
import type { SiteTool, SiteToolActivity } from "@tidewell/types";
import type { Frame } from "../../shell/index.ts";
import type { SiteToolDescriptor } from "./descriptor.ts";
import { settleWithTimeout, WebMcpBrokerError } from "./failure.ts";
import type { FramePolicyVerdict } from "./frame-policy.ts";
import {
  cancelWebMcpToolInFrame,
  executeWebMcpToolInFrame,
  readWebMcpToolsFromFrame,
  type ToolPage,
} from "./frame-scripts.ts";

/** The parts of a tab that its tools need. */
export interface ToolTab {
  readonly page?: ToolPage;
  /** Number that rises with every navigation. */
  readonly webMcpRevision: number;
}

/** Questions without a function count as answered with no, and events without one are dropped. */
export interface WebMcpBrokerOptions {
  getTab?(tabId: string): ToolTab | undefined;
  getActiveTabId?(sessionId: string): string | undefined;
  /** Fails if the conversation may not use the tab. */
  assertTabAccess?(tabId: string, sessionId: string): Promise<unknown>;
  /** Asks the person. "page-left" means that the page changed before they answered. */
  confirmExecution?(request: ExecutionRequest): Promise<boolean | "page-left">;
  confirmResultDisclosure?(request: DisclosureRequest): Promise<boolean>;
  onActivity?(activity: SiteToolActivity): void;
  onToolsChanged?(tabId: string, tools: SiteTool[]): void;
  /** Without this check, every frame may offer tools. */
  isFrameAllowed?(frame: Frame): Promise<boolean | FramePolicyVerdict>;
  readFrameTools?: typeof readWebMcpToolsFromFrame;
  executeFrameTool?: typeof executeWebMcpToolInFrame;
  cancelFrameTool?: typeof cancelWebMcpToolInFrame;
  discoveryTimeoutMs?: number;
  executionTimeoutMs?: number;
  createHandle?(prefix: string): string;
}

export interface ExecutionRequest {
  tabId: string;
  signal?: AbortSignal;
  tool: SiteToolDescriptor & { toolId: string };
  input: unknown;
  inputSummary: string;
}

export interface DisclosureRequest {
  tabId: string;
  signal?: AbortSignal;
  tool: SiteToolDescriptor;
  /** The whole result, not only the part shown to the person. */
  resultText: string;
}

export interface ToolHandle {
  toolId: string;
  tabId: string;
  sessionId: string;
  revision: number;
  frame: Frame;
  digest: string;
  descriptor: SiteToolDescriptor;
}

interface LiveTab {
  tabId: string;
  tab: ToolTab;
  page: ToolPage;
}

const MAX_ACTIVE_EXECUTIONS_PER_TAB = 4;
const DEFAULTS = {
  readFrameTools: readWebMcpToolsFromFrame,
  executeFrameTool: executeWebMcpToolInFrame,
  cancelFrameTool: cancelWebMcpToolInFrame,
  discoveryTimeoutMs: 3_000,
  executionTimeoutMs: 60_000,
  createHandle: (prefix: string) => `${prefix}_${randomBytes(18).toString("base64url")}`,
};

export class ToolAccess {
  readonly settings: WebMcpBrokerOptions & typeof DEFAULTS;
  readonly handles = new Map<string, ToolHandle>();
  readonly #active = new Map<string, number>();

  constructor(options: WebMcpBrokerOptions) {
    this.settings = { ...DEFAULTS, ...options };
  }

  async resolveTab(tabId: string | undefined, sessionId: string): Promise<LiveTab> {
    const found = this.findTab(tabId);
    await this.settings.assertTabAccess?.(found.tabId, sessionId);
    return found;
  }

  findTab(tabId: string | undefined): LiveTab {
    if (!tabId) {
      throw new WebMcpBrokerError("no_browser_tab", "Open a website in the built-in browser first.");
    }
    const tab = this.settings.getTab?.(tabId);
    const page = tab?.page;
    if (!page || page.destroyed) {
      throw new WebMcpBrokerError("stale_browser_tab", "The selected browser tab is no longer available.");
    }
    return { tabId, tab, page };
  }

  async isEligible(frame: Frame): Promise<boolean> {
    const { isFrameAllowed, discoveryTimeoutMs } = this.settings;
    if (!isFrameAllowed) return true;
    const check = settleWithTimeout(isFrameAllowed(frame), discoveryTimeoutMs, "policy");
    const verdict = await check.catch(() => false);
    return typeof verdict === "object" ? verdict.allowed && verdict.originKeyed : verdict;
  }

  readTools(page: ToolPage, frame: Frame): Promise<unknown> {
    const { readFrameTools, discoveryTimeoutMs } = this.settings;
    return settleWithTimeout(readFrameTools(page, frame), discoveryTimeoutMs, "discovery");
  }

  /** Takes one of the tab's places for running tools. Returns the function that gives it back. */
  takePlace(tabId: string): () => void {
    const count = this.#active.get(tabId) ?? 0;
    if (count >= MAX_ACTIVE_EXECUTIONS_PER_TAB) {
      throw new WebMcpBrokerError(
        "too_many_requests",
        "Too many WebMCP calls are already running in this browser tab.",
      );
    }
    this.#active.set(tabId, count + 1);
    return () => {
      const left = (this.#active.get(tabId) ?? 0) - 1;
      if (left > 0) this.#active.set(tabId, left);
      else this.#active.delete(tabId);
    };
  }
}
