// Recognises the MCP servers of a workspace that lead to an organisation's connections. Their names are given by this
// app.

const CLOUD = "tidewell-cloud";
const DIRECT = "tidewell-direct-";

export function isOrganisationEntry(name: string): boolean {
  return name === CLOUD || name.startsWith(DIRECT);
}
