// Makes the services of one server, and lists what to start and, in reverse, to stop.

import { sleep } from "@tidewell/base/deadline.ts";
import { ServiceList } from "@tidewell/base/service-list.ts";
import { resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { TokenService } from "./core/tokens.ts";
import { UiControlMailbox } from "./core/ui-control.ts";
import {
  clearEngineInstanceReaperForConfig,
  EngineInstanceReaper,
  setEngineInstanceReaperForConfig,
} from "./engine/process/instance-reaper.ts";
import { enginePoolForConfig } from "./engine/process/pool/for-config.ts";
import { setInstanceKeeper } from "./engine/proxy/instance-keeper.ts";
import { setCredentialDelivery } from "./engine/sync/credential-delivery.ts";
import { disposeIdleEngineInstance, engineInstanceHasActiveSessions } from "./engine/sync/idle-instances.ts";
import { mcpKeeper } from "./engine/sync/mcp/mcp-arrival.ts";
import { setMcpRefreshFollower } from "./engine/sync/mcp/mcp-refresh-queue.ts";
import {
  beginEngineMcpServerState,
  type EngineMcpServerState,
  invalidateEngineMcpServerState,
} from "./engine/sync/mcp/mcp-state.ts";
import { removeLeftConfigurations } from "./engine/v2/config-folder.ts";
import { createEngineV2Preview } from "./engine/v2/controller.ts";
import { AbsentMcpServers } from "./mcp/entries/absent-servers.ts";
import { renewManagedEntries } from "./mcp/entries/engine-clients.ts";
import { claimEngineSignIn, noteFirstSignInOwners } from "./mcp/entries/engine-sign-ins.ts";
import { takeGatewayEntries } from "./mcp/managed/gateway-entry.ts";
import { onVaultKeyFound } from "./mcp/managed/vault-key.ts";
import { createServerCloudSkillSync } from "./organisation/cloud/catalogs/native-skills.ts";
import { ConnectionWatch } from "./organisation/cloud/connections/connection-watch.ts";
import { cloudRefreshFollower } from "./organisation/cloud/engine-refresh.ts";
import { finishCloudSignOut } from "./organisation/cloud/sign-out.ts";
import { seedEngineCredentials } from "./organisation/providers/credential-delivery.ts";
import { resetManagedProviderAuthCache } from "./organisation/providers/credential-pass.ts";
import {
  createServerProviderSync,
  startServerProviderSync,
  stopServerProviderSync,
} from "./organisation/providers/server-sync.ts";
import { followOtherServers } from "./other-servers.ts";
import { createServerLogger, type ServerLogger } from "./platform/log/logger.ts";
import { resolveOpencodeDirectory } from "./platform/model/engine-directory.ts";
import type { AskAboutSettings, ServerConfig } from "./platform/model/types.ts";
import { EnvService, setEnvServiceForConfig } from "./platform/store/env-store.ts";
import { noteFirstFiles } from "./routes/resolve.ts";
import type { ServerServices } from "./routes/services.ts";
import { approvalDetails } from "./workspace/changes/approval-details.ts";
import { ApprovalService } from "./workspace/changes/approvals.ts";
import { ReloadEventStore } from "./workspace/changes/reload-events.ts";
import { reloadBaselineRefresher, startReloadWatchers } from "./workspace/changes/reload-watcher.ts";
import { guardFolders } from "./workspace/trust/guard-folders.ts";
import { hostQuestion } from "./workspace/trust/settings-decision.ts";

/** How long the start waits for the watchers, as a drive may not answer. */
const WATCHERS_MS = 1_000;

export interface CreatedServices {
  services: ServerServices;
  /** The parts to start once the listener is bound. */
  list: ServiceList;
}

/**
 * Making and starting are separate: most parts act only once list.start() runs, but the reload
 * watchers, the folder guard and the listener for env changes take hold right here. If the port
 * can't be bound, openListener calls list.stop() although list.start() never ran, so whatever
 * takes hold here needs a stop that works without a start. The order of the add calls matters, as
 * it sets both sequences.
 */
export function createServices(
  config: ServerConfig,
  { isReady, onWorkspacesChanged }: { isReady: () => boolean; onWorkspacesChanged: () => void },
): CreatedServices {
  const list = new ServiceList();
  const logger = createServerLogger(config);
  const env = new EnvService({ warn: (message) => logger.log("warn", message) });
  setEnvServiceForConfig(config, env);
  const reloadEvents = new ReloadEventStore();

  const watchers = startReloadWatchers({ config, reloadEvents, logger });
  // Registered under this config, so that code which holds only the config can reach these
  // watchers. The stop below closes the watchers before it takes the entry out.
  reloadBaselineRefresher.set(config, watchers.refreshWorkspace);
  list.add({
    // Watching has begun with the call above; this only waits for it. When the time runs out
    // first, the start goes on and the watchers carry on by themselves.
    start: () => Promise.race([watchers.begun, sleep(WATCHERS_MS)]),
    stop() {
      watchers.close();
      reloadBaselineRefresher.delete(config);
    },
  });

  // The parts below share this one state object. It is added ahead of them, so in the reversed
  // stop order its invalidation comes after they have been told to stop.
  const engineMcpState = beginEngineMcpServerState(config);
  list.add({ stop: () => invalidateEngineMcpServerState(config, engineMcpState) });

  const absentServers = new AbsentMcpServers(config, engineMcpState);
  list.add({ start: () => absentServers.start(), stop: () => absentServers.stop() });
  // Runs in two cases: when the vault's key is found, and when the list of workspaces changes.
  // Neither caller waits for the renewal.
  const renewEntries = () => void renewManagedEntries(config, engineMcpState, logger);
  onVaultKeyFound(config, renewEntries);

  setMcpRefreshFollower(config, {
    async prepare(workspace) {
      // A failure here is ignored, so the gateway entries are still taken; a failure of that
      // second step does reach whoever called prepare.
      await noteFirstFiles(config, workspace).catch(() => {});
      await takeGatewayEntries(config, workspace.id);
    },
    ...cloudRefreshFollower(config, logger),
  });
  setInstanceKeeper(config, {
    ...mcpKeeper,
    // Stands after the spread, so it wins over a signsIn that mcpKeeper may bring. It ignores the
    // config it is handed and uses the one this server was made with, together with its state.
    signsIn: (_config, workspace, name) => claimEngineSignIn(config, engineMcpState, workspace, name),
  });
  // Neither waited for nor able to fail the start: the promise is dropped and its error swallowed.
  list.add({ start: () => void noteFirstSignInOwners(config).catch(() => {}) });

  const connections = new ConnectionWatch(config, engineMcpState);
  list.add({ start: () => void connections.start(), stop: () => connections.stop() });

  const finishSignOut = () => void finishCloudSignOut(config, engineMcpState).catch(() => {});
  // On a read-only server the entry has no start at all, so an unfinished sign-out is left as it
  // is.
  list.add({ start: config.readOnly ? undefined : finishSignOut });

  setCredentialDelivery(config, seedEngineCredentials);
  // Placed before the provider sync, so that the cache is reset before the sync starts.
  list.add({ start: resetManagedProviderAuthCache });

  const syncOptions = { config, env, engineMcpState, logger };
  const providerSync = createServerProviderSync(syncOptions);
  list.add({
    start: () => startServerProviderSync(providerSync, syncOptions),
    stop: () => stopServerProviderSync(providerSync, config),
  });

  const tokens = new TokenService(config);
  // Read the tokens now: a warning about an unusable file should come at the start, not with the first request.
  list.add({ start: () => void tokens.ensureLoaded() });

  // The guard is set up by this very call; what it returns is the function that ends it.
  list.add({ stop: guardFolders(config) });

  const reaper = createReaper(config, engineMcpState, logger);
  list.add({ start: () => reaper.start(), stop: () => closeReaper(config, reaper) });

  // Only made here, with its start deferred to the list. A failing stop is swallowed, so it can't
  // make the stop of the whole server fail.
  const engineV2Preview = createEngineV2Preview({
    config,
    env,
    createCloudSkills: (options) => createServerCloudSkillSync(config, options),
    deferStart: true,
  });
  list.add({ start: () => engineV2Preview.start(), stop: () => engineV2Preview.stop().catch(() => {}) });
  // Subscribes at once and keeps the unsubscribe function as the stop. Being added after the
  // preview, it is unsubscribed before the preview stops.
  list.add({ stop: env.onChange(() => removeLeftConfigurations(config)) });

  const approvals = new ApprovalService(config.approval);
  hostQuestion.set(config, askHostAboutSettings(approvals));

  // Pass this object on itself, not a copy: resumeTasks sets taskRecovery on it later, and the
  // engine mounts read that field anew for each request.
  const services: ServerServices = {
    config,
    logger,
    tokens,
    approvals,
    uiControl: new UiControlMailbox(),
    reloadEvents,
    env,
    watchers: {
      restart() {
        // Despite the name, the watchers aren't closed and opened again; they are told to follow
        // the changed list. The caller hears of the change last, and may launch an engine for a
        // first workspace then.
        watchers.followList();
        renewEntries();
        onWorkspacesChanged();
      },
    },
    engineMcpState,
    engineV2Preview,
    providerSync,
    isReady,
  };
  // Does nothing until the start replaces it, so a stop without a start is harmless. The list
  // calls it through an arrow function, because handing over the variable itself would fix this
  // first value.
  let stopFollowing = async () => {};
  list.add({
    start() {
      stopFollowing = followOtherServers(services);
    },
    stop: () => stopFollowing(),
  });
  return { services, list };
}

/**
 * Turns the host's answer into three outcomes: true when allowed, false when the reason is
 * "denied", and undefined for a refusal with another reason, which thus doesn't count as the
 * host's no. The effects are shown one per line.
 */
function askHostAboutSettings(approvals: ApprovalService): AskAboutSettings {
  return async ({ workspaceId, path, effects }) => {
    const { allowed, reason } = await approvals.requestApproval({
      workspaceId,
      action: "config.adopt",
      summary: `Use the engine settings of ${path} in all workspaces`,
      details: approvalDetails(effects.map(({ text }) => text).join("\n")),
      paths: [path, resolveGlobalOpencodeConfigPath()],
      actor: { type: "host" },
    });
    return allowed || reason === "denied" ? allowed : undefined;
  };
}

/** Makes the reaper, which disposes of unused instances, but only in an engine that this server launched. */
function createReaper(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
  logger: ServerLogger,
): EngineInstanceReaper {
  const reaper = new EngineInstanceReaper({
    // Looked up on each call, not once, since the engine is launched after the services are made.
    // Without a pool, or with an empty list of workspaces below, the answer is null.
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

function closeReaper(config: ServerConfig, reaper: EngineInstanceReaper): void {
  reaper.close();
  clearEngineInstanceReaperForConfig(config);
}
