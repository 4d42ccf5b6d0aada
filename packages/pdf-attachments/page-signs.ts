// The characters of a page, found by their place. A table has thousands of lines and fields to look at.
import { type Box, type Pdfium, withMemory } from "./pdfium-functions.ts";

/** A visible character, and its index in the page's text. */
export interface Sign extends Box {
  index: number;
}

const BOX_BYTES = 16;
/** Letters for PDFium's codes of its own: one for signs of unknown meaning, and one for a hyphen at the end of a line. */
const OTHER_LETTERS: Record<number, string> = { 0: "\ufffd", 2: "-" };

export class PageSigns {
  readonly all: readonly Sign[];
  /** Characters by the height of their middle in whole points. */
  readonly #rows = new Map<number, Sign[]>();
  readonly #lowest: number;
  readonly #highest: number;

  constructor(pdfium: Pdfium, textPage: number, letters: readonly string[]) {
    this.all = readSigns(pdfium, textPage, letters);
    for (const sign of this.all) {
      const height = Math.floor(middleOf(sign));
      const row = this.#rows.get(height);
      if (row) row.push(sign);
      else this.#rows.set(height, [sign]);
    }
    this.#lowest = Math.min(...this.#rows.keys());
    this.#highest = Math.max(...this.#rows.keys());
  }

  /** Returns the characters whose middle is in the box, or at most `slack` points above or below it. */
  inside({ left, right, bottom, top }: Box, slack = 0): Sign[] {
    const found: Sign[] = [];
    // A damaged or hostile document has boxes of any size.
    const first = Math.max(Math.floor(bottom - slack), this.#lowest);
    const last = Math.min(top + slack, this.#highest);
    for (let height = first; height <= last; height++) {
      for (const sign of this.#rows.get(height) ?? []) {
        const across = (sign.left + sign.right) / 2;
        const middle = middleOf(sign);
        if (across >= left && across <= right && middle >= bottom - slack && middle <= top + slack)
          found.push(sign);
      }
    }
    return found.sort((a, b) => a.index - b.index);
  }
}

export const middleOf = ({ bottom, top }: Box): number => (bottom + top) / 2;

/** Returns the characters of a page. Joined, they are its text. */
export function readLetters(pdfium: Pdfium, textPage: number): string[] {
  return Array.from({ length: pdfium._FPDFText_CountChars(textPage) }, (_, character) => {
    const code = pdfium._FPDFText_GetUnicode(textPage, character);
    return OTHER_LETTERS[code] ?? String.fromCodePoint(code);
  });
}

function readSigns(pdfium: Pdfium, textPage: number, letters: readonly string[]): Sign[] {
  let next = 0;
  const read = (to: number) =>
    letters.flatMap((letter, character) => {
      const index = next;
      next += letter.length;
      if (letter.trim() === "" || !pdfium._FPDFText_GetLooseCharBox(textPage, character, to)) return [];
      const [left = 0, top = 0, right = 0, bottom = 0] = new Float32Array(pdfium.HEAPU8.buffer, to, 4);
      return [{ index, left, right, bottom, top }];
    });
  return withMemory(pdfium, BOX_BYTES, read) ?? [];
}
