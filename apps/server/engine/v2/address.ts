// Makes addresses and requests for the second-generation engine.
import { type EngineAddress, engineAddress } from "../calls/call.ts";

/** A high limit, as catalogs of models and skills are long. */
export const ENGINE_V2_ANSWER_BYTES = 64 * 1024 * 1024;

/** The parameter that limits a request to one folder. */
export const LOCATION_PARAMETER = "location[directory]";

export interface EngineV2Connection {
  url: string;
  username: string;
  password: string;
}

export function engineV2Address(engine: EngineV2Connection, directory?: string): EngineAddress {
  const { url: baseUrl, username, password } = engine;
  const address = engineAddress({ baseUrl, username, password }, directory);
  return { ...address, directoryParameter: LOCATION_PARAMETER };
}
