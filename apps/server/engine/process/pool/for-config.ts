// Finds the engine pool of a running server. There is none if another program started the engine.
import { perConfig } from "../../../platform/model/per-config.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";
import type { EnginePool } from "./engine-pool.ts";

const pools = perConfig<EnginePool>();

export function enginePoolForConfig(config: ServerConfig): EnginePool | null {
  return pools.get(config) ?? null;
}

export function setEnginePoolForConfig(config: ServerConfig, pool: EnginePool): void {
  pools.set(config, pool);
}

/** Forgets the pool, without closing its engines: the pool's creator does that. */
export function clearEnginePoolForConfig(config: ServerConfig): void {
  pools.delete(config);
}
