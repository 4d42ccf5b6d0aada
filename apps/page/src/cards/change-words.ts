// Turns the server's names for changes of a workspace into words for people.

const WORDS: readonly (readonly [call: RegExp, words: string])[] = [
  [/^Upsert (command|skill) /, "Save the $1 "],
  [/^Upserted (command|skill) /, "Saved the $1 "],
  [/^(Delete|Deleted) (command|skill) /, "$1 the $2 "],
  [/^Logout (?:TideWell-managed )?MCP /, "Sign out of the MCP server "],
  [/^Logged out (?:TideWell-managed )?MCP /, "Signed out of the MCP server "],
  [/^(\w+) (?:TideWell-managed )?MCP /, "$1 the MCP server "],
  [/^(Install|Installed|Remove|Removed) (?:cloud|Claude) plugin /, "$1 the plugin "],
  [/^Patch workspace config$/, "Change the workspace's settings"],
  [/^Patched workspace config$/, "Changed the workspace's settings"],
  [/^Write (?:\w+ )?OpenCode config$/, "Change the engine's settings"],
  [/^Updated (?:\w+ )?OpenCode config$/, "Changed the engine's settings"],
  [/^Updated desktop cloud sync state$/, "Looked what the organisation has changed"],
  [/^Deleted workspace from TideWell server$/, "Took the workspace from the list"],
  [/^Apply (\d+) file operation\(s\) via file session$/, "Change files, in $1 steps"],
  [/^Set workspace run mode to run-everything$/, "From now on the agent runs everything unasked"],
  [/^Set workspace run mode to approve$/, "From now on the agent asks before everything"],
  [
    /^Set workspace run mode to default$/,
    "From now on the agent changes files and runs commands unasked, as usual",
  ],
];

/**
 * A summary that no pattern fits is returned as it came, so a kind of change not listed in `WORDS`
 * still shows up, in the server's wording.
 */
export function nameChange(summary: string): string {
  // The first fitting row wins, so the narrow rows must stay above the general MCP one. Below it,
  // "Logout MCP notes" would become "Logout the MCP server notes".
  const known = WORDS.find(([call]) => call.test(summary));
  // The pair is spread into the pattern and its replacement. Only the matched beginning changes:
  // in "Upsert command weekly", "Upsert command " becomes "Save the command ", and "weekly" stays.
  return known ? summary.replace(...known) : summary;
}
