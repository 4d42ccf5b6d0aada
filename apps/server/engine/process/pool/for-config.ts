// The engine pool of a running server; there is none when somebody else started the engine.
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

/** Forgets the pool; its creator disposes of it. */
export function clearEnginePoolForConfig(config: ServerConfig): void {
  pools.delete(config);
}
