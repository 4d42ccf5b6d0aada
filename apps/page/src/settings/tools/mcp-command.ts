// Reads a command line that people copy from a server's instructions. The engine starts the program without a shell. So
// this refuses what only a shell could do, rather than pass it to the program as it stands.

export interface LocalCommand {
  command: string[];
  environment?: Record<string, string>;
}

/** Matches a piece in single quotes, in double quotes, after a backslash, or plain. */
const PIECE = /'([^']*)'|"((?:[^"\\]|\\.)*)"|\\(.)|([^\s'"\\]+)/gs;
const WORD = new RegExp(`(?:${PIECE.source})+`, "gs");
const VARIABLE = /^([A-Za-z_]\w*)=/;
/** Matches the beginning of a path on Windows, whose backslashes separate folders. */
const WINDOWS_PATH = /(?<=^|[\s"=])[A-Za-z]:\\/;

export function readCommand(line: string): LocalCommand {
  const typed = WINDOWS_PATH.test(line) ? line.replaceAll("\\", "\\\\") : line;
  if (typed.replace(WORD, "").trim()) throw new Error("A quotation mark or a backslash lacks its end.");
  // A backslash before a blank was the end of a line that went on in the next one.
  const words = (typed.match(WORD) ?? []).map((word) => word.replace(/^\\\s/, "")).filter(Boolean);
  const first = words.findIndex((word) => !VARIABLE.test(word));
  if (first === -1) throw new Error("The command names no program.");
  const variables = words.slice(0, first).map((word) => readWord(word).split(/=(.*)/s, 2));
  const command = words.slice(first).map(readWord);
  return { command, ...(first > 0 && { environment: Object.fromEntries(variables) }) };
}

function readWord(word: string): string {
  if (/^(?:\w+=)?~(?:\/|$)/.test(word)) throw new Error("Write out your home folder in place of ~.");
  return word.replace(PIECE, (_all, single?: string, double?: string, escaped?: string, plain = "") => {
    const [sign] =
      /[|&;<>`]|\$[\w{(]+/.exec(plain) ?? /`|\$[\w{(]+/.exec(double?.replace(/\\./gs, "") ?? "") ?? [];
    if (sign) {
      throw new Error(
        `Only a terminal understands ${sign}. Write out what it stands for, or put it in 'single quotes'.`,
      );
    }
    return single ?? double?.replace(/\\(["\\$`])/g, "$1") ?? escaped ?? plain;
  });
}
