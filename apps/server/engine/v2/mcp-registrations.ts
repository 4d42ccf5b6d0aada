// Keeps the engine's MCP connections in each workspace folder equal to the managed configuration. Only connections that
// were registered here are ever removed.
import { sleep } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import { isPluginEntry } from "../../platform/model/mcp-entry-origin.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  isEngineGlobalRuntimeConfigId,
  readEffectiveRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import type { EngineV2Answer, EngineV2Request, ManagedEngineV2Handle } from "./launcher.ts";
import { mapRuntimeMcpToV2 } from "./mcp.ts";

const REMOVAL_TIMEOUT_MS = 15_000;
const REGISTRATION_TIMEOUT_MS = 30_000;
/** A shorter limit for an entry that failed before, as every prompt tries it again. */
const REPEATED_REGISTRATION_TIMEOUT_MS = 2000;
const STATUS_TIMEOUT_MS = 5000;
const STATUS_INTERVAL_MS = 100;
const SETTLE_TIMEOUT_MS = 30_000;
/**
 * How long to wait for new tools. The engine collects its notices of changed tools for 100 ms, and an earlier prompt
 * would not get the tools.
 */
const TOOL_REFRESH_MS = 250;

const NO_VALUES: ReadonlyMap<string, string> = new Map();

export interface McpRegistrationsOptions {
  engine: Pick<ManagedEngineV2Handle, "fetchJson">;
  config: ServerConfig;
  env?: EnvService;
  /** Reports entries that the engine can't use, or not yet. */
  warn: (message: string) => void;
  /** Ends every wait. */
  signal: AbortSignal;
}

interface Registration {
  /** The JSON text of the entry that was sent. */
  text: string;
  /** False as long as the engine's answer to the entry is unknown. */
  isAccepted: boolean;
}

interface Location {
  directory: string;
  workspaceId: string;
  /** The sent entries, by name. */
  sent: Map<string, Registration>;
  /**
   * A reconciliation that has not begun. Further callers share it, as it will read the configuration only when it
   * begins.
   */
  next?: Promise<void>;
}

export class McpRegistrations {
  readonly #options: McpRegistrationsOptions;
  readonly #locations = new Map<string, Location>();
  readonly #chain = new KeyedChain();

  constructor(options: McpRegistrationsOptions) {
    this.#options = options;
  }

  /** Whether the engine ever got this folder's entries. From then on they follow the configuration. */
  knows(directory: string): boolean {
    return this.#locations.has(directory);
  }

  /**
   * Resolves when the engine can use the entries. An entry that it can't use causes a warning only. Rejects if the
   * engine may still have an entry that must be gone. Sends nothing when nothing has changed.
   */
  sync(workspaceId: string, directory: string): Promise<void> {
    const location: Location = this.#locations.get(directory) ?? { directory, workspaceId, sent: new Map() };
    location.workspaceId = workspaceId;
    this.#locations.set(directory, location);
    location.next ??= this.#chain.run(directory, () => {
      location.next = undefined;
      return this.#reconcile(location);
    });
    return location.next;
  }

  /**
   * Updates the folders after a change of a managed configuration, either of one workspace or of the one that all
   * share.
   */
  async syncChanged(changedId: string): Promise<void> {
    const changed = [...this.#locations.values()].filter(
      ({ workspaceId }) => workspaceId === changedId || isEngineGlobalRuntimeConfigId(changedId),
    );
    await Promise.all(changed.map(({ workspaceId, directory }) => this.sync(workspaceId, directory)));
  }

  async #reconcile(location: Location): Promise<void> {
    const { sent } = location;
    const { signal } = this.#options;
    const desired = await this.#desiredEntries(location.workspaceId);
    const outdated = [...sent].flatMap(([name, { text }]) => (desired.get(name) === text ? [] : [name]));
    // Remove outdated entries first: the agent must not begin with a revoked tool or an old credential.
    await this.#removeAll(location, outdated);

    const missing = [...desired].filter(([name]) => !sent.get(name)?.isAccepted);
    if (outdated.length === 0 && missing.length === 0) return;
    const settleBy = performance.now() + SETTLE_TIMEOUT_MS;
    await Promise.all(missing.map(([name, text]) => this.#register(location, name, text)));
    const accepted = missing.flatMap(([name]) => (sent.get(name)?.isAccepted ? [name] : []));
    await this.#untilSettled(location, accepted, settleBy);
    signal.throwIfAborted();
  }

  /** Returns the entries that the engine should have, as JSON text by name. */
  async #desiredEntries(workspaceId: string): Promise<Map<string, string>> {
    const { config, env } = this.#options;
    const runtime = await readEffectiveRuntimeOpencodeConfig(config, workspaceId);
    const values = (await env?.usableValues()) ?? new Map();
    const entries = [runtimeMcpMap(runtime), ensurePlainObject(config.builtinMcp)].flatMap((map) =>
      Object.entries(map),
    );
    const desired = new Map<string, string>();
    for (const [name, value] of entries) {
      const entry = mapRuntimeMcpToV2(value);
      const texts = isPluginEntry(value) ? NO_VALUES : values;
      if (entry) desired.set(name, JSON.stringify(expandPlaceholders(entry, texts)));
    }
    return desired;
  }

  /** Removes entries. All removals are tried, even if some fail. The next attempt repeats the failed ones. */
  async #removeAll(location: Location, names: string[]): Promise<void> {
    const removals = await Promise.allSettled(names.map((name) => this.#remove(location, name)));
    for (const removal of removals) if (removal.status === "rejected") throw removal.reason;
  }

  async #remove(location: Location, name: string): Promise<void> {
    const { status } = await this.#send(location, name, { method: "DELETE", timeoutMs: REMOVAL_TIMEOUT_MS });
    if (status !== 204 && status !== 404) throw new Error(`OpenCode v2 MCP removal failed (${status})`);
    location.sent.delete(name);
  }

  async #register(location: Location, name: string, text: string): Promise<void> {
    const timeoutMs = location.sent.has(name) ? REPEATED_REGISTRATION_TIMEOUT_MS : REGISTRATION_TIMEOUT_MS;
    const registration = { text, isAccepted: false };
    location.sent.set(name, registration);
    try {
      const request = { method: "PUT", body: { config: JSON.parse(text) }, timeoutMs };
      const { status } = await this.#send(location, name, request);
      if (status !== 204) throw new Error(`OpenCode v2 MCP registration failed (${status})`);
      registration.isAccepted = true;
    } catch (error) {
      this.#options.warn(`${name}: ${errorMessage(error)}`);
    }
  }

  #send({ directory }: Location, name: string, request: EngineV2Request): Promise<EngineV2Answer> {
    const { engine, signal } = this.#options;
    const path = `/api/experimental/mcp/${encodeURIComponent(name)}`;
    return engine.fetchJson(path, { ...request, directory, signal });
  }

  async #untilSettled({ directory }: Location, names: string[], settleBy: number): Promise<void> {
    const { signal, warn } = this.#options;
    try {
      let pending = names;
      while (pending.length > 0 && !signal.aborted) {
        pending = pendingNames(await this.#readStatuses(directory), pending);
        if (pending.length > 0 && performance.now() >= settleBy) {
          warn(`${pending.join(", ")}: OpenCode v2 MCP connections did not settle`);
          break;
        }
        if (pending.length > 0) await sleep(STATUS_INTERVAL_MS, signal);
      }
    } catch (error) {
      warn(errorMessage(error));
    }
    await sleep(TOOL_REFRESH_MS, signal);
  }

  async #readStatuses(directory: string): Promise<unknown[]> {
    const { engine, signal } = this.#options;
    const read = { directory, timeoutMs: STATUS_TIMEOUT_MS, signal };
    const { status, json } = await engine.fetchJson("/api/mcp", read);
    if (status === 200 && isRecord(json) && Array.isArray(json.data)) return json.data;
    throw new Error("OpenCode v2 MCP status is unavailable");
  }
}

function pendingNames(statuses: unknown[], names: string[]): string[] {
  const settled = statuses.flatMap((entry) => {
    if (!isRecord(entry) || !isRecord(entry.status) || entry.status.status === "pending") return [];
    return [entry.name];
  });
  return names.filter((name) => !settled.includes(name));
}

/**
 * Replaces placeholders by stored values, as the engine doesn't do that. A name without a stored value stays as
 * written.
 */
function expandPlaceholders(value: unknown, values: ReadonlyMap<string, string>): unknown {
  if (typeof value === "string") {
    return value.replace(/\{env:(\w+)\}/g, (placeholder, name) => values.get(name) ?? placeholder);
  }
  if (Array.isArray(value)) return value.map((item) => expandPlaceholders(item, values));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, expandPlaceholders(member, values)]),
  );
}
