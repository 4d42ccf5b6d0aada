// Notes whether a server is still launching its own engine. Clients are then told to try again in a moment, or why the
// launch fails.
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

const expected = perConfig<{ failure?: string }>();

export function expectEngine(config: ServerConfig, isExpected: boolean): void {
  if (!isExpected) expected.delete(config);
  else if (!isEngineExpected(config)) expected.set(config, {});
}

export function isEngineExpected(config: ServerConfig): boolean {
  return expected.get(config) !== undefined;
}

/** Notes why the last launch has failed, in a sentence for people. The launch is repeated. */
export function noteLaunchFailure(config: ServerConfig, failure: string): void {
  expected.set(config, { failure });
}

export function launchFailure(config: ServerConfig): string | undefined {
  return expected.get(config)?.failure;
}
