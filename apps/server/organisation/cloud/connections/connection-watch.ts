// Follows changes that administrators make to the organisation's connections.
import { isDeepStrictEqual } from "node:util";
import { sleep } from "@tidewell/base/deadline.ts";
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

const INTERVAL_MS = 45_000;

export class ConnectionWatch {
  readonly #config: ServerConfig;
  readonly #engineMcpState: EngineMcpServerState;
  readonly #stopping = new AbortController();

  constructor(config: ServerConfig, engineMcpState: EngineMcpServerState) {
    this.#config = config;
    this.#engineMcpState = engineMcpState;
  }

  /** Looks until the stop. */
  async start(): Promise<void> {
    const { signal } = this.#stopping;
    while (!this.#config.readOnly && !signal.aborted) {
      await sleep(INTERVAL_MS, signal);
      if (!signal.aborted) await this.look().catch(() => {});
    }
  }

  stop(): void {
    this.#stopping.abort();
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
