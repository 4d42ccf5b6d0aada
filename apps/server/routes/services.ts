// The services of one running server, as its routes and engine mounts find them.
import type { RequestServices } from "../core/route-table.ts";
import type { TaskRecovery } from "../engine/recovery/index.ts";
import type { EngineMcpServerState } from "../engine/sync/mcp/mcp-state.ts";
import type { EngineV2Preview } from "../engine/v2/controller.ts";
import type { CloudProviderSync } from "../organisation/providers/provider-sync.ts";
import type { ServerLogger } from "../platform/log/logger.ts";
import type { EnvService } from "../platform/store/env-store.ts";

/** `services.ts` at the top makes them, and says in which order they start and stop. */
export interface ServerServices extends RequestServices {
  logger: ServerLogger;
  env: EnvService;
  /** Notices changes of the workspaces' engine files; restarted when the list of workspaces changes. */
  watchers: { restart(): void };
  engineMcpState: EngineMcpServerState;
  engineV2Preview: EngineV2Preview;
  providerSync: CloudProviderSync;
  /** Only where interrupted tasks are resumed. */
  taskRecovery?: TaskRecovery;
  /** False while the server waits for the engine that it launches itself. */
  isReady: () => boolean;
}
