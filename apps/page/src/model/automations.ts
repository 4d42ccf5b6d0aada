// Follows the organisation's Automations that run on this computer, as the desktop app reports them.
import { LOOPBACK_HOSTS } from "@tidewell/base/http-url.ts";
import type { DesktopBridge } from "../host/bridge.ts";
import { createRefresher } from "../server/refresher.ts";
import type { Store } from "./state.ts";

/** Beginning of the titles of conversations that an Automation has begun. */
const TITLE = /^Automation: /;

export function isOfAutomation(title: string | undefined): boolean {
  return title !== undefined && TITLE.test(title);
}

type AutomationBridge = Pick<DesktopBridge, "invokeDesktop" | "automationRunner">;

export class Automations {
  readonly #desktop: AutomationBridge;
  readonly #store: Store;
  /**
   * Ids of the failed runs of which the person was told. They may have dismissed the notice since. One that has begun
   * again is no longer here, as it may fail again.
   */
  #told = new Set<string>();

  constructor(desktop: AutomationBridge, store: Store) {
    this.#desktop = desktop;
    this.#store = store;
  }

  watch(): void {
    // The refresher repeats a failed read by itself.
    const { now } = createRefresher(() => this.#read(), 0);
    const read = () => void now().catch(() => {});
    this.#desktop.automationRunner.onCredentialRejected(read);
    window.addEventListener("tidewell:automation-runner:activity", read);
    read();
  }

  /**
   * Connects to a development program that stands in for an organisation on this computer. This works in development
   * only, as the agent can call it, too: an Automation chooses its workspace, so the agent could get into one where it
   * need not ask. Other computers are refused, as strangers could send prompts from there.
   */
  async connect(configuration: { baseUrl: string; token: string; runnerId: string }): Promise<boolean> {
    const { tidewellDevMode } = await this.#desktop.invokeDesktop("appBuildInfo");
    const { baseUrl } = configuration;
    const host = URL.canParse(baseUrl) ? new URL(baseUrl).hostname : "";
    if (!tidewellDevMode || !LOOPBACK_HOSTS.has(host)) return false;
    await this.#desktop.invokeDesktop("automationRunnerConfigure", configuration);
    await this.#read();
    return true;
  }

  async disconnect(): Promise<void> {
    await this.#desktop.invokeDesktop("automationRunnerConfigure", null);
    await this.#read();
  }

  async #read(): Promise<void> {
    const found = await this.#desktop.invokeDesktop("automationRunnerActivity");
    const shown = new Set(this.#store.get().automations.failed.map(({ runId }) => runId));
    const failed = found.failed.filter(({ runId }) => shown.has(runId) || !this.#told.has(runId));
    this.#told = new Set(found.failed.map(({ runId }) => runId));
    this.#store.set({ automations: { ...found, failed } });
  }
}
