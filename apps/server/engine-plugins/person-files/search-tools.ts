// The agent's tools that look for files and for texts in them. They have the names and arguments of the engine's own,
// which know UTF-8 only, fail for a whole folder because of one other letter, and go on when the turn has ended.
import { stat } from "node:fs/promises";
import { basename, dirname, join, relative, resolve } from "node:path";
import { realTarget } from "@tidewell/base/contain.ts";
import { withWholeLetters } from "@tidewell/base/encoded-text.ts";
import * as z from "zod";
import { SHOWN } from "../../engine/calls/seen-versions.ts";
import { pathAsThere } from "../ground-rules/spelled-paths.ts";
import { defineTool, type PluginTool, type ToolCall } from "../plugin-host.ts";
import { askForFolders, decodeFile, readFileNow } from "./file-changes.ts";
import { search } from "./search-program.ts";

const MOST = 100;
const CUT = "(Results truncated. Consider using a more specific path or pattern.)";
/** Matches what no text in UTF-8 has: a beginning of a letter without its rest, or a rest without a beginning. */
const OTHER_ENCODING = "(?-u:(?:^|[\\x00-\\x7f])[\\x80-\\xbf]|[\\xc0-\\xff](?:[\\x00-\\x7f\\xc0-\\xff]|$))";
/** A command can't have any number of arguments. */
const FILES_AT_ONCE = 500;

/** Matches a pattern that begins with a place, as "/home/ada/*.csv" or "./src/*.ts". Others hold for the searched folder. */
const PATH_AND_NAMES = /^((?:\.\.)?\/[^*?[{]*|\.\.?)(\/.+)$/;

const PATH = z.string().optional().describe("The folder to search. The workspace's if left out");

interface Match {
  file: string;
  line: string;
  text: string;
}

export function searchTools(folder: string): Record<string, PluginTool> {
  /** Returns the folder to search, and what to search there. */
  async function placeOf(call: ToolCall, path = "", below = ""): Promise<{ cwd: string; target: string }> {
    const place = await realTarget(await pathAsThere(resolve(folder, path, below)));
    const isFile = (await stat(place)).isFile();
    const cwd = isFile ? dirname(place) : place;
    await askForFolders(call, folder, new Map([[cwd, place]]));
    return { cwd, target: isFile ? basename(place) : "." };
  }

  async function ask(call: ToolCall, permission: string, pattern: string, metadata: object): Promise<void> {
    await call.ask({ permission, patterns: [pattern], always: ["*"], metadata: { pattern, ...metadata } });
  }

  return {
    grep: defineTool({
      description:
        "Searches the texts of files for a regular expression, whatever the files' encoding. Returns paths with the lines that match. Leaves out what the project ignores.",
      args: {
        pattern: z.string().describe("The regular expression"),
        path: PATH,
        include: z.string().optional().describe('Only files with such names, as "*.csv" or "*.{ts,tsx}"'),
      },
      async run({ pattern, path, include }, call) {
        const { cwd, target } = await placeOf(call, path);
        await ask(call, "grep", pattern, { ...(path && { path }), ...(include && { include }) });
        const matches = await findText(bothForms(pattern), { cwd, target, names: globs(include), call });
        const shown = matches.slice(0, MOST);
        const lines = shown.flatMap(({ file, line, text }, at) => [
          ...(file === shown[at - 1]?.file ? [] : ["", `${join(cwd, file)}:`]),
          `  Line ${line}: ${text}`,
        ]);
        const truncated = matches.length > MOST;
        const output = [`Found ${shown.length} matches`, ...lines, ...(truncated ? ["", CUT] : [])].join(
          "\n",
        );
        return {
          title: pattern,
          output: shown.length > 0 ? output : "No files found",
          metadata: { matches: shown.length, truncated },
        };
      },
    }),

    glob: defineTool({
      description:
        'Finds files by their names, as "*.csv" or "src/**/*.ts". Leaves out what the project ignores.',
      args: { pattern: z.string().describe("The pattern of the names"), path: PATH },
      async run({ pattern, path }, call) {
        const [, start, names = pattern] = PATH_AND_NAMES.exec(pattern) ?? [];
        const { cwd } = await placeOf(call, path, start);
        await ask(call, "glob", pattern, { ...(path && { path }) });
        const hidden = /(?:^|\/)\.\w/.test(names) ? ["--hidden"] : [];
        const args = ["--files", "--null", ...hidden, ...globs(names)];
        const found = await search({ cwd, args, signal: call.signal, end: "\0", most: MOST + 1 });
        const files = found.slice(0, MOST).map((file) => join(cwd, letters(file)));
        const truncated = found.length > MOST;
        return {
          title: relative(call.root, cwd),
          output: [...files.sort(), ...(truncated ? ["", CUT] : [])].join("\n") || "No files found",
          metadata: { count: files.length, truncated },
        };
      },
    }),
  };
}

interface Place {
  cwd: string;
  target: string;
  names: string[];
  call: ToolCall;
}

/** Returns some more matches than are shown, if there are so many. */
async function findText(pattern: string, { cwd, target, names, call: { signal } }: Place): Promise<Match[]> {
  const find = async (...args: string[]): Promise<Match[]> => {
    const form = ["--hidden", "--line-number", "--with-filename", "--null", "--no-heading"];
    const width = [`--max-columns=${SHOWN.characters}`, "--max-columns-preview"];
    const most = 10 * MOST;
    const lines = await search({ cwd, args: [...form, ...width, "-e", pattern, ...args], signal, most });
    // Without a line, the program only says that it has left out the rest of a file.
    return lines.filter((line) => line.includes("\0")).map(matchOf);
  };
  // Unlike a list of names, counts leave out programs, pictures and the like.
  const count = ["--hidden", "--count", "--with-filename", "--null", ...names, "-e", OTHER_ENCODING];
  const [matches, others] = await Promise.all([
    find(...names, "--", target),
    search({ cwd, args: [...count, "--", target], signal }),
  ]);
  const byEncoding = new Map<string, string[]>();
  for (const record of others) {
    signal.throwIfAborted();
    const file = letters(record.slice(0, record.indexOf("\0")));
    const path = join(cwd, file);
    const bytes = await readFileNow(path).catch(() => undefined);
    const { encoding } = (bytes && decodeFile(path, bytes)) ?? {};
    if (encoding) byEncoding.set(encoding, [...(byEncoding.get(encoding) ?? []), file]);
  }
  const found = new Map<string, Match[]>();
  for (const [encoding, files] of byEncoding) {
    for (let at = 0; at < files.length; at += FILES_AT_ONCE) {
      const some = files.slice(at, at + FILES_AT_ONCE);
      // The program doesn't know each encoding. What it has found without that is better than nothing.
      const matches = await find(`--encoding=${encoding}`, "--", ...some).catch(() => undefined);
      signal.throwIfAborted();
      for (const file of matches ? some : []) found.set(file, []);
      for (const match of matches ?? []) found.get(match.file)?.push(match);
    }
  }
  return [...matches.filter(({ file }) => !found.has(file)), ...[...found.values()].flat()].sort(
    (one, other) => (one.file < other.file ? -1 : one.file > other.file ? 1 : 0),
  );
}

function matchOf(record: string): Match {
  const [, file = "", line = "", text = ""] = /^([^\0]*)\0(\d+):([\s\S]*)$/.exec(record) ?? [];
  return { file: letters(file), line, text: letters(text).trimEnd() };
}

const letters = (bytes: string): string => withWholeLetters(Buffer.from(bytes, "latin1").toString());

/** Matches what has no other form in a regular expression: a sign that is taken as it is, and a set of letters. */
const LETTERS = /\\[\s\S]|\[(?:\\[\s\S]|[^\\\]])*\]|[^\0-\x7f]/gu;

/** Finds "ü" also where it is a "u" with two dots behind it, as a Mac writes it. */
function bothForms(pattern: string, begin = "(?:", or = "|", end = ")"): string {
  return pattern.normalize("NFC").replace(LETTERS, (letter) => {
    const pieces = letter.normalize("NFD");
    return letter === pieces || letter.length > 2 ? letter : begin + letter + or + pieces + end;
  });
}

/** Names are compared byte by byte, and each name in a path may have its own form. The last pattern that fits wins. */
function globs(pattern = ""): string[] {
  // An older `rg` takes no braces inside others.
  const hasLettersInBraces = /\{[^}]*[^\0-\x7f]/.test(pattern);
  const forms = hasLettersInBraces
    ? [pattern.normalize("NFC"), pattern.normalize("NFD")]
    : [bothForms(pattern, "{", ",", "}")];
  return [...forms, "!.git"].filter(Boolean).map((one) => `--glob=${one}`);
}
