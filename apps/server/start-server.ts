// One running server: its services, its routes, its listener. The engine belongs to whoever launches it.

import { createDispatcher, type Dispatcher } from "./core/dispatch.ts";
import { TokenService } from "./core/tokens.ts";
import { UiControlMailbox } from "./core/ui-control.ts";
import {
  clearEngineInstanceReaperForConfig,
  EngineInstanceReaper,
  setEngineInstanceReaperForConfig,
} from "./engine/process/instance-reaper.ts";
import { enginePoolForConfig } from "./engine/process/pool/for-config.ts";
import { proxyUnscopedOpencodeMount, proxyWorkspaceOpencodeMount } from "./engine/proxy/mounts.ts";
import { createTaskRecovery, setTaskRecovery, type TaskRecovery } from "./engine/recovery/index.ts";
import { disposeIdleEngineInstance, engineInstanceHasActiveSessions } from "./engine/sync/activity.ts";
import { enqueueWorkspaceMcpRefreshSync } from "./engine/sync/mcp/mcp-refresh-queue.ts";
import {
  beginEngineMcpServerState,
  type EngineMcpServerState,
  invalidateEngineMcpServerState,
} from "./engine/sync/mcp/mcp-state.ts";
import { createEngineV2Preview } from "./engine/v2/controller.ts";
import { proxyWorkspaceOpencodeV2Mount } from "./engine/v2/mount/mount.ts";
import { serve } from "./platform/http/listener.ts";
import { createServerLogger, type ServerLogger } from "./platform/log/logger.ts";
import { captureServerException } from "./platform/log/telemetry.ts";
import { resolveOpencodeDirectory } from "./platform/model/engine-directory.ts";
import type { ServerConfig } from "./platform/model/types.ts";
import { redactManagedRuntimeConfigContent } from "./platform/redaction/redaction.ts";
import { EnvService, setEnvServiceForConfig } from "./platform/store/env-store.ts";
import { createRoutes } from "./routes/index.ts";
import { ApprovalService } from "./workspace/changes/approvals.ts";
import { ReloadEventStore } from "./workspace/changes/reload-events.ts";
import { watchWorkspaces } from "./workspace/changes/reload-watcher.ts";

const KEEP_ALIVE_SECONDS = 120;

export interface ServerHandle {
  /** The port that was bound. */
  port: number;
  /** Marks the server ready, once the engine that its caller has launched serves. */
  completeManagedEngineStartup(): Promise<void>;
  stop(): Promise<void>;
}

export interface StartServerOptions {
  /** The caller launches an engine once the listener is bound; health answers 503 until that is done. */
  deferManagedEngineStartup?: boolean;
}

export async function startServer(
  config: ServerConfig,
  { deferManagedEngineStartup = false }: StartServerOptions = {},
): Promise<ServerHandle> {
  let ready = !deferManagedEngineStartup;
  let stopped = false;

  const logger = createServerLogger(config);
  const tokens = new TokenService(config);
  const env = new EnvService();
  setEnvServiceForConfig(config, env);
  const reloadEvents = new ReloadEventStore();
  const watchers = watchWorkspaces({ config, reloadEvents, logger });
  const engineMcpState = beginEngineMcpServerState(config);
  const reaper = createReaper(config, engineMcpState, logger);
  const engineV2Preview = createEngineV2Preview({ config, env, deferStart: true });
  let taskRecovery: TaskRecovery | undefined;

  /** Everything but the listener, in the order in which it has to go. */
  const releaseServices = async () => {
    await engineV2Preview.stop().catch(() => {});
    reaper.close();
    clearEngineInstanceReaperForConfig(config);
    invalidateEngineMcpServerState(config, engineMcpState);
    watchers.close();
  };

  const routes = createRoutes({
    config,
    env,
    engineMcpState,
    engineV2Preview,
    isReady: () => ready,
    onWorkspacesChanged: () => watchers.restart(),
    syncWorkspaceRuntimeMcp: (_config, workspace) =>
      enqueueWorkspaceMcpRefreshSync(config, engineMcpState, workspace, "workspace_activate"),
  });
  const mountServices = () => ({
    config,
    tokens,
    redactConfiguration: redactManagedRuntimeConfigContent,
    ...(taskRecovery && { taskRecovery }),
  });
  const dispatch: Dispatcher = createDispatcher({
    config,
    logger,
    routes,
    tokens,
    approvals: new ApprovalService(config.approval),
    uiControl: new UiControlMailbox(),
    reloadEvents,
    engineMounts: {
      workspace: (scope, { workspaceId, restPath: proxyPath }) =>
        proxyWorkspaceOpencodeMount({ ...mountServices(), scope, workspaceId, proxyPath }),
      workspaceV2: (scope, { workspaceId, restPath: proxyPath }) =>
        proxyWorkspaceOpencodeV2Mount({ ...mountServices(), engineV2Preview, scope, workspaceId, proxyPath }),
      unscoped: (scope) => proxyUnscopedOpencodeMount({ ...mountServices(), scope }),
    },
  });

  let listener: Awaited<ReturnType<typeof serve>>;
  try {
    if (config.resumeInterruptedTasks && !config.readOnly) {
      taskRecovery = await createTaskRecovery(config, dispatch);
      setTaskRecovery(config, taskRecovery);
    }
    const { host: hostname, port } = config;
    listener = await serve({ hostname, port, fetch: dispatch, idleTimeout: KEEP_ALIVE_SECONDS });
  } catch (failure) {
    await taskRecovery?.stop().catch(() => {});
    captureServerException(failure, { method: "START", route: "startServer" });
    await releaseServices();
    throw failure;
  }
  config.port = listener.port;
  engineV2Preview.start();
  reaper.start();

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
      const recoveryStop = await Promise.allSettled([taskRecovery?.stop()]);
      await releaseServices();
      await listener.stop();
      for (const result of recoveryStop) if (result.status === "rejected") throw result.reason;
    },
  };
}

/** Puts unused instances away, but only of an engine that this server launched. */
function createReaper(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
  logger: ServerLogger,
): EngineInstanceReaper {
  const reaper = new EngineInstanceReaper({
    engineBaseUrl: () => enginePoolForConfig(config)?.primaryUrl() ?? null,
    activeDirectory: () => {
      const active = config.workspaces[0];
      return active ? resolveOpencodeDirectory(active) : null;
    },
    directoryBusy: (instance) => engineInstanceHasActiveSessions(config, instance),
    dispose: (instance) => disposeIdleEngineInstance(config, engineMcpState, instance),
    logger,
  });
  setEngineInstanceReaperForConfig(config, reaper);
  return reaper;
}
