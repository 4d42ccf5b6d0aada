// What the app's page can read of the desktop while it loads, and the script that builds the page's side of the bridge.
import type { DesktopDistribution } from "@tidewell/types";
import { type Bridge, functionOf } from "../shell/index.ts";
import type { WorkspaceStore } from "./components.ts";
import type { PageMemory } from "./page-memory.ts";

export interface LoadValueNeeds {
  workspaceStore: Pick<WorkspaceStore, "readDesktopBootstrapConfigSync">;
  distribution: DesktopDistribution;
  env?: NodeJS.ProcessEnv;
}

/** The `pageScript` of the main window's bridge. */
export function pageBridgeScript(): string {
  return functionOf("page-bridge.js");
}

export function loadValues(needs: LoadValueNeeds, memory: PageMemory) {
  return (bridge: Bridge) =>
    bridge.setLoadValues(() => ({ ...pageLoadValues(needs), memory: memory.values() }));
}

const PLATFORMS: Partial<Record<NodeJS.Platform, string>> = { darwin: "darwin", win32: "windows" };

export function pageLoadValues({ workspaceStore, distribution, env = process.env }: LoadValueNeeds) {
  return {
    meta: {
      ...readIdentity(workspaceStore, distribution),
      // Always empty: links reach the page as events alone.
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

/**
 * Reads the organisation's address and the build's rules together: the page must not mix one organisation's address
 * with another build's rules.
 */
function readIdentity(store: LoadValueNeeds["workspaceStore"], distribution: DesktopDistribution) {
  try {
    return { desktopBootstrap: store.readDesktopBootstrapConfigSync(), distribution };
  } catch {
    return { desktopBootstrap: null, distribution: null };
  }
}
