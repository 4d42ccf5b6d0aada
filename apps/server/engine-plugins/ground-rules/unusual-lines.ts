// Has the engine ask about command lines in which it finds no command, such as a bare redirect. By itself, it asks only
// about the commands that it finds. So a command of ours is put before such a line, and the shell of `mark-shell.ts`
// takes it away again.
import { hashToken } from "@tidewell/base/digests.ts";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { argumentsAsWritten, MARK_START, markLine } from "@tidewell/types/marked-line.ts";
import type { EngineContext, PromptMessage } from "../plugin-host.ts";

/** Comments, and whatever the shell takes as plain text. */
const QUOTED = /\\.|(?<!\S|\\.)#[^\n]*|\$'[^'\\]*(?:\\.[^'\\]*)*'|'[^']*'|"[^"\\]*(?:\\.[^"\\]*)*"/gs;
/** A text with these can run a program, or go on behind its second quote, as in `"${a+" b "}"`. */
const NESTED = /\x60|\$(?:[([]|\{(?![^{}\\'"]*\}))/;
/**
 * A character of a word. A "$" must begin a variable: after a lone one, the engine can add the next line to this one.
 */
const LETTER = String.raw`(?:[\w\p{L}./:=@%+,~*?!"-]|\$(?:[\w@*?!$-]|(?=\{)))`;
const SIGN = String.raw`(?:${LETTER}|\{${LETTER}*\})`;
/** What may stand in a test's brackets. Not a lone sign such as "+", which hides the next command from the engine. */
const TESTED = `(?:${SIGN}| (?![~+-]+ ))`;
const END = String.raw`(?:[\n;&|]|$|\$\((?!\())`;
/** What may stand before a line's first command without hiding it from the engine. */
const BEFORE_COMMAND = [
  String.raw`[ \t\n;&|]`,
  String.raw`\((?!\()`,
  String.raw`(?:if|while|until|then|do|!|\{)[ \n]`,
  String.raw`\w+=${SIGN}*(?: |${END})`,
  `(?:cd|export|for)(?= )(?:${SIGN}| (?!=))*${END}`,
  String.raw`\[(?=\[? )(?:${TESTED}*|\[${TESTED}*\])\] *${END}`,
].join("|");
/** The engine takes none of these for a command. */
const NO_COMMAND =
  "if|then|elif|else|fi|while|until|do|done|for|in|case|esac|select|function|declare|typeset|export|readonly|local|" +
  "unset|unsetenv|cd|chdir|pushd|popd";
/** Behind these, the engine can lose sight of the command before them, as in `rm a $: export`. */
const MISLEADING = String.raw`(?:\$[^\w\s(){?@#!$-]|\d#|\x60|\(\(\s*\))`;
const COMMAND = String.raw`(?!(?:${NO_COMMAND})(?![\w./+~-]))[\w./~"][\w./+~"-]*(?=[ \t\n;&|)]|$)(?! *\()`;
/**
 * Without a command, only a plain `cd` or `export` is usual. The shell itself runs programs that hide in a text where
 * it reckons with the text or expands it anew, and there are too many such places to name them.
 */
const USUAL = new RegExp(
  String.raw`^(?:(?:${BEFORE_COMMAND})*${COMMAND}(?![^\n;]*${MISLEADING})|[ \n]*(?:(?:cd|export) [\w./~:="-]*[ \n]*)?$)`,
  "u",
);

export function markUnusualLine(args: JsonRecord): void {
  const line = asText(args.command);
  if (!isUsual(line)) args.command = markLine(line, hashToken(line));
}

/** Whether the engine surely finds a command in the line, or the line does nothing. */
function isUsual(line: string): boolean {
  // A line with the mark of another one is unusual, too: the person may have allowed all that begins with that mark.
  return !line.includes(MARK_START) && USUAL.test(line.replace(QUOTED, signFor));
}

/**
 * Returns a sign to stand for a quoted text in the patterns above. A "'" fits nowhere, as the text may hide a program.
 * A "*" doesn't fit into the name of a program, a "+" or '"' does.
 */
function signFor(text: string, at: number, line: string): string {
  if (text.startsWith("#")) return "";
  if (NESTED.test(text)) return "'";
  const before = line.charAt(at - 1);
  // An escaped blank can be a part of a program's name.
  if (text === "\\ " && /[\w\p{L}]/u.test(before)) return "+";
  // Behind other escaped blanks, the engine can take the next line for a part of this one.
  if (/^\\\s/.test(text) && !(text === "\\\n" && before === " ")) return "'";
  return /[\\$]/.test(text) ? "*" : '"';
}

/** Gives the model, and the stored steps, the agent's own lines again. */
export async function restoreLines(
  messages: readonly PromptMessage[],
  engine: Pick<EngineContext, "replaceStored">,
): Promise<void> {
  for (const part of messages.flatMap(({ parts }) => parts)) {
    const state = ensurePlainObject(part.state);
    const input = ensurePlainObject(state.input);
    const own = argumentsAsWritten(input);
    if (part.tool !== "bash" || own.command === input.command) continue;
    part.state = { ...state, input: own, ...(state.title !== undefined && { title: own.command }) };
    await engine.replaceStored(part).catch(() => {});
  }
}
