// Follows changes that administrators make to the organisation's connections.
import { isDeepStrictEqual } from "node:util";
import { envNumber } from "@tidewell/base/env.ts";
import type { EngineMcpServerState } from "../../../engine/sync/mcp/mcp-state.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { reconcileConnectMcpCatalog, registerInBackground } from "../delivery.ts";
import { readPersistedDesiredConfig } from "../entry/desired-state.ts";
import { missingPrerequisite } from "../health/health.ts";
import { readTideWellConnectMcpAppHostAuthorization } from "./app-host-credential.ts";
import {
  type ConnectMcpServerIndex,
  readTideWellConnectMcpServerIndexWithDiagnostics,
} from "./connection-index.ts";
import { readTideWellConnectMcpAppHostCatalog } from "./connections.ts";

const DEFAULT_INTERVAL_MS = 45_000;

export class ConnectionWatch {
  readonly #config: ServerConfig;
  readonly #engineMcpState: EngineMcpServerState;
  #timer: NodeJS.Timeout | undefined;

  constructor(config: ServerConfig, engineMcpState: EngineMcpServerState) {
    this.#config = config;
    this.#engineMcpState = engineMcpState;
  }

  start(): void {
    if (this.#config.readOnly) return;
    const pauseMs = envNumber("TIDEWELL_CONNECTION_WATCH_INTERVAL_MS", DEFAULT_INTERVAL_MS);
    const next = () => {
      this.#timer = setTimeout(
        () =>
          void this.look()
            .catch(() => {})
            .then(next),
        pauseMs,
      ).unref();
    };
    next();
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  /** Compares the connections of each workspace. If they are the same, no engine is asked. */
  async look(): Promise<void> {
    const answers = new Map<string, Promise<ConnectMcpServerIndex | null>>();
    for (const workspace of this.#config.workspaces) await this.#follow(workspace, answers);
  }

  /** Updates one workspace. `answers` holds the cloud's answers, as most workspaces share a credential. */
  async #follow(
    workspace: WorkspaceInfo,
    answers: Map<string, Promise<ConnectMcpServerIndex | null>>,
  ): Promise<void> {
    const config = this.#config;
    const entry = await readPersistedDesiredConfig(config, workspace.id);
    if (!entry || entry.enabled === false || missingPrerequisite(config, workspace)) return;
    const credential = await readTideWellConnectMcpAppHostAuthorization(config, workspace.id, entry.url);
    const key = JSON.stringify([entry.url, credential]);
    const ask = async () => (await readTideWellConnectMcpServerIndexWithDiagnostics(entry, credential)).index;
    const answer = answers.get(key) ?? ask();
    answers.set(key, answer);
    const index = await answer;
    // Keep the connections if the index could not be read.
    if (!index) return;
    const known = await readTideWellConnectMcpAppHostCatalog(config, workspace.id);
    if (isDeepStrictEqual(index, known)) return;
    const target = { config, workspace, engineMcpState: this.#engineMcpState };
    registerInBackground(target, (await reconcileConnectMcpCatalog(target, entry)).directNames);
  }
}
