// LibreOffice and pandoc make documents of the agent's texts, and write over one that exists, whatever the person has
// changed in it since. Therefore a document that the agent has made gets a mark, which goes with the next change: only
// one with the mark may be made anew.
import { stat, utimes } from "node:fs/promises";
import { basename, join, parse, resolve } from "node:path";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { fromHome } from "@tidewell/paths";

/**
 * The mark: this part of a second in the time of the last change. It outlasts a restart, holds in all conversations, and
 * every program that saves the document replaces it.
 */
const MARK = 0.271828;

const DOCUMENT = /\.(?:docx|xlsx|pptx|od[tsp])$/i;
/** A word of a command line with its quotes, or a sign between two commands. */
const WORD = /((?:"[^"]*"|'[^']*'|\\.|[^\s"'\\;&|])+)|[;&|\n]/g;

/** Throws if a command would replace a document that isn't as the agent has made it. */
export async function refuseChangedDocument(args: JsonRecord, folder: string): Promise<void> {
  for (const path of documentsMadeBy(args, folder)) {
    if ((await isMarked(path)) !== false) continue;
    throw new Error(
      `${path} exists, and the user may have changed it: nothing was done. Give the new document another name. To keep what stands in that one, convert it back first, and go on from there.`,
    );
  }
}

/** Marks what a command has made, and tells the agent of a document that was left as it was. */
export async function markMadeDocuments(answer: JsonRecord, args: JsonRecord, folder: string): Promise<void> {
  for (const path of documentsMadeBy(args, folder)) {
    const wasMarked = await isMarked(path);
    // LibreOffice reports no failure if the document is open.
    if (wasMarked && !ensurePlainObject(answer.metadata).exit)
      answer.output = `${answer.output}\n${path} is as it was before. If the user has it open, ask them to close it.`;
    if (wasMarked === false) await utimes(path, new Date(), Math.floor(Date.now() / 1000) + MARK);
  }
}

/** Returns undefined if there is no such document. */
async function isMarked(path: string): Promise<boolean | undefined> {
  const found = await stat(path).catch(() => undefined);
  return found && Math.abs(((found.mtimeMs / 1000) % 1) - MARK) < 1e-5;
}

/** Returns the paths at which a command line makes documents. */
function documentsMadeBy({ command, workdir }: JsonRecord, directory: string): Set<string> {
  let folder = resolve(directory, asText(workdir));
  const place = (path: string) => resolve(folder, fromHome(path));
  const paths: string[] = [];
  for (const words of commandsIn(asText(command))) {
    const after = (option: string) => (words.includes(option) ? words[words.indexOf(option) + 1] : undefined);
    if (words[0] === "cd") folder = place(words[1] ?? "~");
    const [format] = after("--convert-to")?.split(":") ?? [];
    if (format) {
      const target = place(after("--outdir") ?? "");
      paths.push(...words.map((word) => join(target, `${parse(word).name}.${format}`)));
    } else if (basename(words[0] ?? "") === "pandoc") {
      paths.push(place(after("-o") ?? after("--output") ?? ""));
    }
  }
  return new Set(paths.filter((path) => DOCUMENT.test(path)));
}

function commandsIn(line: string): string[][] {
  const commands: string[][] = [[]];
  for (const [, word] of line.replaceAll("\\\n", " ").matchAll(WORD)) {
    if (word === undefined) commands.push([]);
    else commands.at(-1)?.push(word.replace(/\\(.)|["']/g, "$1"));
  }
  return commands;
}
