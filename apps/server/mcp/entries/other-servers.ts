// Several servers of one user have the MCP servers of workspaces in common. What another one adds, changes or removes
// reaches the engine of this one as well.
import { type FSWatcher, watch } from "node:fs";
import { basename, dirname } from "node:path";
import { errorMessage } from "@tidewell/base/errors.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import {
  readRuntimeMcpConfigRevisions,
  readRuntimeOpencodeConfig,
  runtimeDbPath,
} from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { isManagedGatewayRuntimeEntry } from "../managed/gateway-entry.ts";
import { dropMcpClient, pushMcpEntry } from "./engine-clients.ts";

/** The database changes several times in a row. */
const PAUSE_MS = 200;

interface SeenEntry {
  /** Undefined for one that was removed. */
  text: string | undefined;
  /** Of this server's own last change. */
  revision: number | null;
}

export class OtherServersEntries {
  readonly #config: ServerConfig;
  readonly #engineMcpState: EngineMcpServerState;
  /** By workspace and name. */
  readonly #seen = new Map<string, Map<string, SeenEntry>>();
  #watcher: FSWatcher | undefined;
  #timer: NodeJS.Timeout | undefined;
  #looking: Promise<unknown> = Promise.resolve();

  constructor(config: ServerConfig, engineMcpState: EngineMcpServerState) {
    this.#config = config;
    this.#engineMcpState = engineMcpState;
  }

  async start(logger: ServerLogger): Promise<void> {
    const path = runtimeDbPath(this.#config);
    try {
      await ensureDir(dirname(path), 0o700);
      // The file may not be there yet.
      this.#watcher = watch(dirname(path), { persistent: false }, (_event, name) => {
        if (name === null || name === basename(path)) this.#lookSoon();
      });
      this.#watcher.on("error", () => this.#watcher?.close());
      for (const workspace of this.#config.workspaces) await this.#findForeignChanges(workspace);
    } catch (error) {
      logger.log("warn", "MCP servers that other servers add reach the engine at its next reload only.", {
        "watcher.failure": errorMessage(error),
      });
    }
  }

  /** Waits for a look that is under way, which ends early once the state of the engine's MCP servers is invalid. */
  async stop(): Promise<void> {
    this.#watcher?.close();
    clearTimeout(this.#timer);
    await this.#looking;
  }

  #lookSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#looking = this.#looking.then(() => this.#follow()).catch(() => {});
    }, PAUSE_MS).unref();
  }

  async #follow(): Promise<void> {
    const { signal } = this.#engineMcpState.stopping;
    for (const workspace of [...this.#config.workspaces]) {
      for (const [name, entry] of await this.#findForeignChanges(workspace)) {
        if (signal.aborted) return;
        const target = [this.#config, this.#engineMcpState, workspace, name] as const;
        if (entry === undefined) await dropMcpClient(...target);
        // Gateway entries are left out: they lead to the server that wrote them.
        else if (!isManagedGatewayRuntimeEntry(entry)) await pushMcpEntry(...target);
      }
    }
  }

  /** Since the last look. This server's own changes have reached its engine already. */
  async #findForeignChanges({ id }: WorkspaceInfo): Promise<[name: string, entry: unknown][]> {
    const entries = new Map(Object.entries(runtimeMcpMap(await readRuntimeOpencodeConfig(this.#config, id))));
    const seen = this.#seen.get(id) ?? new Map<string, SeenEntry>();
    this.#seen.set(id, seen);
    return [...new Set([...seen.keys(), ...entries.keys()])].flatMap((name) => {
      const entry = entries.get(name);
      const before = seen.get(name);
      const [, revision] = readRuntimeMcpConfigRevisions(this.#config, id, name);
      const now = { text: JSON.stringify(entry), revision };
      seen.set(name, now);
      const isForeign = now.text !== before?.text && revision === (before?.revision ?? null);
      return isForeign ? [[name, entry]] : [];
    });
  }
}
