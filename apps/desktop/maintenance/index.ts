// The fresh start of the app, and its place in the Linux desktop.
import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { resolveServerConfig } from "@tidewell/server/core/config.ts";
import { engineRegistryFilePath } from "@tidewell/server/engine/process/registry.ts";
import { requireAnsweringFolder } from "@tidewell/server/platform/model/silent-drive.ts";
import type { RuntimeManager, WorkspaceStore } from "../app/components.ts";
import type { Identity } from "../app/identity.ts";
import type { Installation } from "../app/installation.ts";
import type { CommandHandlers } from "../bridge/command-table.ts";
import { findOtherServers } from "../server/engine-processes.ts";
import { type App, type Desk, openPartition } from "../shell/index.ts";
import { appImageOf, createLinuxDesktopIntegration } from "./linux-desktop-integration/integration.ts";
import { tellOfMissingPrograms } from "./missing-programs.ts";
import { executeNukeFreshStart, type NukeServices } from "./nuke/nuke.ts";
import { runPendingNukeCleanup } from "./nuke/pending.ts";
import { buildNukeManifest, resolveNukePlan } from "./nuke/plan.ts";
import { createWorkerSchedule } from "./nuke/schedule-worker.ts";
import type { NukeInput } from "./nuke/surroundings.ts";

export interface MaintenanceNeeds {
  app: App;
  desk: Pick<Desk, "messageBox">;
  identity: Pick<Identity, "appName" | "distribution" | "launch">;
  installation: Pick<Installation, "rootPath" | "programFolder">;
  workspaceStore: Pick<WorkspaceStore, "listLocalWorkspacePaths">;
  runtimeManager: RuntimeManager;
  uiControl: NukeServices["uiControlServer"];
  brand: Pick<NukeServices, "removeWindowsBrandShortcut">;
}

type MaintenanceCommand =
  | "nukeTidewellAndOpencodeConfigPreview"
  | "nukeTidewellAndOpencodeConfigAndExit"
  | "desktopIntegrationStatus"
  | "desktopIntegrationInstall"
  | "desktopIntegrationRemove";

const PROMPT_MS = 500;

export function createMaintenance(needs: MaintenanceNeeds) {
  const { app, desk, identity, installation, workspaceStore, runtimeManager, uiControl, brand } = needs;
  const { env, platform } = process;
  const appImage = appImageOf({ app, env, platform });
  const integration = createLinuxDesktopIntegration({
    app,
    desk,
    appName: identity.appName,
    distribution: identity.distribution.flavor,
    isThrowAway: identity.launch.enabled,
    resourcesPath: installation.rootPath,
  });
  const inputFor = async (options?: unknown): Promise<NukeInput> => ({
    env,
    homedir: homedir(),
    platform,
    userDataPath: app.path("userData"),
    workspacePaths: [...(await workspaceStore.listLocalWorkspacePaths()), ...(await servedWorkspacePaths())],
    preserveBootstrap: ensurePlainObject(options).preserveBootstrap !== false,
  });
  /**
   * Does the same as `inputFor`, but fails if the drive of a workspace doesn't answer. A fresh start has to look into
   * each workspace's folder, so that it deletes nothing there.
   */
  const freshStartInput = async (options: unknown): Promise<NukeInput> => {
    const input = await inputFor(options);
    await Promise.all((input.workspacePaths ?? []).map(requireAnsweringFolder));
    return input;
  };
  const scheduleWorker = createWorkerSchedule({
    workerScript: join(installation.programFolder, "nuke-worker.js"),
    appImage,
    env: app.startEnvironment,
  });
  const services: NukeServices = {
    runtimeManager,
    uiControlServer: uiControl,
    removeWindowsBrandShortcut: brand.removeWindowsBrandShortcut,
    clearPartition: (name) => openPartition(name === "default" ? "app" : name, app).clear(),
    async scheduleCleanupWorker(input, plan) {
      // A throw-away profile is deleted as a whole by its own clean-up. A second clean-up would hinder that one.
      if (identity.launch.enabled) await rm(plan.pendingPath, { force: true });
      return scheduleWorker(input, plan);
    },
    leave({ relaunch }) {
      if (relaunch) app.relaunch();
      app.quit();
    },
  };
  const missingProgramsPath = join(app.path("userData"), "missing-programs.json");
  let freshStart: ReturnType<typeof executeNukeFreshStart> | undefined;
  const commands: CommandHandlers<MaintenanceCommand> = {
    nukeTidewellAndOpencodeConfigPreview: async (_, options) =>
      buildNukeManifest(await freshStartInput(options)),
    nukeTidewellAndOpencodeConfigAndExit(_, options) {
      freshStart ??= freshStartInput(options)
        .then(async (input) => {
          await assertNobodyElseWorks(input);
          return executeNukeFreshStart(services, input);
        })
        .catch((error) => {
          freshStart = undefined;
          throw error;
        });
      return freshStart;
    },
    desktopIntegrationStatus: () => integration.getStatus(),
    desktopIntegrationInstall: (_, options) =>
      integration.install({ useExternalLauncher: ensurePlainObject(options).useExternalLauncher === true }),
    desktopIntegrationRemove: () => integration.remove(),
  };

  return {
    commands,
    /** Finishes an earlier fresh start, before anything of the profile is in use. */
    async finishFreshStart(): Promise<void> {
      const cleanup = await runPendingNukeCleanup(await inputFor(), { since: "reset" });
      for (const { path, message } of cleanup.errors)
        console.warn(`[nuke] ${path} is still there: ${message}`);
    },
    /** Offers a launcher, once the main window stands. */
    promptForIntegration(): void {
      if (identity.launch.enabled) return;
      setTimeout(() => {
        integration
          .maybePrompt()
          .then(() => (app.headless ? undefined : tellOfMissingPrograms(desk, missingProgramsPath)))
          .catch((error) => console.warn("[maintenance] prompt failed", error));
      }, PROMPT_MS).unref();
    },
  };
}

/** Refuses while another server runs: it would go on with files that are gone, and lose what it writes. */
async function assertNobodyElseWorks(input: NukeInput): Promise<void> {
  const config = await resolveServerConfig({ workspaces: [] }).catch(() => undefined);
  // A broken configuration is a reason for a fresh start, so it must not prevent one.
  if (!config) return;
  const { scopeToProfile, manifest } = resolveNukePlan(input);
  if (scopeToProfile && !manifest.deletePaths.includes(engineRegistryFilePath(config))) return;
  const [other] = await findOtherServers();
  if (other === undefined) return;
  throw new Error(`Another server or app works with the same files (process ${other}). End it first.`);
}

/** Lists the server's workspaces: other programs add some, too. */
async function servedWorkspacePaths(): Promise<string[]> {
  const { workspaces } = await resolveServerConfig({ workspaces: [] }).catch(() => ({ workspaces: [] }));
  return workspaces.filter(({ workspaceType }) => workspaceType === "local").map(({ path }) => path);
}
