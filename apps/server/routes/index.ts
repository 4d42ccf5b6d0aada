// The whole table. The order is part of the contract: the first route that matches wins.
import type { Route } from "../core/route-table.ts";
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
import type { ServerServices } from "./services.ts";
import { registerSessionGroupRoutes } from "./session-groups.ts";
import { registerSkillRoutes } from "./skills.ts";
import { registerTokenRoutes } from "./tokens.ts";
import { registerUiControlRoutes } from "./ui-control.ts";
import { registerWorkspaceHistoryRoutes } from "./workspace-history.ts";
import { registerWorkspaceRoutes } from "./workspaces.ts";

/** Each adds the routes of one family. */
const FAMILIES: ((routes: Route[], services: ServerServices) => void)[] = [
  registerCoreRoutes,
  registerDevLogRoutes,
  registerRuntimeControlRoutes,
  registerTokenRoutes,
  registerEnvRoutes,
  registerWorkspaceRoutes,
  registerSessionGroupRoutes,
  registerConfigRoutes,
  registerPermissionRoutes,
  registerAuthorizedFolderRoutes,
  registerEngineV2Routes,
  registerWorkspaceHistoryRoutes,
  registerOperationRoutes,
  registerUiControlRoutes,
  registerPluginRoutes,
  registerSkillRoutes,
  registerCommandRoutes,
  registerExportRoutes,
  registerApprovalRoutes,
];

export function createRoutes(services: ServerServices): Route[] {
  const routes: Route[] = [];
  for (const register of FAMILIES) register(routes, services);
  return routes;
}
