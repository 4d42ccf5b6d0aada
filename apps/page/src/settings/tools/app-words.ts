// Explains in words for people why a server shows no Apps.

const REASONS: readonly [signs: RegExp, words: string][] = [
  [
    /needs authentication|not authorized for this workspace|Access to this App's connection/,
    "It doesn't accept the sign-in. Renew it where it was made: under \"MCP servers\", or for your organisation's servers with a new document of theirs.",
  ],
  [/HTTP (404|405|501)/, "There is no MCP server at this address."],
  [/HTTP 5\d\d/, "It has a fault of its own. Try again later."],
  [/certificate/i, "This computer doesn't trust its certificate. Ask whoever runs it."],
  [/timed out|in time/, "It doesn't answer in time."],
  [
    /is not allowed: /,
    "Apps can only be shown from a server on the internet, at an address that begins with https.",
  ],
  [/^(Streamable HTTP|Legacy SSE|The (Connect )?MCP)\b/, "It can't be reached."],
];

/**
 * The first match wins, so the order of `REASONS` matters: "Streamable HTTP error: HTTP 404" gets
 * the words about the address, not the general ones of the last row. A text without a match comes
 * back unchanged, also an empty one, which `Apps` takes as no error.
 */
export function explainAppsFailure(error: string): string {
  return REASONS.find(([signs]) => signs.test(error))?.[1] ?? error;
}
