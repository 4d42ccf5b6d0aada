// Disposes of engine instances that nobody has used for a while. The engine keeps an instance for every folder it has
// served. The process and the other instances go on. A new instance lacks the state that the server had sent to the old
// one, so `noteUsed` reports the first use after an eviction.
import { MAX_TIMER_MS } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

export interface EngineInstanceUse {
  directory: string;
  workspaceId: string;
  engineBaseUrl: string;
}

export interface EngineInstanceEntry extends EngineInstanceUse {
  lastUsedAt: number;
  /** The number of open event streams. Each means that a client is watching the workspace. */
  streamHolds: number;
}

export interface EngineInstanceReaperHooks {
  /** The address of the engine process that this server owns. Without one, nothing is disposed of. */
  engineBaseUrl(): string | null | undefined;
  activeDirectory(): string | null | undefined;
  /**
   * Whether work is running in the folder. Throws when that can't be read. The question must not count as a use itself.
   */
  directoryBusy(entry: EngineInstanceEntry): Promise<boolean>;
  /** Disposes of the instance. Throws unless the engine confirms. */
  dispose(entry: EngineInstanceEntry): Promise<unknown>;
  logger?: ServerLogger;
  now?(): number;
}

const reapers = perConfig<EngineInstanceReaper>();

export function engineInstanceReaperForConfig(config: ServerConfig): EngineInstanceReaper | undefined {
  return reapers.get(config);
}

export function setEngineInstanceReaperForConfig(config: ServerConfig, reaper: EngineInstanceReaper): void {
  reapers.set(config, reaper);
}

export function clearEngineInstanceReaperForConfig(config: ServerConfig): void {
  reapers.delete(config);
}

/** Returns how long an instance may be unused. 0 switches eviction off. */
export function engineInstanceIdleTtlMs(): number {
  return envNumber("TIDEWELL_ENGINE_INSTANCE_IDLE_TTL_MS", 900_000, { allowZero: true });
}

function sweepIntervalMs(): number {
  return Math.min(envNumber("TIDEWELL_ENGINE_INSTANCE_SWEEP_MS", 60_000), MAX_TIMER_MS);
}

export class EngineInstanceReaper {
  readonly #hooks: EngineInstanceReaperHooks;
  readonly #instances = new Map<string, EngineInstanceEntry>();
  readonly #evictedWorkspaceIds = new Set<string>();
  #sweepTimer: NodeJS.Timeout | undefined;
  #sweeping = false;
  #closed = false;

  constructor(hooks: EngineInstanceReaperHooks) {
    this.#hooks = hooks;
  }

  /**
   * Notes a use. Returns true if the workspace's instance was evicted or lost since the last one: the server must then
   * send its state again.
   */
  noteUsed(use: EngineInstanceUse): boolean {
    if (this.#closed) return false;
    this.#touch(use);
    return this.#evictedWorkspaceIds.delete(use.workspaceId);
  }

  /** Notes that other code has disposed of the workspace's instance. */
  noteLost(workspaceId: string): void {
    if (!this.#closed) this.#evictedWorkspaceIds.add(workspaceId);
  }

  /** Keeps the instance until the returned function is called. */
  holdStream(use: EngineInstanceUse): () => void {
    if (this.#closed) return () => {};
    const entry = this.#touch(use);
    entry.streamHolds += 1;
    let released = false;
    return () => {
      if (released) return;
      released = true;
      entry.streamHolds -= 1;
      entry.lastUsedAt = this.#now();
    };
  }

  snapshot(): EngineInstanceEntry[] {
    return [...this.#instances.values()].map((entry) => ({ ...entry }));
  }

  start(): void {
    if (this.#closed || this.#sweepTimer) return;
    this.#sweepTimer = setInterval(() => {
      this.sweep().catch(() => {});
    }, sweepIntervalMs()).unref();
  }

  close(): void {
    this.#closed = true;
    clearInterval(this.#sweepTimer);
    this.#instances.clear();
    this.#evictedWorkspaceIds.clear();
  }

  /** Disposes of every instance that was idle for too long, and returns their number. */
  async sweep(): Promise<number> {
    if (this.#closed || this.#sweeping) return 0;
    const ttlMs = engineInstanceIdleTtlMs();
    const engineBaseUrl = this.#hooks.engineBaseUrl();
    if (ttlMs === 0 || !engineBaseUrl) return 0;
    this.#sweeping = true;
    try {
      const activeDirectory = this.#hooks.activeDirectory();
      let evicted = 0;
      for (const entry of [...this.#instances.values()]) {
        if (this.#closed) break;
        if (entry.engineBaseUrl !== engineBaseUrl) this.#forget(entry);
        else if (entry.directory === activeDirectory) entry.lastUsedAt = this.#now();
        else if ((await this.#isIdle(entry, ttlMs)) && (await this.#evict(entry))) evicted += 1;
      }
      return evicted;
    } finally {
      this.#sweeping = false;
    }
  }

  #touch(use: EngineInstanceUse): EngineInstanceEntry {
    const { directory, workspaceId, engineBaseUrl } = use;
    const known = this.#instances.get(directory);
    if (known?.engineBaseUrl === engineBaseUrl) {
      known.workspaceId = workspaceId;
      known.lastUsedAt = this.#now();
      return known;
    }
    // Begin without streams: those on an earlier engine process have ended with it.
    const entry = { directory, workspaceId, engineBaseUrl, lastUsedAt: this.#now(), streamHolds: 0 };
    this.#instances.set(directory, entry);
    return entry;
  }

  async #isIdle(entry: EngineInstanceEntry, ttlMs: number): Promise<boolean> {
    const unused = () => entry.streamHolds === 0 && this.#now() - entry.lastUsedAt >= ttlMs;
    if (!unused()) return false;
    try {
      if (await this.#hooks.directoryBusy(entry)) {
        entry.lastUsedAt = this.#now();
        return false;
      }
    } catch (error) {
      this.#warn("Engine instance activity probe failed; the instance stays.", entry, error);
      return false;
    }
    // Check again, as a client may have come back while the engine was asked.
    return unused() && !this.#closed && this.#instances.get(entry.directory) === entry;
  }

  async #evict(entry: EngineInstanceEntry): Promise<boolean> {
    try {
      await this.#hooks.dispose(entry);
    } catch (error) {
      this.#warn("Idle engine instance dispose failed; it will be retried.", entry, error);
      return false;
    }
    if (this.#closed) return true;
    // Keep the entry if a stream was opened meanwhile, as the stream belongs to the new instance.
    if (entry.streamHolds === 0) this.#forget(entry);
    this.#evictedWorkspaceIds.add(entry.workspaceId);
    this.#hooks.logger?.log("info", "Evicted an idle engine instance.", {
      ...describe(entry),
      "engine.instance.idle_ms": this.#now() - entry.lastUsedAt,
    });
    return true;
  }

  /** Removes the entry, unless an instance of another engine has replaced it. */
  #forget(entry: EngineInstanceEntry): void {
    if (this.#instances.get(entry.directory) === entry) this.#instances.delete(entry.directory);
  }

  #now(): number {
    return this.#hooks.now?.() ?? Date.now();
  }

  #warn(message: string, entry: EngineInstanceEntry, error: unknown): void {
    this.#hooks.logger?.log("warn", message, { ...describe(entry), "error.message": errorMessage(error) });
  }
}

function describe(entry: EngineInstanceEntry): Record<string, string> {
  return {
    "engine.instance.directory": entry.directory,
    "engine.instance.workspace_id": entry.workspaceId,
  };
}
