// How an outline is written. Where line breaks and blanks count, in code and in fields, each line stands behind a bar,
// exactly as it is. Every line begins with a sign of ours, so that no text can pass for an element.
//   - text: Tea 4 €
//   - textbox "Recipe" [e3]:
//     | Take:
//     |   * tea
import type { Box } from "./visibility.ts";

interface Line {
  depth: number;
  /** Absent for the page's text. */
  element?: string;
  text: string;
  isVerbatim: boolean;
}

const GAP_PX = 2;

export class OutlineLines {
  readonly #lines: Line[] = [];
  /** The text that more may follow, and where its last part is drawn. */
  #open: { line: Line; box: Box | undefined } | undefined;

  /** `value` is what stands in a field. */
  addElement(depth: number, element: string, value = ""): void {
    this.#lines.push({ depth, element, text: value, isVerbatim: true });
    this.close();
  }

  /** Its content follows one step further in, or as its name where that is one plain text. */
  addHolder(depth: number, role: string, after: string, addContent: () => void): void {
    const holder = { depth, element: `${role}${after}`, text: "", isVerbatim: false };
    const start = this.#lines.push(holder);
    this.close();
    addContent();
    this.close();
    const [only, other] = this.#lines.slice(start).filter(isShown);
    if (!only || other || only.element || isBlock(only)) return;
    holder.element = `${role} ${JSON.stringify(folded(only.text))}${after}`;
    this.#lines.length = start;
  }

  addText(depth: number, text: string, isVerbatim = false, box?: Box): void {
    const before = this.#open?.line.depth === depth ? this.#open : undefined;
    const line = before?.line ?? { depth, text: "", isVerbatim };
    if (!before) this.#lines.push(line);
    // Two numbers side by side must not read as one.
    const isNewWord = !isVerbatim && areApart(before?.box, box) && wouldJoin(line.text, text);
    line.text += isNewWord ? ` ${text}` : text;
    // A word of code within a sentence doesn't make that code.
    line.isVerbatim &&= isVerbatim;
    this.#open = { line, box };
  }

  /** Of code that has an element for each line, the lines stay together. */
  endLine(isInVerbatim = false): void {
    const line = this.#open?.line;
    if (!isInVerbatim || !line?.isVerbatim) this.close();
    else if (!line.text.endsWith("\n")) line.text += "\n";
  }

  close(): void {
    this.#open = undefined;
  }

  toString(): string {
    return this.#lines.filter(isShown).map(written).join("\n");
  }
}

export function folded(text: string): string {
  return text
    .replace(/\u200b/g, "")
    .replace(/\s+/g, " ")
    .trim();
}

function written(line: Line): string {
  const indent = "  ".repeat(line.depth);
  const start = `${indent}- ${line.element ?? "text"}`;
  if (line.text === "") return start;
  if (!isBlock(line)) return `${start}: ${folded(line.text)}`;
  const rows = exactText(line).split(/\r\n?|\n/);
  return [`${start}:`, ...rows.map((row) => `${indent}  |${row && ` ${row}`}`)].join("\n");
}

function isShown({ element, text }: Line): boolean {
  return element !== undefined || text.trim() !== "";
}

function isBlock(line: Line): boolean {
  return line.isVerbatim && exactText(line) !== folded(line.text);
}

/** In a field even a line break at the end counts: the agent may have to write it all again. */
function exactText({ element, text }: Line): string {
  return element ? text : text.trimEnd();
}

function areApart(one: Box | undefined, next: Box | undefined): boolean {
  return !!one && !!next && (next.x > one.x + one.width + GAP_PX || next.y >= one.y + one.height);
}

function wouldJoin(before: string, after: string): boolean {
  return /^[\p{L}\p{N}]{2}$/u.test(`${before.slice(-1)}${after.slice(0, 1)}`);
}
