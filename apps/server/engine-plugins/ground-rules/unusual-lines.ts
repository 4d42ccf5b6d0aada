// Has the engine ask about command lines in which it finds no command, such as a bare redirect: it asks only about the
// commands that it finds. Therefore one of ours stands before such a line, and the shell of `mark-shell.ts` takes it
// away.
import { hashToken } from "@tidewell/base/digests.ts";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { markLine, ownArguments } from "@tidewell/types/marked-line.ts";
import type { EngineContext, PromptMessage } from "../plugin-host.ts";

/** Comments, and whatever the shell takes as plain text. */
const QUOTED = /\\.|(?<!\S)#[^\n]*|\$'[^'\\]*(?:\\.[^'\\]*)*'|'[^']*'|"[^"\\]*(?:\\.[^"\\]*)*"/gs;
const SIGN = String.raw`[\w\p{L}./:=@%+,~*?!{}$-]`;
const END = String.raw`(?:[\n;&|]|$|\$\((?!\())`;
/** What may stand before a line's first command, and does nothing without it. */
const BEFORE_COMMAND = [
  String.raw`[ \t\n;&|]`,
  String.raw`\((?!\()`,
  String.raw`(?:if|while|until|then|do|!|\{)[ \n]`,
  String.raw`\w+=${SIGN}*(?: |${END})`,
  `(?:cd|export|for) (?:${SIGN}| )*${END}`,
  String.raw`\[(?: (?:${SIGN}| )*|\[ (?:${SIGN}| )*\])\] *${END}`,
].join("|");
/** The engine takes none of these for a command. */
const NO_COMMAND =
  "if|then|elif|else|fi|while|until|do|done|for|in|case|esac|select|function|declare|typeset|export|readonly|local|" +
  "unset|unsetenv|cd|chdir|pushd|popd";
/** Behind these, the engine can lose sight of the command before them, as in `rm a $: export`. */
const MISLEADING = String.raw`(?:\$[^\w\s(){?@#!$-]|\d#|\x60|\(\(\s*\))`;
const COMMAND = String.raw`(?!(?:${NO_COMMAND})(?![\w./+~-]))[\w./~][\w./+~-]*(?=[ \t\n;&|)]|$)(?! *\()`;
const USUAL = new RegExp(`^(?:${BEFORE_COMMAND})*(?:${COMMAND}(?![^\\n;]*${MISLEADING})|$)`, "u");

export function markUnusualLine(args: JsonRecord): void {
  const line = asText(args.command);
  if (!isUsual(line)) args.command = markLine(line, hashToken(line));
}

/** Whether the engine surely finds a command in the line, or the line does nothing. */
function isUsual(line: string): boolean {
  const plain = line.replace(QUOTED, (text) =>
    text.startsWith("#") ? "" : /\$\(|\x60/.test(text) ? "'" : "*",
  );
  return USUAL.test(plain);
}

/** Gives the model, and the stored steps, the agent's own lines again. */
export async function restoreLines(
  messages: readonly PromptMessage[],
  engine: Pick<EngineContext, "replaceStored">,
): Promise<void> {
  for (const part of messages.flatMap(({ parts }) => parts)) {
    const state = ensurePlainObject(part.state);
    const input = ensurePlainObject(state.input);
    const own = ownArguments(input);
    if (part.tool !== "bash" || own.command === input.command) continue;
    part.state = { ...state, input: own, ...(state.title !== undefined && { title: own.command }) };
    await engine.replaceStored(part).catch(() => {});
  }
}
