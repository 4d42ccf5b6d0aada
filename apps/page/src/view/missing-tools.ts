// Tells the person which tools the agent doesn't have for an answer, and where that can be mended.
import type { MissingTools } from "@tidewell/types/missing-servers.ts";
import { isOrganisationEntry } from "../settings/tools/organisation-entries.ts";

/**
 * Gives one sentence for each list that isn't empty, servers first, and an empty string if both
 * are empty.
 */
export function missingText({ servers, connections }: MissingTools): string {
  const sentences = [];
  if (servers.length > 0) {
    const what = servers.length > 1 ? "these MCP servers aren't" : "this MCP server isn't";
    sentences.push(
      `The agent has to do without the tools of ${enumerate(servers)}: ${what} connected. "MCP servers" in the settings says more.`,
    );
  }
  if (connections.length > 0) {
    // A single organisation entry is enough to leave out all names: "tidewell-cloud" with "Mail"
    // gives "your organisation's tools", and Mail isn't mentioned.
    const what = connections.some(isOrganisationEntry)
      ? "your organisation's tools"
      : `the tools of ${enumerate(connections)}, from your organisation`;
    sentences.push(`The agent has to do without ${what}. "Organisation" in the settings says more.`);
  }
  return sentences.join(" ");
}

/**
 * Joins names as "a, b and c". A single name leaves no others and comes back alone, without "and".
 */
function enumerate(names: readonly string[]): string {
  const others = names.slice(0, -1);
  return others.length > 0 ? `${others.join(", ")} and ${names.at(-1)}` : names.join();
}
