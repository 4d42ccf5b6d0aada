// Names in the engine's MCP maps that belong to the organisation's cloud.

/** The account's one entry: search for capabilities, and run them. */
export const TIDEWELL_CLOUD_MCP_NAME = "tidewell-cloud";
/** Connections that an administrator shows to the model directly. */
export const CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX = "tidewell-direct-";
/** From older versions; such entries never reach an engine. */
export const CONNECT_MCP_SERVER_NAME_PREFIX = "tidewell-connect-";

/** Of the cloud's own entry and of those that carry its credential. */
export function isCloudName(name: string): boolean {
  return name === TIDEWELL_CLOUD_MCP_NAME || name.startsWith(CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX);
}
