// How a new engine gets the provider credentials that the server manages, before it serves.
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import type { EngineStandbyTarget } from "../process/pool/types.ts";

/** Fails unless every credential has been delivered. */
export type CredentialDelivery = (config: ServerConfig, engine: EngineStandbyTarget) => Promise<unknown>;

const deliveries = perConfig<CredentialDelivery>();

/** Handed in from above, where the credentials come from. */
export function setCredentialDelivery(config: ServerConfig, deliver: CredentialDelivery): void {
  deliveries.set(config, deliver);
}

/** Nothing happens on a server that manages no credentials. */
export async function deliverCredentials(config: ServerConfig, engine: EngineStandbyTarget): Promise<void> {
  await deliveries.get(config)?.(config, engine);
}
