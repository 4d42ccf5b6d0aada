// Keeps the engine's model providers and their keys equal to the managed configuration, and waits until the engine uses
// them.
import { sleep } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeProviderMap } from "../../platform/store/engine-config-merge.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import type { EngineV2Answer, ManagedEngineV2Handle } from "./launcher.ts";
import { catalogModelIds, type EngineV2ProviderSpec, mapRuntimeProvidersToV2Specs } from "./providers.ts";

/** A long limit, as a new engine needs about 20 s before its catalog answers. */
export const CATALOG_MIRROR_TIMEOUT_MS = 60_000;
const CATALOG_READ_TIMEOUT_MS = 10_000;
const CATALOG_INTERVAL_MS = 250;
const LOCATION_TIMEOUT_MS = 8000;
const LOCATION_READ_TIMEOUT_MS = 5000;
const LOCATION_INTERVAL_MS = 100;

/** The result of the last mirroring. It stays when the engine ends. */
export interface MirrorReport {
  mirroredProviderIds: string[];
  skippedProviderIds: string[];
  catalogModelIds: string[];
  lastMirroredAt?: string;
  lastError?: string;
}

export interface ProviderMirrorOptions {
  engine: Pick<ManagedEngineV2Handle, "fetchJson" | "setProviders">;
  config: ServerConfig;
  /** Gives the stored credentials. Without it there are none. */
  env?: EnvService;
  /** A folder of the server's own, in which the catalog is read. */
  directory: string;
  report: MirrorReport;
  /** Ends every wait. */
  signal: AbortSignal;
}

export class ProviderMirror {
  readonly #options: ProviderMirrorOptions;
  readonly #readyLocations = new Map<string, Promise<void>>();
  #specs: EngineV2ProviderSpec[] = [];
  #requested = false;
  #running: Promise<void> | undefined;
  #takingBack: Promise<void> | undefined;

  constructor(options: ProviderMirrorOptions) {
    this.#options = options;
    const takeBack = () => {
      this.#takingBack = this.#takeBack();
    };
    options.signal.addEventListener("abort", takeBack, { once: true });
  }

  /** Starts mirroring. All requests during a run share one further run. */
  request(): void {
    if (this.#options.signal.aborted) return;
    this.#requested = true;
    this.#running ??= this.#run();
  }

  async settled(): Promise<void> {
    await this.#running;
    await this.#takingBack;
  }

  /**
   * Resolves when the engine knows the providers in a folder. It reads its configuration for each folder separately.
   */
  async waitForLocation(directory: string): Promise<void> {
    await this.settled();
    const known = this.#readyLocations.get(directory);
    if (known) return known;
    const waiting = this.#untilReady(directory);
    this.#readyLocations.set(directory, waiting);
    try {
      await waiting;
    } catch (error) {
      if (this.#readyLocations.get(directory) === waiting) this.#readyLocations.delete(directory);
      throw error;
    }
  }

  async #run(): Promise<void> {
    const { signal, report } = this.#options;
    while (this.#requested && !signal.aborted) {
      this.#requested = false;
      try {
        await this.#mirror();
      } catch (error) {
        if (!signal.aborted) report.lastError = errorMessage(error);
      }
    }
    this.#running = undefined;
  }

  /**
   * Removes the providers from the engine's configuration file. The file outlives the engine, and must not keep keys
   * that are deleted meanwhile.
   */
  async #takeBack(): Promise<void> {
    await this.#running;
    await this.#options.engine.setProviders([]).catch(() => {});
  }

  async #mirror(): Promise<void> {
    const { engine, config, env, report } = this.#options;
    const providers = runtimeProviderMap(await readGlobalRuntimeOpencodeConfig(config));
    const { specs, skippedProviderIds } = mapRuntimeProvidersToV2Specs(providers, await env?.usableValues());
    await engine.setProviders(specs);
    this.#specs = specs;
    this.#readyLocations.clear();
    report.mirroredProviderIds = specs.map(({ id }) => id);
    report.skippedProviderIds = skippedProviderIds;
    report.lastMirroredAt = new Date().toISOString();
    await this.#waitForCatalog(report.mirroredProviderIds);
  }

  async #waitForCatalog(providerIds: string[]): Promise<void> {
    const { engine, directory, report, signal } = this.#options;
    // Leave out ids that a provider has, too: the catalog's ids can't tell such a model from the provider.
    const expected = this.#specs
      .flatMap(({ models }) => models.map(({ id }) => id))
      .filter((id) => !providerIds.includes(id));
    const deadline = performance.now() + CATALOG_MIRROR_TIMEOUT_MS;
    for (;;) {
      const read = { directory, timeoutMs: CATALOG_READ_TIMEOUT_MS, signal };
      const answer = await engine.fetchJson("/api/model", read);
      const listed = catalogModelIds(answer.json, providerIds);
      const missing = expected.filter((id) => !listed.includes(id));
      if (missing.length === 0 || performance.now() >= deadline) {
        report.catalogModelIds = listed;
        report.lastError =
          missing.length === 0
            ? undefined
            : `catalog missing [${missing.join(", ")}] after ${CATALOG_MIRROR_TIMEOUT_MS}ms: ${describe(answer)}`;
        return;
      }
      await sleep(CATALOG_INTERVAL_MS, signal);
    }
  }

  async #untilReady(directory: string): Promise<void> {
    const { engine, signal } = this.#options;
    const deadline = performance.now() + LOCATION_TIMEOUT_MS;
    do {
      const read = { directory, timeoutMs: LOCATION_READ_TIMEOUT_MS, signal };
      if (this.#hasProviders(await engine.fetchJson("/api/provider", read))) return;
      await sleep(LOCATION_INTERVAL_MS, signal);
    } while (performance.now() < deadline);
    throw new Error("OpenCode v2 workspace provider configuration did not become ready");
  }

  #hasProviders({ status, json }: EngineV2Answer): boolean {
    if (status !== 200 || !isRecord(json) || !Array.isArray(json.data)) return false;
    const listed = json.data.filter(isRecord);
    return this.#specs.every(({ id, apiKey }) =>
      listed.some(({ id: listedId, settings }) => {
        return listedId === id && isRecord(settings) && settings.apiKey === apiKey;
      }),
    );
  }
}

function describe({ status, json }: EngineV2Answer): string {
  return isRecord(json) && typeof json.message === "string" ? `${status} ${json.message}` : String(status);
}
