// Whether a reload must wait until a workspace is idle.
import type { ServerConfig } from "../../../platform/model/types.ts";
import { enginePoolForConfig } from "./for-config.ts";

/**
 * With an engine of its own the server never has to wait: what runs stays on the old engine. An engine that
 * somebody else started can only be reloaded in place, which ends what runs in that one directory.
 */
export async function shouldDeferInPlaceEngineReload<Target>(
  config: ServerConfig,
  target: Target,
  hasActiveSessions: (config: ServerConfig, target: Target) => Promise<boolean>,
): Promise<boolean> {
  return enginePoolForConfig(config) ? false : hasActiveSessions(config, target);
}
