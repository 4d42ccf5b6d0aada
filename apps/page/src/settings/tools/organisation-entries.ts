// The agent's ways to an organisation's connections stand among the MCP servers of a workspace, under names of ours.

const CLOUD = "tidewell-cloud";
const DIRECT = "tidewell-direct-";

export function isOrganisationEntry(name: string): boolean {
  return name === CLOUD || name.startsWith(DIRECT);
}
