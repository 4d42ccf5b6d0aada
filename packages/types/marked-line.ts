// Marks a command line in which the engine finds no command, so that it asks the person about the whole line. The mark
// is a command in front that does nothing. People and the model read the line without it.
const MARK = /^_=tidewell-\w+ :;/;
export const MARK_START = "_=tidewell-";

export function markLine(line: string, digest: string): string {
  return `${MARK_START}${digest} :;${line}`;
}

export function withoutMark(line: string): string {
  return line.replace(MARK, "");
}

/** Returns a tool's arguments as the agent has written them. */
export function argumentsAsWritten(input: Record<string, unknown>): Record<string, unknown> {
  const { command } = input;
  return typeof command === "string" ? { ...input, command: withoutMark(command) } : input;
}

/** Whether "Always allow" covers a marked line by this pattern. */
export function coversMarkedLine(pattern: string): boolean {
  return pattern.startsWith(MARK_START);
}
