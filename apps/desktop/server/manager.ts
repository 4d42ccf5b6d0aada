// Runs the local server and its engine inside this process.
import { join, resolve } from "node:path";
import { assertAbsolute } from "@tidewell/base/contain.ts";
import { envText, parseFlag } from "@tidewell/base/env.ts";
import { ApiError, errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { readSystemCaCertificates } from "@tidewell/base/system-authorities.ts";
import { nameRuntime } from "@tidewell/base/transports.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { desktopBootstrapPath } from "@tidewell/paths";
import { resolveServerConfig } from "@tidewell/server/core/config.ts";
import { describeStartFailure } from "@tidewell/server/core/start-failure.ts";
import type { EmbeddedServerHandle, EmbeddedServerOptions } from "@tidewell/server/embedded.ts";
import { startEmbeddedServer } from "@tidewell/server/embedded.ts";
import { enginePoolForConfig } from "@tidewell/server/engine/process/pool/for-config.ts";
import { abortAllTasks } from "@tidewell/server/engine/recovery/index.ts";
import { probeWorkspaceActivity } from "@tidewell/server/engine/sync/activity.ts";
import { SERVER_LOG_FILE_ENV } from "@tidewell/server/platform/log/log-file.ts";
import { MISREAD_FOLDER } from "@tidewell/server/platform/model/engine-directory.ts";
import { requireAnsweringFolder } from "@tidewell/server/platform/model/silent-drive.ts";
import type { ServerConfig } from "@tidewell/server/platform/model/types.ts";
import { workspaceIdForPath } from "@tidewell/server/platform/model/workspace-records.ts";
import { EnvService } from "@tidewell/server/platform/store/env-store.ts";
import {
  folderIsGone,
  forgetWorkspaceFolder,
  prepareWorkspaceFolder,
} from "@tidewell/server/workspace/records/folder.ts";
import {
  DESKTOP_POLICY_ENFORCEMENT_ENABLED,
  type DesktopEngineInfo,
  type DesktopServerInfo,
} from "@tidewell/types";
import { processBlankSlateProfile } from "../app/blank-slate-profile.ts";
import type { RuntimeManager, VaultKeyProvider } from "../app/components.ts";
import type { FolderConsent } from "../workspaces/folder-consent.ts";
import { DamagedFile } from "./damaged-file.ts";
import { killOwnEngines, reapLeftEngines } from "./engine-processes.ts";
import { examineEngine, refuseEngineInstallation } from "./engine-program.ts";
import { describeEngine, describeServer, type RunningRuntime } from "./info.ts";
import {
  callServer,
  isHealthy,
  issueOwnerToken,
  localWorkspaces,
  servedPaths,
  serveWorkspaces,
  workspaceIdOf,
} from "./running-server.ts";

export interface RuntimeManagerOptions {
  /** Folder of the profile. */
  userDataPath: string;
  /** Folders to serve when a start names none. */
  listLocalWorkspacePaths(): Promise<string[]>;
  /** Adds a workspace to the person's own list, or removes it, after any program has done so at the server. */
  followFolder(path: string, isWorkspace: boolean): Promise<unknown>;
  /** Asks the person before a folder is opened, before an engine loads it, and before its settings come into force. */
  consent: Pick<FolderConsent, "mayOpen" | "reconsider" | "guard" | "askAboutSettings">;
  /** Absent if the environment gives the key of stored sign-ins. */
  vaultKey?: VaultKeyProvider;
}

export function createRuntimeManager(options: RuntimeManagerOptions): RuntimeManager {
  nameRuntime("desktop-main-node");
  return new InProcessRuntime(options);
}

class InProcessRuntime implements RuntimeManager {
  readonly #options: RuntimeManagerOptions;
  /** Lets starts, switches and stops run one after another. */
  readonly #changes = new KeyedChain();
  /**
   * Lets openings run one after another. They have a chain of their own: a person may take their time with a question,
   * which must not hold up a stop.
   */
  readonly #openings = new KeyedChain();
  readonly #closing = new AbortController();
  readonly #damagedFile = new DamagedFile();
  #running: RunningRuntime | undefined;
  /** Folders that the last server served, the active workspace first. A restart goes back to them. */
  #lastPaths: string[] | undefined;
  #endedLeftEngines = false;
  #disposal: Promise<void> | undefined;

  constructor(options: RuntimeManagerOptions) {
    this.#options = options;
  }

  engineStart(projectDir: string, { workspacePaths }: { workspacePaths?: string[] } = {}) {
    return this.#openings
      .run("", async () => {
        const paths = await this.#workspacePaths(projectDir, workspacePaths);
        const [chosen = ""] = paths;
        await requireAnsweringFolder(chosen);
        // Ask about the chosen folder only. No engine loads anything of the others before the person has turned to
        // them.
        if (!(await this.#options.consent.mayOpen(chosen))) throw new Error(`${chosen} was not opened.`);
        return this.#change(() => this.#serve(paths));
      })
      .catch((error) => {
        const words = describeStartFailure(error, undefined);
        throw words === errorMessage(error) ? error : new Error(words);
      });
  }

  async startForRemotes(): Promise<DesktopEngineInfo | undefined> {
    const { workspaces } = await resolveServerConfig({ workspaces: [], keepsRemotes: true });
    return workspaces.length > 0 ? this.#change(() => this.#serve([])) : undefined;
  }

  engineStop(): Promise<DesktopEngineInfo> {
    return this.#change(() => this.#stop());
  }

  engineRestart(): Promise<DesktopEngineInfo> {
    this.#options.consent.reconsider();
    return this.#change(async () => {
      await this.#clearWay();
      // Start even if the active workspace's folder is gone or its drive hangs, as the others have to go on.
      if (this.#lastPaths) await this.#run(this.#lastPaths);
    });
  }

  async tidewellServerRestart(): Promise<DesktopServerInfo> {
    await this.engineRestart();
    return this.tidewellServerInfo();
  }

  async engineInfo(): Promise<DesktopEngineInfo> {
    return describeEngine(this.#running);
  }

  async tidewellServerInfo(): Promise<DesktopServerInfo> {
    return describeServer(this.#running);
  }

  async runtimeStatus() {
    return { engine: describeEngine(this.#running), tidewellServer: describeServer(this.#running) };
  }

  /** Tells whether the agent works in a folder of this computer. Work on other computers goes on without this app. */
  async isAgentAtWork(): Promise<boolean> {
    const server = this.#running?.server;
    if (!server) return false;
    const probes = localWorkspaces(server).map((one) => probeWorkspaceActivity(server.config, one));
    return (await Promise.all(probes)).some(({ busySessions }) => busySessions > 0);
  }

  async stopAgent(): Promise<void> {
    if (this.#running) await abortAllTasks(this.#running.server.config);
  }

  async damagedFile(): Promise<string | null> {
    return this.#damagedFile.path;
  }

  putDamagedFileAside(): Promise<string> {
    return this.#damagedFile.putAside();
  }

  engineDoctor() {
    return examineEngine();
  }

  async engineInstall() {
    return refuseEngineInstallation();
  }

  async opencodeMcpAuth(projectDir: string, serverName: string) {
    const server = this.#running?.server;
    const id = server && workspaceIdOf(server, projectDir);
    if (!id) throw new Error("The engine does not serve this workspace.");
    const path = `/workspace/${encodeURIComponent(id)}/opencode/mcp/${encodeURIComponent(serverName)}/auth`;
    return callServer(server, "POST", path);
  }

  async assertMayAddWorkspace(): Promise<void> {
    const server = this.#running?.server;
    if (!DESKTOP_POLICY_ENFORCEMENT_ENABLED || !server) return;
    await callServer(server, "POST", "/managed-policy/evaluate", { action: "workspace", input: {} });
  }

  async forgetFolder(path: string): Promise<void> {
    const config = this.#running?.server.config ?? (await resolveServerConfig({ workspaces: [path] }));
    await forgetWorkspaceFolder(config, workspaceIdForPath(path));
  }

  /** Returns empty lists: this app runs no containers, so there are none to remove. */
  async sandboxCleanupTidewellContainers() {
    return { candidates: [], removed: [], errors: [] };
  }

  async prepareFreshRuntime(): Promise<{ reaped: number }> {
    const reaped = await reapLeftEngines();
    if (reaped > 0) this.#endedLeftEngines = true;
    return { reaped };
  }

  systemCaCertificates(): Promise<string[]> {
    return readSystemCaCertificates();
  }

  /**
   * Prepares the folder of the engine's configuration, if that is not the user's own. The server writes the
   * configuration itself before each launch of an engine.
   */
  async ensureVelmoraEngineConfig({ configDir }: { configDir: string }): Promise<void> {
    if (configDir === "") return;
    await ensureDir(configDir);
    process.env.OPENCODE_CONFIG_DIR = configDir;
  }

  renewEngine(): void {
    if (this.#running) enginePoolForConfig(this.#running.server.config)?.renewSoon("variables");
  }

  /** Ends the runtime for good. A start that is under way is cut short, and none follows. */
  dispose(): Promise<void> {
    this.#closing.abort(new Error("Velmora is closing."));
    this.#disposal ??= this.#changes.run("", () => this.#stop());
    return this.#disposal;
  }

  async forceStop(): Promise<void> {
    this.#closing.abort(new Error("Velmora is closing."));
    const pool = this.#running && enginePoolForConfig(this.#running.server.config);
    // Tell the pool first: it would take the killed engine for a crashed one and start another.
    void pool?.disposeAll().catch(() => {});
    await killOwnEngines();
  }

  async #change(step: () => Promise<void>): Promise<DesktopEngineInfo> {
    await this.#changes.run("", () => {
      this.#closing.signal.throwIfAborted();
      return step();
    });
    return describeEngine(this.#running);
  }

  async #workspacePaths(projectDir: string, named: string[] | undefined): Promise<string[]> {
    if (projectDir.trim() === "") throw new Error("projectDir is required");
    assertAbsolute(projectDir.trim());
    const others = named ?? (await this.#options.listLocalWorkspacePaths());
    const paths = [projectDir, ...others].map((path) => path.trim()).filter((path) => path !== "");
    return [...new Set(paths.map((path) => resolve(path)))];
  }

  /** The first folder becomes the active workspace. Without any, the server leads to other computers alone. */
  async #serve(paths: string[]): Promise<void> {
    const running = this.#running;
    const [chosen] = paths;
    if (chosen !== undefined) {
      const config = running?.server.config ?? {
        ...(await resolveServerConfig({ workspaces: [chosen] })),
        // Ask nothing here: the server that is about to start asks itself.
        askAboutSettings: async () => undefined,
      };
      await prepareFolder(config, chosen, (cause) => this.#damagedFile.note(cause));
    }
    if (running && (await isHealthy(running.server))) {
      if (chosen !== undefined) await serveWorkspaces(running.server, paths);
    } else {
      await this.#clearWay();
      await this.#run(paths);
    }
  }

  async #run(paths: string[]): Promise<void> {
    const server = await this.#startServer(paths);
    const ownerToken = await issueOwnerToken(server, `Desktop app, ${this.#options.userDataPath}`);
    this.#running = { server, ownerToken };
  }

  async #startServer(workspaces: string[]): Promise<EmbeddedServerHandle> {
    const { userDataPath, vaultKey, consent, followFolder } = this.#options;
    process.env[SERVER_LOG_FILE_ENV] =
      envText(SERVER_LOG_FILE_ENV) ?? join(userDataPath, "logs", "tidewell-server.log");
    // Name this file: the server reads the organisation's link from it, and doesn't know where the profile is.
    if (process.env.TIDEWELL_DEV_MODE === "1") {
      process.env.TIDEWELL_DESKTOP_BOOTSTRAP_PATH = desktopBootstrapPath({ userDataDir: userDataPath });
    }
    const options: EmbeddedServerOptions = {
      workspaces,
      keepsRemotes: true,
      manageOpencode: true,
      // Read anew for each engine: the search path changes when a slow shell has told it.
      engineVariables: async () => ({
        PATH: process.env.PATH ?? "",
        // The agent's temporary files go with a throw-away profile.
        ...(processBlankSlateProfile && { TMPDIR: processBlankSlateProfile.homePath }),
        ...(await EnvService.readForInjection()),
      }),
      resumeInterruptedTasks: true,
      // Log requests only on demand, as the page sends them all the time.
      logRequests: parseFlag(process.env.TIDEWELL_LOG_REQUESTS) ?? false,
      localManagedMcpVaultKey: vaultKey,
      endedLeftEngines: this.#endedLeftEngines,
      askAboutSettings: consent.askAboutSettings,
      folderGuard: consent.guard,
      onFolderChange: followFolder,
      signal: this.#closing.signal,
    };
    // Try the configured port first: sign-ins to MCP servers are registered with an address that holds it.
    const server = await startEmbeddedServer(options)
      .catch((error) => {
        if (errorCode(error) !== "EADDRINUSE") throw error;
        return startEmbeddedServer({ ...options, port: 0 });
      })
      .catch(async (error) => {
        this.#damagedFile.note(error);
        const words = describeStartFailure(error, await resolveServerConfig(options));
        throw new Error(isOwnFault(error) ? `Velmora's server has a fault and can't start: ${words}` : words);
      });
    this.#damagedFile.note();
    this.#endedLeftEngines = false;
    return server;
  }

  /** Stops the last server. One that hangs must not keep the next one from starting. */
  async #clearWay(): Promise<void> {
    await this.#stop().catch((error) => {
      console.warn("[runtime] the last server did not stop in order", error);
    });
  }

  async #stop(): Promise<void> {
    if (!this.#running) return;
    const { server } = this.#running;
    this.#lastPaths = servedPaths(server);
    try {
      await server.stop();
    } finally {
      this.#running = undefined;
    }
  }
}

/**
 * Tells whether a failure is a fault of this version. Failures that come from a file or an address have a code or a
 * cause.
 */
function isOwnFault(failure: unknown): boolean {
  const isMistake = failure instanceof TypeError || failure instanceof ReferenceError;
  return isMistake && errorCode(failure) === undefined && failure.cause === undefined;
}

async function prepareFolder(
  config: ServerConfig,
  path: string,
  noteFailure: (cause: unknown) => void,
): Promise<void> {
  await prepareWorkspaceFolder(config, { id: workspaceIdForPath(path), path }).catch((cause) => {
    noteFailure(cause);
    // Keep the folder in the list, where the page tells why nothing can be done in it.
    if (errorCode(cause) === MISREAD_FOLDER) return;
    const { fsCode } = ensurePlainObject(cause instanceof ApiError && cause.details);
    const failure = fsCode ? Object.assign(new Error(folderIsGone(path)), { code: fsCode, path }) : cause;
    const facts = { code: "workspace_inaccessible", workspacePath: path };
    throw Object.assign(new Error(describeStartFailure(failure, undefined)), facts);
  });
}
