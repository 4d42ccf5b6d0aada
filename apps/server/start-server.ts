// Starts one server: its services, its routes, its listener. The engine belongs to the caller that launches it.

import { sleep } from "@tidewell/base/deadline.ts";
import type { ServiceList } from "@tidewell/base/service-list.ts";
import { createDispatcher, type Dispatcher, type EngineMounts } from "./core/dispatch.ts";
import type { RequestScope } from "./core/request-scope.ts";
import type { EngineRequestFacts } from "./engine/calls/path.ts";
import { enginePoolForConfig } from "./engine/process/pool/for-config.ts";
import { proxyUnscopedOpencodeMount, proxyWorkspaceOpencodeMount } from "./engine/proxy/mounts.ts";
import { createTaskRecovery, setTaskRecovery } from "./engine/recovery/index.ts";
import { proxyWorkspaceOpencodeV2Mount } from "./engine/v2/mount/mount.ts";
import { renewManagedEntries } from "./mcp/entries/engine-clients.ts";
import { reconcileLocalManagedMcpRuntimeEntries } from "./mcp/managed/gateway.ts";
import { managedMcpLoopback } from "./mcp/managed/loopback-listener.ts";
import { endCutOffStarts } from "./mcp/managed/sign-in.ts";
import { tokenExchanges } from "./mcp/managed/token-exchanges.ts";
import { managedDesktopPolicy } from "./organisation/policy/service.ts";
import { type ListenerHandle, serve } from "./platform/http/listener.ts";
import { captureServerException } from "./platform/log/telemetry.ts";
import type { ServerConfig } from "./platform/model/types.ts";
import { findWorkspace } from "./platform/model/workspace-lookup.ts";
import { createRoutes } from "./routes/index.ts";
import { settleNewFiles } from "./routes/resolve.ts";
import type { ServerServices } from "./routes/services.ts";
import { createServices } from "./services.ts";
import { requireWorkspaceFolder } from "./workspace/records/folder.ts";
import { forgetConversations } from "./workspace/records/forget-conversation.ts";

const KEEP_ALIVE_SECONDS = 120;
const MANAGED_MCP_MS = 2_000;

export interface ServerHandle {
  /** The port that was bound. */
  port: number;
  /** Marks the server as ready. The caller calls this once its engine serves. */
  completeManagedEngineStartup(): Promise<void>;
  stop(): Promise<void>;
}

export interface StartServerOptions {
  /** True if the caller launches an engine once the listener is bound. Health answers 503 until that engine serves. */
  deferManagedEngineStartup?: boolean;
  /** Called after every change of the list of workspaces. */
  onWorkspacesChanged?: () => void;
}

export async function startServer(
  config: ServerConfig,
  { deferManagedEngineStartup = false, onWorkspacesChanged = () => {} }: StartServerOptions = {},
): Promise<ServerHandle> {
  let ready = !deferManagedEngineStartup;
  let stopped = false;
  const { services, list } = createServices(config, { isReady: () => ready, onWorkspacesChanged });
  const dispatch = createDispatcher({
    services,
    routes: createRoutes(services),
    engineMounts: createEngineMounts(services),
    policy: managedDesktopPolicy(config),
  });
  const listener = await openListener(services, list, dispatch);
  config.port = listener.port;
  list.add(managedMcpLoopback(config, dispatch, services.logger));
  await renewManagedMcpEntries(services);
  await list.start();

  return {
    port: listener.port,
    async completeManagedEngineStartup() {
      if (ready) return;
      if (stopped || !enginePoolForConfig(config)?.primaryProcess()?.isAlive()) {
        throw new Error("Managed engine startup requires a live registered primary");
      }
      ready = true;
    },
    async stop() {
      stopped = true;
      const [released] = await Promise.allSettled([list.stop(), tokenExchanges(config).stop()]);
      await listener.stop();
      if (released.status === "rejected") throw released.reason;
    },
  };
}

/** Binds the listener. If that fails, the services are released. */
async function openListener(
  services: ServerServices,
  list: ServiceList,
  dispatch: Dispatcher,
): Promise<ListenerHandle> {
  const { resumeInterruptedTasks, readOnly, host: hostname, port } = services.config;
  try {
    if (resumeInterruptedTasks && !readOnly) await resumeTasks(services, list, dispatch);
    return await serve({ hostname, port, fetch: dispatch, idleTimeout: KEEP_ALIVE_SECONDS });
  } catch (failure) {
    captureServerException(failure, { method: "START", route: "startServer" });
    await list.stop().catch(() => {});
    throw failure;
  }
}

/**
 * Renews the engine's entries of managed connections. These name this server's port and a bearer, which both change
 * with each start. If a person has to open the password store first, the start goes on, and the engine gets the entries
 * later.
 */
async function renewManagedMcpEntries({ config, logger, engineMcpState }: ServerServices): Promise<void> {
  let isLate = false;
  const renewal = endCutOffStarts(config)
    .then(async () => {
      if (isLate) await renewManagedEntries(config, engineMcpState, logger);
      else await reconcileLocalManagedMcpRuntimeEntries(config);
    })
    .catch((error) => {
      const message = "Failed to reconcile TideWell-managed MCP connections during startup.";
      logger.log("warn", message, { error: error instanceof Error ? error.message : "unknown" });
    });
  await Promise.race([renewal, sleep(MANAGED_MCP_MS)]);
  isLate = true;
}

/** Starts task recovery before the listener is bound, so that it sees every prompt. It stops before everything else. */
async function resumeTasks(services: ServerServices, list: ServiceList, dispatch: Dispatcher): Promise<void> {
  const taskRecovery = await createTaskRecovery(services.config, dispatch, () =>
    managedDesktopPolicy(services.config).assert("sync"),
  );
  list.add({ stop: () => taskRecovery.stop() });
  setTaskRecovery(services.config, taskRecovery);
  services.taskRecovery = taskRecovery;
}

function createEngineMounts(services: ServerServices): EngineMounts {
  const { config, tokens, engineV2Preview } = services;
  const policy = managedDesktopPolicy(config);
  const onSessionRemoval = forgetConversations(config, services.logger);
  // Choose the few services that a mount needs: copying all of them for every request would cost more than the mount
  // itself.
  const contextOf = (scope: RequestScope, workspaceId: string, proxyPath: string) => ({
    config,
    tokens,
    taskRecovery: services.taskRecovery,
    onSessionRemoval,
    engineV2Preview,
    scope,
    workspaceId,
    proxyPath,
    /** Checks the organisation's policy and the folder before an allowed request reaches an engine. */
    async assertPolicy(request: Request, facts: EngineRequestFacts) {
      await policy.assertRequest(request, facts);
      if (workspaceId === "") return;
      await settleNewFiles(config, workspaceId, facts);
      if (facts.turn) await requireWorkspaceFolder(config, findWorkspace(config, workspaceId));
    },
  });
  return {
    workspace: (scope, { workspaceId, restPath }) =>
      proxyWorkspaceOpencodeMount(contextOf(scope, workspaceId, restPath)),
    workspaceV2: (scope, { workspaceId, restPath }) =>
      proxyWorkspaceOpencodeV2Mount(contextOf(scope, workspaceId, restPath)),
    unscoped: (scope) =>
      proxyUnscopedOpencodeMount(contextOf(scope, config.workspaces[0]?.id ?? "", scope.url.pathname)),
  };
}
