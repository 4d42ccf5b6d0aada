// Builds the engine pool of a server that has launched its own engine, and ties the two together.
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { createServerLogger } from "../../platform/log/logger.ts";
import {
  normalizeOpencodeDirectory,
  resolveOpencodeDirectory,
} from "../../platform/model/engine-directory.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { writeTidewellRuntimeConfigFile } from "../configuration/runtime-config-file.ts";
import type { EngineSpawnTemplate } from "../process/launcher.ts";
import { EnginePool } from "../process/pool/engine-pool.ts";
import { setEnginePoolForConfig } from "../process/pool/for-config.ts";
import type { AdoptedEngine } from "../process/pool/types.ts";
import { setEngineUseListener } from "../proxy/engine-use.ts";
import { noteEnginesEnded } from "../recovery/index.ts";
import { engineHasActiveSessions } from "./activity.ts";
import { deliverCredentials } from "./credential-delivery.ts";
import { EngineFollower } from "./engine-follower.ts";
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
import { keepThreadApprovals } from "./thread-approvals.ts";
import { watchTurns } from "./turn-watch.ts";

export interface EnginePoolInput extends AdoptedEngine {
  config: ServerConfig;
  /** What every later engine is started with. */
  template: EngineSpawnTemplate;
}

/**
 * From this step on the engine serves: its address and its pool are there at once. The caller disposes of the pool,
 * and with it of everything started here.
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
        // The server is being stopped.
        const state = activeEngineMcpServerState(owner);
        if (!state || stopped.signal.aborted) return;
        // Its own entries are on their way first, but the others' don't wait for one of its servers that hangs.
        await Promise.all([
          postEngineRefreshSync(owner, workspace, state),
          syncAllWorkspacesRuntimeMcpToEngine(owner, state),
        ]);
      },
      prepareStandby: deliverCredentials,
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

  const idForDirectory = (directory: string) => workspaceIdForDirectory(config, directory);
  const follower = new EngineFollower({
    engines: () => pool.connections(),
    readers: (engine, signal) => [
      ...watchRequests(config, engine, signal),
      ...watchTurns(config, engine, signal),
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

/** The engine names folders by their real paths, workspaces may name them by links. */
export async function workspaceIdForDirectory(
  config: ServerConfig,
  reported: string,
): Promise<string | null> {
  const wanted = await realFolder(normalizeOpencodeDirectory(reported));
  for (const workspace of [...config.workspaces]) {
    const directory = resolveOpencodeDirectory(workspace);
    if (!directory) continue;
    if (directory === wanted || (await realFolder(directory)) === wanted) return workspace.id;
  }
  return null;
}
