// Requests of the page that the app answers itself.

import { nonBlank } from "@tidewell/base/values.ts";
import type { ExternalOpenResult } from "@tidewell/types";
import type { Bridge } from "../shell/index.ts";
import { askMicrophoneAccess, getMicrophoneStatus } from "./media.ts";

export interface AppRequestNeeds {
  openExternal(url: string): Promise<ExternalOpenResult>;
  /** Starts the app again once it has quit. */
  relaunch(): void;
}

/**
 * Binds the needs first and returns a function that registers the handlers on a bridge given
 * later.
 */
export function appRequests({ openExternal, relaunch }: AppRequestNeeds) {
  return (bridge: Bridge) => {
    bridge.handle("tidewell:shell:openExternal", (_, address) => {
      // A blank address is answered here and never reaches `openExternal`.
      const url = nonBlank(address);
      return url ? openExternal(url) : { ok: false, error: "empty url" };
    });
    bridge.handle("tidewell:shell:relaunch", () => relaunch());
    // Called without arguments, so that nothing from the bridge can land in the `platform`
    // parameter, which then falls back to the running system.
    bridge.handle("tidewell:system:getMicrophoneStatus", () => getMicrophoneStatus());
    bridge.handle("tidewell:system:askMicrophoneAccess", () => askMicrophoneAccess());
  };
}
