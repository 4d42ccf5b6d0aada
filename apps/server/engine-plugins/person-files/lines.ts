// Changes the lines of a text as the agent wants it, and leaves all others as they are, down to their ends. The agent
// sees each line end as "\n", and writes it so.
import { diffArrays } from "diff";

/** A line of a change: kept (" "), removed ("-") or added ("+"). */
export interface ChangedLine {
  sign: string;
  text: string;
}

/** Longest time for comparing two texts, as the engine serves nobody meanwhile. */
export const COMPARING_MS = 300;

export function unifyLineEnds(text: string): string {
  // Old programs of Macs end lines with "\r" alone.
  return text.includes("\n") ? text.replaceAll("\r\n", "\n") : text.replaceAll("\r", "\n");
}

/** Gives the changed text the line ends of the original. */
export function restoreLineEnds(original: string, changed: string): string {
  const ends: string[] = original.match(original.includes("\n") ? /\r?\n/g : /\r/g) ?? [];
  const counts = new Map<string, number>();
  for (const end of ends) counts.set(end, (counts.get(end) ?? 0) + 1);
  const [[usual = "\n"] = []] = [...counts].sort(([, one], [, other]) => other - one);
  if (counts.size < 2) return changed.replaceAll("\n", usual);
  // Both kinds of line ends, such as those of rows, and of lines within a cell.
  const after = changed.split("\n");
  const kept = endsOfChanged(unifyLineEnds(original).split("\n"), after, ends);
  return after.map((line, at) => (at === after.length - 1 ? line : line + (kept[at] ?? usual))).join("");
}

/** Keeps a missing line end at the end of a file. The agent doesn't see whether there is one. */
export function withEndOf(before: string, text: string): string {
  const body = text.replace(/\n$/, "");
  return body && before.endsWith("\n") ? `${body}\n` : body;
}

/**
 * Returns the ends of the new lines. A changed line keeps its own, counted from the end of the changed piece, and an
 * added one gets that of the line above.
 */
function endsOfChanged(before: string[], after: string[], ends: string[]): (string | undefined)[] {
  const found: (string | undefined)[] = [];
  let place = 0;
  let replaced: (string | undefined)[] = [];
  for (const { added, removed, count } of diffArrays(before, after, { timeout: COMPARING_MS }) ?? []) {
    const own = added ? replaced : Array.from({ length: count }, (_, index) => ends[place + index]);
    if (!added) place += count;
    replaced = removed ? own : [];
    if (removed) continue;
    for (let left = count; left > 0; left--) found.push(own[own.length - left] ?? found.at(-1));
  }
  return found;
}

/**
 * Returns the places of the wanted lines. If there are none, blanks and the form of quotes and dashes don't count, as
 * models write them in a form of their own.
 */
export function placesOf(lines: readonly string[], wanted: readonly string[]): number[] {
  for (const form of [(line: string) => line, (line: string) => line.trimEnd(), simplified]) {
    const [have, want] = [lines.map(form), wanted.map(form)];
    const places = have.flatMap((_, at) =>
      want.every((line, index) => have[at + index] === line) ? [at] : [],
    );
    if (places.length > 0) return places;
  }
  return [];
}

/** Signs that models write in their first form only. */
const SIGNS = ["-‐‑‒–—―−", "'‘’‚‛", '"“”„‟«»'];

function simplified(line: string): string {
  return SIGNS.reduce(
    (text, signs) => text.replace(new RegExp(`[${signs}]`, "g"), signs.charAt(0)),
    line.normalize("NFKC").trim(),
  );
}

/** Returns a pattern for the text with blanks, quotes and dashes in any form. */
function patternOf(text: string): string {
  const plain = text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
  const signs = SIGNS.reduce((all, some) => all.replace(new RegExp(`[${some}]`, "g"), `[${some}]`), plain);
  // Begins with the first of many blanks only. A table of fixed width would otherwise take minutes.
  return signs.replace(/[^\S\n]+/g, "(?<![^\\S\\n])[^\\S\\n]+");
}

/**
 * Replaces a text whose blanks, quotes and dashes may have another form in the file. What the change keeps stays in
 * that form. Returns undefined unless the text stands there exactly once.
 */
function replaceWithin(text: string, old: string, fresh: string): string | undefined {
  const longest = Math.min(old.length, fresh.length);
  let start = 0;
  while (start < longest && old[start] === fresh[start]) start++;
  let end = 0;
  while (end < longest - start && old.at(-1 - end) === fresh.at(-1 - end)) end++;
  const pieces = [old.slice(0, start), old.slice(start, old.length - end), old.slice(old.length - end)];
  const pattern = new RegExp(pieces.map((piece) => `(${patternOf(piece)})`).join(""), "g");
  if (text.match(pattern)?.length !== 1) return undefined;
  const added = fresh.slice(start, fresh.length - end);
  return text.replace(pattern, (_, before: string, _old, after: string) => before + added + after);
}

/** Puts a change into the lines, from the given place on. Lines that the change keeps stay as they are there. */
export function withChange(lines: readonly string[], at: number, change: readonly ChangedLine[]): string[] {
  let place = at;
  const changed = change.flatMap(({ sign, text }) => {
    if (sign === "+") return [text];
    const line = lines[place++];
    return sign === "-" || line === undefined ? [] : [line];
  });
  return [...lines.slice(0, at), ...changed, ...lines.slice(place)];
}

/**
 * Replaces a text that stands there once, or everywhere if `isEverywhere` is set. Throws if it isn't clear what to
 * replace.
 */
export function replaceText(text: string, old: string, fresh: string, isEverywhere: boolean): string {
  const count = text.split(old).length - 1;
  if (count === 1 || (count > 1 && isEverywhere)) return text.replaceAll(old, () => fresh);
  if (count > 1) {
    throw new Error(
      `Found multiple matches for oldString: ${count}. Add lines around it until it is there once, or set replaceAll.`,
    );
  }
  const [oldLines, newLines] = [wholeLines(old), wholeLines(fresh)];
  const lines = text.split("\n");
  const [place, another] = placesOf(lines, oldLines);
  const within = place === undefined ? replaceWithin(text, old, fresh) : undefined;
  if (within !== undefined) return within;
  if (place === undefined || another !== undefined) {
    throw new Error(
      "Could not find oldString in the file. Read it again, and write the lines as they are there.",
    );
  }
  const pieces = diffArrays(oldLines, newLines);
  const change = pieces.flatMap(({ added, removed, value }) =>
    value.map((line) => ({ sign: added ? "+" : removed ? "-" : " ", text: line })),
  );
  return withChange(lines, place, change).join("\n");
}

/** Returns the lines of a text, whether or not the last one has an end. */
export function wholeLines(text: string): string[] {
  return text === "" ? [] : text.replace(/\n$/, "").split("\n");
}
