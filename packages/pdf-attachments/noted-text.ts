// Puts what people have added to a page into the page's text, in square brackets at the place where they have put it.
import type { PageNote } from "./page-notes.ts";
import { middleOf, type PageSigns, type Sign } from "./page-signs.ts";
import type { Box } from "./pdfium-functions.ts";

export interface NotedPage {
  /** The page's text, and behind it that of the notes. */
  text: string;
  /** Length of the page's own text. */
  ownLength: number;
  notes: readonly PageNote[];
  /** Thin level lines on the page. Some of them strike out words. */
  lines: readonly Box[];
  signs: PageSigns;
}

interface Insertion {
  index: number;
  words: string;
}

/** How thick a line through words is at most, and how far from their middle, as a part of their height. */
const MIDDLE = 0.22;
/** How far above and below a line letters are looked for, in points. This suffices for the largest ones. */
const LARGEST_SLACK = 10;
/** How much of a line must lie on words. Lines of tables and charts go on beyond them. */
const PART_ON_WORDS = 0.4;
/**
 * Factors by which the distance to words behind, above and below a note counts more. The words before it most often
 * name what was filled in.
 */
const [BEHIND, ABOVE, BELOW] = [2, 5, 8];

export function textWithNotes({ text, ownLength, notes, lines, signs }: NotedPage): string {
  const isOwn = ({ index }: Sign) => index < ownLength;
  const own = signs.all.filter(isOwn);

  const struck = lines.flatMap((line) => {
    const isThrough = (sign: Sign) =>
      Math.max(Math.abs(middleOf(sign) - middleOf(line)), line.top - line.bottom) <
      MIDDLE * (sign.top - sign.bottom);
    const under = signs.inside(line, LARGEST_SLACK).filter((sign) => isOwn(sign) && isThrough(sign));
    const length = Math.max(...under.map(({ right }) => right)) - Math.min(...under.map(({ left }) => left));
    return length > PART_ON_WORDS * (line.right - line.left) ? around(text, under, "struck out") : [];
  });
  const added = notes.flatMap((note) => {
    const under = note.marked.flatMap((box) => signs.inside(box)).sort((a, b) => a.index - b.index);
    const marks = around(text, under.filter(isOwn), note.kind);
    const shown = signs.inside(note.place).filter((sign) => !isOwn(sign));
    const look = text.slice(shown.at(0)?.index ?? 0, (shown.at(-1)?.index ?? -1) + 1).trim();
    const words = describe(note, look);
    if (!words) return marks;
    const last = marks.at(-1);
    return [
      ...marks,
      last ? { index: last.index, words: ` [${words}]` } : besideNearest(text, own, note, words),
    ];
  });
  return insert(text.slice(0, ownLength), [...struck, ...added]);
}

function describe({ kind, words, author }: PageNote, look: string): string {
  // Long words may reach beyond their field, and choices have other words than their value.
  const longer = look.length < words.length ? words : look;
  if (kind === "tick") return "ticked";
  if (kind === "field") return longer && `filled in: ${longer}`;
  if (kind === "typed") return longer && `added: ${longer}`;
  const comment = words && `comment${author && ` by ${author}`}: ${words}`;
  if (kind !== "drawing") return comment;
  return ["signed, stamped or drawn here", look, comment].filter(Boolean).join("; ");
}

/** Puts brackets around each run of these characters. */
function around(text: string, signs: readonly Sign[], title: string): Insertion[] {
  const insertions: Insertion[] = [];
  let end = -1;
  for (const { index } of signs) {
    if (end < 0 || text.slice(end, index).trim() !== "") {
      if (end >= 0) insertions.push({ index: end, words: "]" });
      insertions.push({ index, words: `[${title}: ` });
    }
    end = index + 1;
  }
  return end < 0 ? [] : [...insertions, { index: end, words: "]" }];
}

/** Puts the words of a note beside the nearest word of the page. */
function besideNearest(text: string, own: readonly Sign[], { place }: PageNote, words: string): Insertion {
  let nearest: { sign: Sign; distance: number } | undefined;
  for (const sign of own) {
    const middle = middleOf(sign);
    const across = Math.max(place.left - sign.right, 0) + Math.max(sign.left - place.right, 0) * BEHIND;
    const up = Math.max(middle - place.top, 0) * ABOVE + Math.max(place.bottom - middle, 0) * BELOW;
    const distance = across + up;
    if (!nearest || distance <= nearest.distance) nearest = { sign, distance };
  }
  if (!nearest) return { index: 0, words: `[${words}]\n` };
  // Go to the beginning or the end of the word.
  let { index } = nearest.sign;
  const isBehind = nearest.sign.left >= place.right;
  const isInWord = (at: number) => text.charAt(at).trim() !== "";
  if (isBehind) while (isInWord(index - 1)) index--;
  else while (isInWord(index)) index++;
  return { index, words: isBehind ? `[${words}] ` : ` [${words}]` };
}

function insert(text: string, insertions: Insertion[]): string {
  let [result, from] = ["", 0];
  for (const { index, words } of insertions.sort((a, b) => a.index - b.index)) {
    result += text.slice(from, index) + words;
    from = Math.min(index, text.length);
  }
  return result + text.slice(from);
}
