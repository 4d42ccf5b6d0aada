// Decides whether a reload must wait until a workspace is idle.
import type { ServerConfig } from "../../../platform/model/types.ts";
import { enginePoolForConfig } from "./for-config.ts";

/**
 * Whether the reload has to wait. A server with its own engine never has to: running sessions stay on the old engine.
 * An engine that another program started can only be reloaded in place, which ends everything that runs in that folder.
 */
export async function shouldDeferInPlaceEngineReload<Target>(
  config: ServerConfig,
  target: Target,
  hasActiveSessions: (config: ServerConfig, target: Target) => Promise<boolean>,
): Promise<boolean> {
  return enginePoolForConfig(config) ? false : hasActiveSessions(config, target);
}
