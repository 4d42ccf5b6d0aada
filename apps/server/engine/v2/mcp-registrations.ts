// Keeps the engine's MCP connections of each workspace folder as the managed configuration has them. Only what
// was registered here is ever removed.
import { sleep } from "../../platform/base/deadline.ts";
import { KeyedChain } from "../../platform/base/keyed-chain.ts";
import { ensurePlainObject, isRecord } from "../../platform/base/util.ts";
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
const STATUS_TIMEOUT_MS = 5000;
const STATUS_INTERVAL_MS = 100;
const SETTLE_TIMEOUT_MS = 30_000;
/** The engine gathers its notices of changed tools for 100 ms; a prompt before that would not see the tools. */
const TOOL_REFRESH_MS = 250;

/** In place of an entry's text: the registration is ours, but what the engine made of it is not known. */
const UNCERTAIN = "";

export interface McpRegistrationsOptions {
  engine: Pick<ManagedEngineV2Handle, "fetchJson">;
  config: ServerConfig;
  env?: EnvService;
  /** Ends every wait. */
  signal: AbortSignal;
}

interface Location {
  directory: string;
  workspaceId: string;
  /** By name, the JSON text of the entry as the engine has it. */
  applied: Map<string, string>;
}

export class McpRegistrations {
  readonly #options: McpRegistrationsOptions;
  readonly #locations = new Map<string, Location>();
  readonly #chain = new KeyedChain();

  constructor(options: McpRegistrationsOptions) {
    this.#options = options;
  }

  /** Completes when the engine can use every entry. Nothing is sent when nothing has changed. */
  sync(workspaceId: string, directory: string): Promise<void> {
    const location = this.#locations.get(directory) ?? { directory, workspaceId, applied: new Map() };
    location.workspaceId = workspaceId;
    this.#locations.set(directory, location);
    return this.#chain.run(directory, () => this.#reconcile(location));
  }

  /** After a change of the managed configuration of one workspace, or of the one that all share. */
  async syncChanged(changedId: string): Promise<void> {
    const changed = [...this.#locations.values()].filter(
      ({ workspaceId }) => workspaceId === changedId || isEngineGlobalRuntimeConfigId(changedId),
    );
    await Promise.all(changed.map(({ workspaceId, directory }) => this.sync(workspaceId, directory)));
  }

  async #reconcile(location: Location): Promise<void> {
    const { applied } = location;
    const desired = await this.#desiredEntries(location.workspaceId);
    const outdated = [...applied].filter(([name, text]) => desired.get(name) !== text);
    const missing = [...desired].filter(([name, text]) => applied.get(name) !== text);
    if (outdated.length === 0 && missing.length === 0) return;
    try {
      // First of all, so that no revoked tool or old credential outlives a failure.
      for (const [name] of outdated) {
        await this.#remove(location, name);
        applied.delete(name);
      }
      for (const [name, text] of missing) {
        applied.set(name, UNCERTAIN);
        await this.#register(location, name, text);
        applied.set(name, text);
      }
      await this.#untilSettled(location, [...desired.keys()]);
    } catch (error) {
      for (const name of applied.keys()) applied.set(name, UNCERTAIN);
      throw error;
    }
  }

  /** By name, the JSON text of what the engine should have. */
  async #desiredEntries(workspaceId: string): Promise<Map<string, string>> {
    const { config, env } = this.#options;
    const runtime = await readEffectiveRuntimeOpencodeConfig(config, workspaceId);
    const values = new Map((await env?.list())?.map(({ key, value }) => [key, value]));
    const entries = [runtimeMcpMap(runtime), ensurePlainObject(config.builtinMcp)].flatMap((map) =>
      Object.entries(map),
    );
    const desired = new Map<string, string>();
    for (const [name, value] of entries) {
      const entry = mapRuntimeMcpToV2(value);
      if (entry) desired.set(name, JSON.stringify(expandPlaceholders(entry, values)));
    }
    return desired;
  }

  async #remove(location: Location, name: string): Promise<void> {
    const { status } = await this.#send(location, name, { method: "DELETE", timeoutMs: REMOVAL_TIMEOUT_MS });
    if (status !== 204 && status !== 404) throw new Error(`OpenCode v2 MCP removal failed (${status})`);
  }

  async #register(location: Location, name: string, text: string): Promise<void> {
    const { status } = await this.#send(location, name, {
      method: "PUT",
      body: { config: JSON.parse(text) },
      timeoutMs: REGISTRATION_TIMEOUT_MS,
    });
    if (status !== 204) throw new Error(`OpenCode v2 MCP registration failed (${status})`);
  }

  #send({ directory }: Location, name: string, request: EngineV2Request): Promise<EngineV2Answer> {
    const { engine, signal } = this.#options;
    const path = `/api/experimental/mcp/${encodeURIComponent(name)}`;
    return engine.fetchJson(path, { ...request, directory, signal });
  }

  async #untilSettled({ directory }: Location, names: string[]): Promise<void> {
    const { engine, signal } = this.#options;
    const deadline = Date.now() + SETTLE_TIMEOUT_MS;
    while (!areSettled(await this.#readStatuses(engine, directory), names)) {
      if (Date.now() >= deadline) throw new Error("OpenCode v2 MCP connections did not settle");
      await sleep(STATUS_INTERVAL_MS, signal);
    }
    await sleep(TOOL_REFRESH_MS, signal);
  }

  async #readStatuses(engine: McpRegistrationsOptions["engine"], directory: string): Promise<unknown[]> {
    const read = { directory, timeoutMs: STATUS_TIMEOUT_MS, signal: this.#options.signal };
    const { status, json } = await engine.fetchJson("/api/mcp", read);
    if (status === 200 && isRecord(json) && Array.isArray(json.data)) return json.data;
    throw new Error("OpenCode v2 MCP status is unavailable");
  }
}

function areSettled(statuses: unknown[], names: string[]): boolean {
  return names.every((name) =>
    statuses.some((entry) => {
      if (!isRecord(entry) || entry.name !== name || !isRecord(entry.status)) return false;
      return entry.status.status !== "pending";
    }),
  );
}

/** The engine takes the texts as they are. A name without a stored value stays as written. */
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
