// Explains why an MCP server doesn't work. The engine's failures hold nothing of what the server has said or printed.

const ENDED = "This program has ended at once. Try its command in a terminal.";
const BROKEN_OFF = "This server breaks off the connection.";

/** After a 401, if the engine finds no way to sign in, its failure is "Failed to parse JSON" or has no words at all. */
const REFUSAL = /\(40[13]\)|^Failed to parse JSON|^$/;

const REASONS: readonly [RegExp, string][] = [
  [/^Executable not found|^ENOENT/, "There is no such program on this computer."],
  [/^EACCES/, "This file can't be run as a program."],
  // "200" means that an ordinary web page has answered.
  [/Invalid content type|\((?:200|404|405|501)\)/, "There is no MCP server at this address."],
  [REFUSAL, "This server doesn't let you in. It may need a key or a sign-in."],
  [/\(50[0234]\)/, "This server has a fault of its own. Try again later, or tell whoever runs it."],
  [/Unable to connect/, "Nothing answers at this address."],
  [/socket connection was closed/, BROKEN_OFF],
  [/timed out/, "It doesn't answer in time."],
  [/typo in the url/, "This address isn't known. Is the computer online?"],
  [/certificate/i, "This computer doesn't trust the server's certificate. Ask whoever runs the server."],
  [/^TideWell could not connect/, "It can't be reached, or doesn't accept the sign-in."],
  [/access token|not signed in|signed out/, "The server has ended the sign-in."],
  [/dynamic client registration/, "Its sign-in needs a client id from its maker."],
];

export function isRefusal(error: string): boolean {
  return REFUSAL.test(error);
}

export function explainServerError(error: string, isProgram = false): string {
  if (/Connection closed$/.test(error)) return isProgram ? ENDED : BROKEN_OFF;
  if (isProgram && !error) return "";
  return REASONS.find(([pattern]) => pattern.test(error))?.[1] ?? error;
}
