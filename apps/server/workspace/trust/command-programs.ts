// Finds the programs in slash commands. They start before the agent reads the command, and nobody is asked.
import { programLine } from "@tidewell/base/plain-line.ts";

/**
 * Matches the mark whose place the program's output takes when the command is used. Arguments are filled in before
 * that. So an empty argument can stand between "!" and the backtick.
 */
const SHELL_MARK = /!(?:\$(?:\d+|ARGUMENTS))*`([^`]+)`/g;

/** Returns the command lines in the text of a command. */
export function programsOfCommand(text: string): string[] {
  return [...text.matchAll(SHELL_MARK)].map(([, line]) => programLine({ command: ["sh", "-c", line] }));
}
