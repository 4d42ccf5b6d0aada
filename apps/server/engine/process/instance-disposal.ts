// Holds prompts back while the engine disposes of a folder's instance. That ends every turn in the folder, even one
// that begins at this moment.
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

/** Settles when the folder's instance has been disposed of. Returns undefined if no disposal is running. */
export function instanceDisposal(config: ServerConfig, directory: string | null): Promise<void> | undefined {
  const chain = disposals(config);
  return chain.isBusy(directory) ? chain.settled(directory) : undefined;
}
