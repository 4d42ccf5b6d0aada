// Slash commands can start programs before the agent reads them, and nobody is asked then.
import { programLine } from "@tidewell/base/plain-line.ts";

/** The program's output takes the place of the mark as soon as the command is used. */
const SHELL_MARK = /!`([^`]+)`/g;

/** The command lines in the text of a command. */
export function programsOfCommand(text: string): string[] {
  return [...text.matchAll(SHELL_MARK)].map(([, line]) => programLine({ command: ["sh", "-c", line] }));
}
