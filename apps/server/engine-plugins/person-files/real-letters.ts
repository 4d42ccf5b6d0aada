// Shows the agent the real letters of a text that isn't in UTF-8. The engine's reading tool puts "�" in their place, and
// takes UTF-16 for a program, since every other byte is 0.
import { withWholeLetters } from "@tidewell/base/encoded-text.ts";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { type SeenLines, SHOWN } from "../../engine/calls/seen-versions.ts";
import { decodeFile, readFileNow } from "./file-changes.ts";
import { unifyLineEnds } from "./lines.ts";

const END = "</content>";

interface Shown {
  /** For the agent, in the engine's form. */
  output: string;
  metadata: JsonRecord;
}

/** Returns the answer of the reading tool with the file's real letters in it. */
export async function withRealLetters(
  answer: JsonRecord,
  path: string,
  args: JsonRecord,
): Promise<JsonRecord> {
  const output = asText(answer.output);
  const { truncated } = ensurePlainObject(answer.metadata);
  // Read only suspect files again, as reading each one would hold up the engine. RTF is suspect, too, as it has numbers
  // in place of letters.
  const isSuspect = /\ufffd|\{\\uc0\\u/.test(output) || truncated === true || Number(args.offset) > 1;
  const shown = isSuspect ? await showText(path, { args }) : undefined;
  if (!shown) return answer;
  // Instructions from beside the file follow its content.
  const behind = output.slice(output.lastIndexOf(END) + END.length);
  const metadata = { ...ensurePlainObject(answer.metadata), ...shown.metadata };
  return { ...answer, output: shown.output + behind, metadata };
}

/** Returns which lines an answer shows in full. A line that was cut off can't be read, so nothing else counts then. */
export function linesShown(metadata: unknown): SeenLines | undefined {
  const { text, lineStart, lineEnd, totalLines } = ensurePlainObject(ensurePlainObject(metadata).display);
  const isCut = asText(text)
    .split("\n")
    .some(({ length }) => length > SHOWN.characters);
  return isCut || totalLines === undefined
    ? undefined
    : [Number(lineStart), Number(lineEnd), Number(totalLines)];
}

/**
 * What the engine says of a file whose name or bytes look like those of a program. Compare it with a path that is known
 * already: any text that the agent gets can contain this sentence about another file.
 */
export const binaryRefusalOf = (path: string): string => `Cannot read binary file: ${path}`;

/**
 * Returns the text of a file that isn't in UTF-8, or of any that the engine has refused: banks call their tables ".xls",
 * though they are texts. Returns undefined for all other files.
 */
export async function showText(
  path: string,
  { args: { offset, limit } = {}, isRefused = false }: { args?: JsonRecord; isRefused?: boolean },
): Promise<Shown | undefined> {
  const bytes = await readFileNow(path).catch(() => undefined);
  const decoded = bytes && decodeFile(path, bytes);
  if (!decoded || (decoded.encoding === "UTF-8" && !isRefused)) return undefined;
  const lines = unifyLineEnds(decoded.text).replace(/\n$/, "").split("\n");
  const first = Math.max(1, Number(offset) || 1);
  const shown: string[] = [];
  let size = 0;
  for (const line of lines.slice(first - 1, first - 1 + (Number(limit) || SHOWN.lines))) {
    const cut = line.length > SHOWN.characters ? `${line.slice(0, SHOWN.characters)}… (cut off)` : line;
    size += Buffer.byteLength(cut) + 8;
    if (size > SHOWN.bytes) break;
    shown.push(withWholeLetters(cut));
  }
  const last = first - 1 + shown.length;
  const isWhole = last >= lines.length;
  const end = isWhole
    ? `(End of file - total ${lines.length} lines)`
    : `(Showing lines ${first}-${last} of ${lines.length}. Use offset=${last + 1} to continue.)`;
  const numbered = shown.map((line, index) => `${first + index}: ${line}`).join("\n");
  const form = `(The file is encoded in ${decoded.encoding}. Your tools keep that; commands and scripts must, too.)`;
  const text = shown.join("\n");
  const place = { lineStart: first, lineEnd: last, totalLines: lines.length, truncated: !isWhole };
  return {
    output: `<path>${path}</path>\n<type>file</type>\n<content>\n${numbered}\n\n${end}\n${form}\n${END}`,
    metadata: {
      preview: shown.slice(0, 20).join("\n"),
      truncated: !isWhole,
      loaded: [],
      display: { type: "file", path, text, ...place },
    },
  };
}
