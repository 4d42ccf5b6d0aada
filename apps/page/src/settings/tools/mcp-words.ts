// Why an MCP server doesn't work, in words: of what the system or the server says, the commonest.

const REASONS: readonly [RegExp, string][] = [
  [/spawn .* ENOENT/, "There is no such program on this computer."],
  [/spawn .* EACCES/, "This file can't be run as a program."],
  [/<!doctype|<html|\b(?:404|405|501)\b/i, "There is no MCP server at this address."],
  [/\b50[0234]\b/, "This server has a fault of its own. Try again later, or tell whoever runs it."],
  [/ECONNREFUSED|bad port/, "Nothing answers at this address."],
  [/timed? ?out|No answer within/i, "It doesn't answer."],
  [/ENOTFOUND|EAI_AGAIN/, "This address isn't known. Is the computer online?"],
  [
    /certificate|CERT_|self.signed/i,
    "This computer doesn't trust the server's certificate. Ask whoever runs the server.",
  ],
];

const ENDED = "This program has ended at once.";

export function explainServerError(error: string): string {
  if (/Connection closed/.test(error)) {
    // Of all that it has printed one line says why.
    const [why = "Try its command in a terminal."] = /\b\w*Error: .{1,200}/.exec(error) ?? [];
    return `${ENDED} ${why}`;
  }
  return REASONS.find(([pattern]) => pattern.test(error))?.[1] ?? error;
}
