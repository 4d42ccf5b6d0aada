// Names in the engine's MCP maps that belong to the organisation's cloud.

/** The account's one entry, with tools to search for capabilities and run them. */
export const TIDEWELL_CLOUD_MCP_NAME = "tidewell-cloud";
/** Prefix for connections that an administrator shows to the model directly. */
export const CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX = "tidewell-direct-";
/** Prefix from older versions. Such entries never reach an engine. */
export const CONNECT_MCP_SERVER_NAME_PREFIX = "tidewell-connect-";

/** Whether the name belongs to the cloud's own entry, or to one that carries its credential. */
export function isCloudName(name: string): boolean {
  return name === TIDEWELL_CLOUD_MCP_NAME || name.startsWith(CONNECT_DIRECT_MCP_SERVER_NAME_PREFIX);
}
