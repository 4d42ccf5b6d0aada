// Delivers the provider credentials that the server manages to a new engine, before the engine serves.
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import type { EngineStandbyTarget } from "../process/pool/types.ts";

/** Fails unless the engine has accepted or refused every credential. */
export type CredentialDelivery = (config: ServerConfig, engine: EngineStandbyTarget) => Promise<unknown>;

const deliveries = perConfig<CredentialDelivery>();

/**
 * Sets how credentials are delivered. The code that manages them lies in a higher layer, so it can't be imported here.
 */
export function setCredentialDelivery(config: ServerConfig, deliver: CredentialDelivery): void {
  deliveries.set(config, deliver);
}

/** Does nothing on a server that manages no credentials. */
export async function seedCredentials(config: ServerConfig, engine: EngineStandbyTarget): Promise<void> {
  await deliveries.get(config)?.(config, engine);
}
