// What the browser's tests share: a panel in a window without a display, whose person answers as the test likes.
import { join } from "node:path";
import { Emitter } from "../shell/emitter.ts";
import { openPartition } from "../shell/open-partitions.ts";
import { type TestHost, testHost } from "../shell/shell.fixture.ts";
import { type AppWindow, createWindow } from "../shell/window.ts";
import { BrowserPanel, type BrowserPanelOptions } from "./panel.ts";
import { BROWSER_PARTITION } from "./session.ts";

export class FakePorts extends Emitter<{ changed: undefined }> {
  ports: number[] = [];

  set(...ports: number[]): void {
    this.ports = ports;
    this.emit("changed", undefined);
  }
}

export interface TestBrowser {
  host: TestHost;
  /** Ends the browser as the app does: the window first. */
  remove(): Promise<void>;
  window: AppWindow;
  panel: BrowserPanel;
  ownPorts: FakePorts;
  /** Addresses that the browser handed to other programs. */
  opened: string[];
  /** Sends a request of the agent, in the named conversation. */
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever was answered
  ask(operation: string, args?: object, sessionId?: string): Promise<any>;
}

export interface TestBrowserOptions extends Partial<BrowserPanelOptions> {
  /** The host of an app that has ended, to start again from its profile. */
  host?: TestHost;
  /** The host in which the window opens, for tests that need no Chromium of their own for it. */
  windowHost?: TestHost;
}

export const BOUNDS = { x: 100, y: 50, width: 600, height: 500 };

/** Starts a browser, with the conversation "one" on screen. */
export async function startBrowser(options: TestBrowserOptions = {}): Promise<TestBrowser> {
  const { host = await testHost(), windowHost = host, ...rest } = options;
  const window = await createWindow({ host: windowHost, title: "App", width: 900, height: 700 });
  host.displayScale = window.scale;
  const ownPorts = new FakePorts();
  const opened: string[] = [];
  const panel = new BrowserPanel({
    partition: openPartition(BROWSER_PARTITION, host),
    ownPorts,
    remoteDebugPort: 0,
    getWindow: () => (window.destroyed ? undefined : window),
    showNativeContextMenu: async () => null,
    closeNativeContextMenu: () => {},
    onDeepLink: (urls) => opened.push(...urls),
    checkPolicy: async () => {},
    isPolicyEnforced: false,
    openExternal: async (url) => opened.push(url),
    clipboard: { writeText: async () => {} },
    downloadsFolder: () => join(host.userData, "Downloads"),
    pickFiles: async () => null,
    ...rest,
  });
  panel.show(BOUNDS, "one");
  return {
    host,
    async remove() {
      await window.close();
      await host.remove();
    },
    window,
    panel,
    ownPorts,
    opened,
    ask: (operation, args = {}, sessionId = "one") => panel.tasks.run({ sessionId, operation, args }),
  };
}

/** Answers the next question of a tab, and returns it. */
export async function answerCard(panel: BrowserPanel, allowed: boolean, before?: () => Promise<unknown>) {
  for (;;) {
    const tab = panel.tabs.all.find(({ approval }) => approval);
    const card = tab?.approval;
    if (tab && card) {
      await before?.();
      panel.approve(tab, card.id, allowed);
      return card;
    }
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}

/** Acts on the element with this name in the page in front, and answers the question with yes. */
export async function actOnElement(
  { ask, panel }: TestBrowser,
  operation: string,
  name: string,
  args: object = {},
) {
  const { observation, text } = await ask("observe");
  const ref = new RegExp(`"${name}" \\[(e\\d+)`).exec(text)?.[1];
  return (await Promise.all([ask(operation, { observation, ref, ...args }), answerCard(panel, true)]))[0];
}
