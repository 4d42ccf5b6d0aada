// What the app's page reads of the desktop while it loads, and the requests that this process answers itself. Only the
// main frame of the app's window is heard, and only while it shows the app's page: the shell's bridge sees to it.
import type { DesktopDistribution, ExternalOpenResult } from "@tidewell/types";
import { ensurePlainObject, nonBlank } from "../../server/platform/base/util.ts";
import { askMicrophoneAccess, getMicrophoneStatus } from "../app/media.ts";
import { createDesktopInvoke } from "../commands/command-channel.ts";
import type { DesktopCommandHandlers } from "../commands/command-table.ts";
import type { WorkspaceStore } from "../runtime/components.ts";
import { type Bridge, functionOf } from "../shell/index.ts";

export interface PageRequestNeeds {
  handlers: DesktopCommandHandlers;
  workspaceStore: Pick<WorkspaceStore, "readDesktopBootstrapConfigSync">;
  distribution: DesktopDistribution;
  openExternal(url: string): Promise<ExternalOpenResult>;
  /** Starts the app again once it has quit. */
  relaunch(): void;
  env?: NodeJS.ProcessEnv;
}

/** The `pageScript` of the main window's bridge. */
export function pageBridgeScript(): string {
  return functionOf("page-bridge.js");
}

/** For the bridge of every new main window, before its page is loaded. */
export function registerPageRequests(bridge: Bridge, needs: PageRequestNeeds): void {
  const { openExternal } = needs;
  bridge.setLoadValues(() => pageLoadValues(needs));
  bridge.handle("tidewell:desktop:invoke", createDesktopInvoke(needs.handlers));
  bridge.handle("tidewell:shell:openExternal", (_, address) => {
    const url = nonBlank(address);
    return url ? openExternal(url) : { ok: false, error: "empty url" };
  });
  bridge.handle("tidewell:shell:relaunch", () => needs.relaunch());
  bridge.handle("tidewell:system:getMicrophoneStatus", () => getMicrophoneStatus());
  bridge.handle("tidewell:system:askMicrophoneAccess", () => askMicrophoneAccess());
  // Links of the web open in the user's browser, as the app has none of its own.
  bridge.handle("tidewell:browser:link-route", async (_, link) => {
    const { url } = ensurePlainObject(link);
    if (typeof url === "string" && /^https?:\/\//i.test(url)) await openExternal(url);
  });
}

const PLATFORMS: Partial<Record<NodeJS.Platform, string>> = { darwin: "darwin", win32: "windows" };

export function pageLoadValues({
  workspaceStore,
  distribution,
  env = process.env,
}: Pick<PageRequestNeeds, "workspaceStore" | "distribution" | "env">) {
  return {
    meta: {
      ...readIdentity(workspaceStore, distribution),
      // Links come as events alone.
      initialDeepLinks: [],
      platform: PLATFORMS[process.platform] ?? "linux",
      version: process.versions.node,
      evalFatalBootstrapFailure: env.TIDEWELL_EVAL_FATAL_DESKTOP_BOOTSTRAP_FAILURE ?? null,
    },
    switches: {
      devMode: env.TIDEWELL_DEV_MODE === "1",
      browserLoginEvaluation: env.TIDEWELL_EVAL_BROWSER_LOGIN_SYNC === "1",
      recoveryEvaluation: Boolean(
        env.TIDEWELL_EVAL_FATAL_DESKTOP_BOOTSTRAP_FAILURE &&
          (env.TIDEWELL_EVAL_RECOVERY_CANDIDATES || env.TIDEWELL_EVAL_RECOVERY_RELEASES),
      ),
    },
  };
}

/** Both or none: the page must not take one organisation's address with another build's rules. */
function readIdentity(store: PageRequestNeeds["workspaceStore"], distribution: DesktopDistribution) {
  try {
    return { desktopBootstrap: store.readDesktopBootstrapConfigSync(), distribution };
  } catch {
    return { desktopBootstrap: null, distribution: null };
  }
}
