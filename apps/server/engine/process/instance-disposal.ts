// An engine that throws a folder's instance away ends every turn in it, also one that begins at that very
// moment. So prompts for the folder wait until the engine is through with it.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

const disposals = perConfigState(() => new KeyedChain<string | null>());

export function duringInstanceDisposal<T>(
  config: ServerConfig,
  directory: string | null,
  dispose: () => Promise<T>,
): Promise<T> {
  return disposals(config).run(directory, dispose);
}

/** Settles when the folder's instance has been disposed of; undefined if nobody is doing that. */
export function instanceDisposal(config: ServerConfig, directory: string | null): Promise<void> | undefined {
  const chain = disposals(config);
  return chain.isBusy(directory) ? chain.settled(directory) : undefined;
}
