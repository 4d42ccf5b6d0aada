// The agent's ways to an organisation's connections stand among the MCP servers of a workspace, under names of ours.

const CLOUD = "tidewell-cloud";
const DIRECT = "tidewell-direct-";

export function isOrganisationEntry(name: string): boolean {
  return name === CLOUD || name.startsWith(DIRECT);
}

/** As near to its own name as what we make of that allows. */
export function describeOrganisationEntry(name: string): string {
  const own = name.replace(DIRECT, "").replace(/-?[\da-f]{6}$/, "");
  return name === CLOUD || !own
    ? "Your organisation's connection"
    : `Your organisation's connection "${own}"`;
}
