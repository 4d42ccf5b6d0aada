// Defines the services of one running server that its routes and engine mounts use.
import type { RequestServices } from "../core/route-table.ts";
import type { TaskRecovery } from "../engine/recovery/index.ts";
import type { EngineMcpServerState } from "../engine/sync/mcp/mcp-state.ts";
import type { EngineV2Preview } from "../engine/v2/controller.ts";
import type { CloudProviderSync } from "../organisation/providers/provider-sync.ts";
import type { ServerLogger } from "../platform/log/logger.ts";
import type { EnvService } from "../platform/store/env-store.ts";

/** `services.ts` at the top makes these services, and lists the order in which they start and stop. */
export interface ServerServices extends RequestServices {
  logger: ServerLogger;
  env: EnvService;
  /** Watches the workspaces' engine files. Restart it when the list of workspaces changes. */
  watchers: { restart(): void };
  engineMcpState: EngineMcpServerState;
  engineV2Preview: EngineV2Preview;
  providerSync: CloudProviderSync;
  /** Only set if interrupted tasks are resumed. */
  taskRecovery?: TaskRecovery;
  /** False while the server waits for the engine that it launches itself. */
  isReady: () => boolean;
}
