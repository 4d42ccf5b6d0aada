// Lists all routes. The order matters to clients, as the first route that matches is used.
import type { Route } from "../core/route-table.ts";
import {
  bringVariablesToEngine,
  takeVariableFromEngine,
} from "../organisation/providers/provider-changes.ts";
import { registerApprovalRoutes } from "./approvals.ts";
import { registerAttachedFileRoutes } from "./attached-files.ts";
import { registerAuthorizedFolderRoutes } from "./authorized-folders.ts";
import { registerCloudMcpRoutes } from "./cloud-mcp.ts";
import { registerCloudPluginRoutes } from "./cloud-plugins.ts";
import { registerCommandRoutes } from "./commands.ts";
import { registerConfigRoutes } from "./config.ts";
import { registerConnectRoutes } from "./connect.ts";
import { registerCoreRoutes } from "./core.ts";
import { registerDesktopCloudSyncRoutes } from "./desktop-cloud-sync.ts";
import { registerDevLogRoutes } from "./dev-log.ts";
import { registerDiagnosticsRoutes } from "./diagnostics.ts";
import { registerEffectivePermissionRoutes } from "./effective-permissions.ts";
import { registerEngineV2Routes } from "./engine-v2.ts";
import { registerEnvRoutes } from "./env.ts";
import { registerExportRoutes } from "./export.ts";
import { registerExtensionRoutes } from "./extensions.ts";
import { registerFileRoutes } from "./files.ts";
import { registerManagedPolicyRoutes } from "./managed-policy.ts";
import { registerMcpRoutes } from "./mcp.ts";
import { registerMcpAppRoutes } from "./mcp-apps.ts";
import { registerMcpSignInRoutes } from "./mcp-sign-ins.ts";
import { registerNarrowerRuleRoutes } from "./narrower-rules.ts";
import { registerOperationRoutes } from "./operations.ts";
import { registerOwnFileRoutes } from "./own-files.ts";
import { registerPluginRoutes } from "./plugins.ts";
import { registerProviderSyncRoutes } from "./provider-sync.ts";
import { type AddRoute, routeAdder } from "./route.ts";
import { registerRunModeRoutes } from "./run-mode.ts";
import { registerRuntimeControlRoutes } from "./runtime-control.ts";
import { registerRuntimeProviderRoutes } from "./runtime-providers.ts";
import type { ServerServices } from "./services.ts";
import { registerSessionCheckRoute } from "./session-check.ts";
import { registerSessionGroupRoutes } from "./session-groups.ts";
import { registerSkillRoutes } from "./skills.ts";
import { registerTokenRoutes } from "./tokens.ts";
import { registerUiControlRoutes } from "./ui-control.ts";
import { registerWorkspaceHistoryRoutes } from "./workspace-history.ts";
import { registerWorkspaceRoutes } from "./workspaces.ts";

/** Functions that add the routes of one family each. */
const FAMILIES: ((route: AddRoute, services: ServerServices) => void)[] = [
  registerCoreRoutes,
  registerDevLogRoutes,
  registerConnectRoutes,
  registerExtensionRoutes,
  registerRuntimeControlRoutes,
  registerTokenRoutes,
  (route, services) =>
    registerEnvRoutes(route, {
      env: services.env,
      // The env routes get only the variable store and two callbacks, not the whole of the
      // services, so this wrapper is where a change of variables is tied to the engine. Passing
      // registerEnvRoutes to the list directly would leave the callbacks unset. Storing hands on
      // no key, so bringVariablesToEngine gets no hint of which variables have changed.
      onVariablesStored: () => bringVariablesToEngine(services, services.providerSync),
      // Unlike storing, a deletion hands on its key, as the engine has to lose exactly this one
      // variable.
      onVariableDeleted: (key) => takeVariableFromEngine(services, services.providerSync, key),
    }),
  registerWorkspaceRoutes,
  registerSessionGroupRoutes,
  registerCloudMcpRoutes,
  registerDiagnosticsRoutes,
  registerConfigRoutes,
  registerDesktopCloudSyncRoutes,
  registerManagedPolicyRoutes,
  registerProviderSyncRoutes,
  registerSessionCheckRoute,
  registerRuntimeProviderRoutes,
  registerRunModeRoutes,
  registerNarrowerRuleRoutes,
  registerEffectivePermissionRoutes,
  registerAuthorizedFolderRoutes,
  registerEngineV2Routes,
  registerWorkspaceHistoryRoutes,
  registerOperationRoutes,
  registerUiControlRoutes,
  registerPluginRoutes,
  registerCloudPluginRoutes,
  registerMcpRoutes,
  registerMcpSignInRoutes,
  registerMcpAppRoutes,
  registerSkillRoutes,
  registerCommandRoutes,
  registerExportRoutes,
  registerFileRoutes,
  registerAttachedFileRoutes,
  registerOwnFileRoutes,
  registerApprovalRoutes,
];

/**
 * Builds the table by running FAMILIES from top to bottom, so a route's place follows first from
 * its family's place in that list, and then from the order of the calls within the family. Moving
 * a family can change which route answers a request that two patterns match. For example, the
 * routes of registerMcpRoutes come before those of registerMcpSignInRoutes, and both come before
 * those of registerMcpAppRoutes.
 */
export function createRoutes(services: ServerServices): Route[] {
  // Each call fills an array of its own, so two calls with different services share no routes.
  const routes: Route[] = [];
  // Each family gets a new adder, but all adders work on the same array. Nothing is awaited here,
  // so a family has to add its routes before it returns. A route added later, say after reading a
  // file, would miss its place in the order. An error thrown by one family ends the whole call,
  // and no table is returned.
  for (const register of FAMILIES) register(routeAdder(routes), services);
  return routes;
}
