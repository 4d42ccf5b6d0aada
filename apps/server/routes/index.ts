// The whole table. The order is part of the contract: the first route that matches wins.

import type { Route } from "../core/route-table.ts";
import type { EngineMcpServerState } from "../engine/sync/mcp/mcp-state.ts";
import type { EngineV2Preview } from "../engine/v2/controller.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import type { EnvService } from "../platform/store/env-store.ts";
import { registerApprovalRoutes } from "./approvals.ts";
import { registerAuthorizedFolderRoutes } from "./authorized-folders.ts";
import { registerCommandRoutes } from "./commands.ts";
import { registerConfigRoutes } from "./config.ts";
import { registerCoreRoutes } from "./core.ts";
import { registerDevLogRoutes } from "./dev-log.ts";
import { registerEngineV2Routes } from "./engine-v2.ts";
import { registerEnvRoutes } from "./env.ts";
import { registerExportRoutes } from "./export.ts";
import { registerOperationRoutes } from "./operations.ts";
import { registerPermissionRoutes } from "./permissions.ts";
import { registerPluginRoutes } from "./plugins.ts";
import { registerRuntimeControlRoutes } from "./runtime-control.ts";
import { registerSessionGroupRoutes } from "./session-groups.ts";
import { registerSkillRoutes } from "./skills.ts";
import { registerTokenRoutes } from "./tokens.ts";
import { registerUiControlRoutes } from "./ui-control.ts";
import { registerWorkspaceHistoryRoutes } from "./workspace-history.ts";
import { registerWorkspaceRoutes } from "./workspaces.ts";

export interface RouteServices {
  config: ServerConfig;
  env: EnvService;
  engineMcpState: EngineMcpServerState;
  engineV2Preview: EngineV2Preview;
  isReady: () => boolean;
  onWorkspacesChanged: () => void;
  syncWorkspaceRuntimeMcp: (config: ServerConfig, workspace: WorkspaceInfo) => Promise<void>;
}

export function createRoutes(services: RouteServices): Route[] {
  const { config, env, engineMcpState, engineV2Preview } = services;
  const routes: Route[] = [];

  registerCoreRoutes({ routes, config, isReady: services.isReady });
  registerDevLogRoutes(routes);
  registerRuntimeControlRoutes(routes);
  registerTokenRoutes(routes);
  registerEnvRoutes({ routes, env });
  registerWorkspaceRoutes({ routes, ...services });
  registerSessionGroupRoutes(routes);
  registerConfigRoutes(routes);
  registerPermissionRoutes({
    routes,
    engineMcpState,
    isV2ChatRouting: () => {
      const { chatRouting, running } = engineV2Preview.status();
      return chatRouting && running;
    },
  });
  registerAuthorizedFolderRoutes(routes);
  registerEngineV2Routes({ routes, engineV2Preview });
  registerWorkspaceHistoryRoutes(routes);
  registerOperationRoutes({ routes, engineMcpState });
  registerUiControlRoutes({ routes });
  registerPluginRoutes(routes);
  registerSkillRoutes(routes);
  registerCommandRoutes(routes);
  registerExportRoutes(routes);
  registerApprovalRoutes(routes);

  return routes;
}
