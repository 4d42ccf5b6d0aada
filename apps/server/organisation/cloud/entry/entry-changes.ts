// Writes to the cloud's entry and to what hangs on it take several steps each. They go one after another, so that none
// of them overlaps a sign-out and brings a credential back.
import { KeyedChain } from "../../../platform/base/keyed-chain.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";

export const cloudEntryChanges = new KeyedChain<ServerConfig>();
