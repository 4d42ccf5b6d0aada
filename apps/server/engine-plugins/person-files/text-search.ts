// Finds texts in files of any encoding. The program that searches knows UTF-8, and must be told all others.
import { join } from "node:path";
import { isMostlyUtf8, withWholeLetters } from "@tidewell/base/encoded-text.ts";
import { SHOWN } from "../../engine/calls/seen-versions.ts";
import { decodeFile, readFileNow } from "./file-changes.ts";
import { alsoByNumber, looserPattern } from "./search-patterns.ts";
import { type Search, search } from "./search-program.ts";

/** Matches what no text in UTF-8 has: a beginning of a letter without its rest, or a rest without a beginning. */
const OTHER_ENCODING = "(?-u:(?:^|[\\x00-\\x7f])[\\x80-\\xbf]|[\\xc0-\\xff](?:[\\x00-\\x7f\\xc0-\\xff]|$))";
/** A command can't have any number of arguments. */
const FILES_AT_ONCE = 50;

export interface TextSearch {
  cwd: string;
  target: string;
  /** Arguments that choose files by their names. */
  names: string[];
  isLeftOut(path: string): boolean;
  signal: AbortSignal;
  /** Matches that are needed at least, if there are so many. */
  least: number;
}

export interface Match {
  file: string;
  line: string;
  text: string;
}

/**
 * Returns the matches in the order of the files' names. Where there are more than needed, some of the last are missing.
 */
export async function findText(pattern: string, options: TextSearch): Promise<Match[]> {
  const { cwd, target, names, signal, least } = options;
  const known = new Map<string, boolean>();
  const isWanted = (record: string) => {
    const file = fileOf(record);
    // Without a file, the program only says that it has left out the rest of one.
    if (file === undefined) return false;
    const isLeftOut = known.get(file) ?? options.isLeftOut(join(cwd, file));
    known.set(file, isLeftOut);
    return !isLeftOut;
  };
  /**
   * Lets "$" match before "\r\n", too. In this mode, the program refuses a pattern with "\r", which works without it.
   */
  const searchLines = (args: string[], limits: Pick<Search, "isWanted" | "most"> = {}) => {
    const all = { ...limits, cwd, signal };
    return search({ ...all, args: ["--crlf", ...args] }).catch(() => search({ ...all, args }));
  };
  const find = async (...args: string[]): Promise<Match[]> => {
    const form = ["--hidden", "--line-number", "--with-filename", "--null", "--no-heading"];
    const width = [`--max-columns=${SHOWN.characters}`, "--max-columns-preview"];
    const all = [...form, ...width, "-e", alsoByNumber(pattern), ...args];
    return (await searchLines(all, { isWanted, most: 10 * least })).map(matchOf);
  };
  const filesWith = async (one: string): Promise<string[]> => {
    // Unlike a list of names, counts leave out programs, pictures and the like.
    const count = ["--hidden", "--count", "--with-filename", "--null", ...names, "-e", one, "--", target];
    return (await searchLines(count)).flatMap((record) => fileOf(record) ?? []);
  };
  const [matches, others] = await Promise.all([find(...names, "--", target), filesWith(OTHER_ENCODING)]);
  // First search these files by a looser pattern, as finding out a file's encoding takes far longer.
  const looser = others.length > 0 ? looserPattern(pattern) : undefined;
  const likely = new Set(looser === undefined ? others : await filesWith(looser).catch(() => others));
  const unsure = others.filter((file) => likely.has(file)).sort();
  const found = new Map<string, Match[]>();
  for (let at = 0; at < unsure.length && [...found.values()].flat().length < least; at += FILES_AT_ONCE) {
    const byEncoding = await groupByEncoding(unsure.slice(at, at + FILES_AT_ONCE), options);
    for (const [encoding, files] of byEncoding) {
      // The program doesn't know each encoding. What it has found without that is better than nothing.
      const matches = await find(`--encoding=${encoding}`, "--", ...files).catch(() => undefined);
      signal.throwIfAborted();
      for (const file of matches ? files : []) found.set(file, []);
      for (const match of matches ?? []) found.get(match.file)?.push(match);
    }
  }
  return [...matches.filter(({ file }) => !found.has(file)), ...[...found.values()].flat()].sort(
    (one, other) => (one.file < other.file ? -1 : one.file > other.file ? 1 : 0),
  );
}

/** Groups files by their encoding. Leaves out those in UTF-8, and those that are no text. */
async function groupByEncoding(
  files: readonly string[],
  { cwd, signal }: Pick<TextSearch, "cwd" | "signal">,
): Promise<Map<string, string[]>> {
  const groups = new Map<string, string[]>();
  for (const file of files) {
    signal.throwIfAborted();
    const path = join(cwd, file);
    const bytes = await readFileNow(path).catch(() => undefined);
    // A single wrong byte doesn't make a long log a text in another encoding.
    const { encoding } = (bytes && !isMostlyUtf8(bytes) && decodeFile(path, bytes)) || {};
    if (encoding) groups.set(encoding, [...(groups.get(encoding) ?? []), file]);
  }
  return groups;
}

function fileOf(record: string): string | undefined {
  const end = record.indexOf("\0");
  return end < 0 ? undefined : letters(record.slice(0, end));
}

function matchOf(record: string): Match {
  const [, file = "", line = "", text = ""] = /^([^\0]*)\0(\d+):([\s\S]*)$/.exec(record) ?? [];
  return { file: letters(file), line, text: letters(text).trimEnd() };
}

/** Returns the text of bytes that the program has printed. */
export const letters = (bytes: string): string => withWholeLetters(Buffer.from(bytes, "latin1").toString());
