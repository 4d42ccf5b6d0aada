// Has the engine ask about whole command lines. It asks only about the commands that it finds in a line: in a bare
// redirect there are none, and in a line such as `rm a $: a[1]` it misses what runs. Therefore a command of ours, which
// it always finds, stands before each line but the usual ones. The shell of `mark-shell.ts` takes it away.
import { hashToken } from "@tidewell/base/digests.ts";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { markLine, ownArguments } from "@tidewell/types/marked-line.ts";
import type { EngineContext, PromptMessage } from "../plugin-host.ts";

const VALUE = String.raw`\$(?:[a-z_]|[?$](?!\w))`;
/** Texts in quotes that the shell takes as they are, but for the values of variables. */
const QUOTED = new RegExp(String.raw`'[^']*'|"(?:[^"$\x60\\]|${VALUE})*"`, "gi");
const ARGUMENT = String.raw`(?!=)(?:["\w\p{L}./:=@%+,~*?{}-]|${VALUE})+`;
/** The engine takes none of these for a command. */
const NO_COMMAND =
  "if|while|until|for|case|select|function|declare|typeset|export|readonly|local|unset|unsetenv|cd|chdir|pushd|popd";
const SIMPLE_COMMAND = new RegExp(
  String.raw`^(?!(?:${NO_COMMAND})\b)[a-z_./][\w./-]*(?:[ >]+${ARGUMENT})* *$`,
  "iu",
);
const CHANGE_OF_FOLDER = new RegExp(`^cd ${ARGUMENT} *(?:&&|;) *`, "iu");
const BETWEEN_COMMANDS = /(?:\|\|?|&&?|[;\n])[\n ]*/;

export function markUnusualLine(args: JsonRecord): void {
  const line = asText(args.command);
  if (!isUsual(line)) args.command = markLine(line, hashToken(line));
}

/** Whether the line holds nothing but simple commands, one after the other. There the engine finds each of them. */
function isUsual(line: string): boolean {
  const plain = line.replace(QUOTED, '"').replaceAll(">&", ">").replace(CHANGE_OF_FOLDER, "");
  const commands = plain.split(BETWEEN_COMMANDS);
  if (commands.length > 1 && commands.at(-1) === "") commands.pop();
  return commands.every((command) => SIMPLE_COMMAND.test(command));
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
