// Slash commands can start programs before the agent reads them, and nobody is asked then.
import { programLine } from "@tidewell/base/plain-line.ts";

/**
 * The program's output takes the place of the mark as soon as the command is used. Its arguments are filled in before,
 * so that an empty one can stand between the two signs.
 */
const SHELL_MARK = /!(?:\$(?:\d+|ARGUMENTS))*`([^`]+)`/g;

/** The command lines in the text of a command. */
export function programsOfCommand(text: string): string[] {
  return [...text.matchAll(SHELL_MARK)].map(([, line]) => programLine({ command: ["sh", "-c", line] }));
}
