// Whether a server is still launching its own engine. Clients are then told to try again in a moment.
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

const expected = perConfig<true>();

export function expectEngine(config: ServerConfig, isExpected: boolean): void {
  if (isExpected) expected.set(config, true);
  else expected.delete(config);
}

export function isEngineExpected(config: ServerConfig): boolean {
  return expected.get(config) ?? false;
}
