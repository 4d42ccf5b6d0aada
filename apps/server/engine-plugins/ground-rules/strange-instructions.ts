// Keeps strangers' instructions from the model, until the person has agreed to them. The engine reads AGENTS.md and its
// like anew for each step, and those beside each file that the agent reads or the person attaches. So an unpacked
// archive could otherwise steer the agent at once.
import { dirname } from "node:path";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { asText, ensurePlainObject, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { linkedPath } from "../../engine/calls/attached-files.ts";
import { MAX_TEXT_BYTES, stampsOfTexts } from "../../workspace/trust/engine-walk.ts";
import { askServer, hasApp } from "../local-service.ts";

/** Stands before each text, with its path. */
const HEADING = "Instructions from: ";
/** Begins what the engine adds below a file's text. The lines of that text have numbers, so it can't stand among them. */
const ADDITION = `\n\n<system-reminder>\n${HEADING}/`;
const ANSWER_MS = 4000;

export class StrangeInstructions {
  readonly #directory: string;
  /** The versions of the texts that the agent may follow, by path. */
  readonly #agreed = new Map<string, string>();

  constructor(directory: string) {
    this.#directory = directory;
  }

  async beforeSystem(system: string[]): Promise<void> {
    if (!hasApp()) return;
    const present = await stampsOfTexts(this.#directory);
    const unsure = [...present].filter(([path, stamp]) => this.#agreed.get(path) !== stamp);
    if (unsure.length === 0) return;
    const paths = unsure.map(([path]) => path);
    const strange = await strangeAmong(paths, this.#directory);
    for (const [path, stamp] of unsure) if (!strange.includes(path)) this.#agreed.set(path, stamp);
    for (const path of strange) {
      const content = await readBoundedRegularTextFile(path, { maxBytes: MAX_TEXT_BYTES }).catch(() => "");
      for (const [index, text] of system.entries()) system[index] = withoutInstructions(text, path, content);
    }
  }
}

/** Takes away what the engine adds to the answer of its reading tool. */
export async function afterReading(file: string, answer: JsonRecord): Promise<void> {
  answer.output = await withoutAddition(asText(answer.output), [file]);
}

/** Takes away what the engine adds to attached files, which it reads with the same tool. */
export async function afterAttaching(parts: JsonRecord[]): Promise<void> {
  const files = parts.flatMap((part) => linkedPath(part) ?? []);
  for (const part of parts) {
    if (part.type !== "text" || part.synthetic !== true) continue;
    part.text = await withoutAddition(asText(part.text), files);
  }
}

function withoutInstructions(text: string, path: string, content: string): string {
  const heading = `${HEADING}${path}\n`;
  const start = text.indexOf(heading);
  if (start < 0) return text;
  const rest = text.slice(start + heading.length);
  // The engine leaves out the byte order mark. If the file has changed since the engine read it, nobody knows where its
  // text ends, so everything behind the heading goes as well.
  const words = content.replace(/^\uFEFF/, "");
  return text.slice(0, start) + (words && rest.startsWith(words) ? rest.slice(words.length) : "");
}

/**
 * Looks for the texts around the files that were read. To read their paths out of the addition would be unsafe, as the
 * name of a folder can hold line breaks.
 */
async function withoutAddition(text: string, files: readonly string[]): Promise<string> {
  const start = text.indexOf(ADDITION);
  if (start < 0 || !hasApp()) return text;
  const around = await Promise.all(files.map((file) => stampsOfTexts(dirname(file))));
  const present = new Set(around.flatMap((texts) => [...texts.keys()]));
  const added = [...present].filter((path) => text.includes(`${HEADING}${path}\n`, start));
  return added.length === 0 || (await strangeAmong(added)).length > 0 ? text.slice(0, start) : text;
}

/** Returns the texts that nobody has agreed to. With a workspace's folder, the person is asked about them. */
async function strangeAmong(paths: string[], directory = ""): Promise<string[]> {
  const query = new URLSearchParams({ directory });
  for (const path of paths) query.append("path", path);
  const answer = await askServer(`/experimental/instructions?${query}`, { ms: ANSWER_MS }).catch(() => ({}));
  const agreed = textsIn(ensurePlainObject(answer).agreed);
  return paths.filter((path) => !agreed.includes(path));
}
