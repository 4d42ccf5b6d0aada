// Builds the engine pool of a server that has launched its own engine, and connects the pool with the rest of the
// server.
import { createServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { workspaceHolding } from "../../platform/model/workspace-lookup.ts";
import { writeTidewellRuntimeConfigFile } from "../configuration/runtime-config-file.ts";
import type { EngineSpawnTemplate } from "../process/launcher.ts";
import { EnginePool } from "../process/pool/engine-pool.ts";
import { setEnginePoolForConfig } from "../process/pool/for-config.ts";
import type { AdoptedEngine } from "../process/pool/types.ts";
import { setEngineUseListener } from "../proxy/engine-use.ts";
import { noteEnginesEnded } from "../recovery/index.ts";
import { engineHasActiveSessions } from "./activity.ts";
import { seedCredentials } from "./credential-delivery.ts";
import { EngineFollower } from "./engine-follower.ts";
import { forgetEvents } from "./event-history.ts";
import { touchEngineWorkspaceInstance } from "./idle-instances.ts";
import { watchChangedTools, watchFailedTools } from "./mcp/mcp-live-status.ts";
import { postEngineRefreshSync, syncAllWorkspacesRuntimeMcpToEngine } from "./mcp/mcp-refresh-queue.ts";
import {
  activeEngineMcpServerState,
  clearTrustedOpencodeProcess,
  registerTrustedOpencodeProcess,
} from "./mcp/mcp-state.ts";
import { reloadOpencodeEngineInPlace } from "./reload.ts";
import { watchRequests } from "./request-watch.ts";
import { watchTasks } from "./task-watch.ts";
import { keepThreadApprovals } from "./thread-approvals.ts";
import { watchTurns } from "./turn-watch.ts";

export interface EnginePoolInput extends AdoptedEngine {
  config: ServerConfig;
  /** What every later engine is started with. */
  template: EngineSpawnTemplate;
}

/**
 * Creates the pool around the launched engine, which serves from now on. The caller must dispose of the pool, which
 * also stops everything that is started here.
 */
export function createEnginePoolForConfig(input: EnginePoolInput): EnginePool {
  const { config, template, ...engine } = input;
  const logger = createServerLogger(config);
  const stopped = new AbortController();
  const pool = new EnginePool({
    config,
    template,
    hooks: {
      writeRuntimeConfigFile: writeTidewellRuntimeConfigFile,
      engineBusy: engineHasActiveSessions,
      reloadInPlace: (owner, workspace, options) =>
        reloadOpencodeEngineInPlace(owner, workspace, undefined, options),
      async postRefreshSync(owner, workspace) {
        follower.update();
        // Deliver nothing while the server is being stopped.
        const state = activeEngineMcpServerState(owner);
        if (!state || stopped.signal.aborted) return;
        // Start with this workspace's own entries. The other workspaces don't wait for them, as one of its servers may
        // hang.
        await Promise.all([
          postEngineRefreshSync(owner, workspace, state),
          syncAllWorkspacesRuntimeMcpToEngine(owner, state),
        ]);
      },
      prepareStandby: seedCredentials,
      registerTrusted: registerTrustedOpencodeProcess,
      clearTrusted: clearTrustedOpencodeProcess,
      onLost: () => noteEnginesEnded(config, "v1"),
      onDisposed: () => stopped.abort(),
      logger,
    },
  });
  pool.adoptPrimary(engine);
  setEnginePoolForConfig(config, pool);
  setEngineUseListener(config, touchEngineWorkspaceInstance);

  const idForDirectory = async (directory: string) => (await workspaceHolding(config, directory))?.id ?? null;
  const follower = new EngineFollower({
    engines: () => pool.connections(),
    readers: (engine, signal) => [
      ...watchRequests(config, engine, signal),
      ...watchTurns(config, engine, signal),
      ...watchTasks(config, signal),
      ...forgetEvents(signal),
      ...keepThreadApprovals({ config, workspaceIdForDirectory: idForDirectory, logger }, engine, signal),
      watchFailedTools(config, idForDirectory),
      watchChangedTools(config, idForDirectory),
    ],
    logger,
  });
  follower.update();
  stopped.signal.addEventListener("abort", () => follower.stop(), { once: true });
  return pool;
}
