// State that belongs to one running server. The server's configuration object is the key.
import type { ServerConfig } from "./types.ts";

export interface PerConfig<T> {
  get(config: ServerConfig): T | undefined;
  set(config: ServerConfig, value: T): void;
  delete(config: ServerConfig): void;
}

/** Makes a slot that its owner fills and empties. */
export function perConfig<T>(): PerConfig<T> {
  const values = new WeakMap<ServerConfig, T>();
  return {
    get: (config) => values.get(config),
    set: (config, value) => void values.set(config, value),
    delete: (config) => void values.delete(config),
  };
}

/** Makes state that is created when it is first asked for. */
export function perConfigState<T>(create: (config: ServerConfig) => T): (config: ServerConfig) => T {
  const values = new WeakMap<ServerConfig, { value: T }>();
  return (config) => {
    const known = values.get(config);
    if (known) return known.value;
    const value = create(config);
    values.set(config, { value });
    return value;
  };
}
