// How an outline is written. Where line breaks and blanks count, in code and in fields, each line stands behind a bar,
// exactly as it is. Every line begins with a sign of ours, so that no text can pass for an element.
//   - text: Tea 4 €
//   - textbox "Recipe" [e3]:
//     | Take:
//     |   * tea
import type { Box } from "./drawn-nodes.ts";

interface Line {
  depth: number;
  /** The element at the start of the line, or undefined for the page's own text. */
  element?: string;
  text: string;
  isVerbatim: boolean;
}

/** How the page draws a text. */
export interface TextLook {
  /** Whether blanks and line breaks are shown as they are written, as in code. */
  isInVerbatim: boolean;
  /** Number of the line of text in which the node stands. A wrapped line is still one. */
  line: number;
  box: Box | undefined;
}

interface OpenText {
  line: Line;
  box: Box | undefined;
  /** The line's number in `TextLook`. Undefined until the text that follows tells. */
  drawnLine: number | undefined;
  /** Where the text of that drawn line begins. */
  start: number;
}

const GAP_PX = 2;
/** Matches the invisible characters that editors put into empty lines. */
const INVISIBLE = /[\u200b\ufeff]/g;

export class OutlineLines {
  readonly #lines: Line[] = [];
  /** The text that may still go on, and where its last part is drawn. */
  #open: OpenText | undefined;

  /** Adds a line for an element. `value` is the text in a field. */
  addElement(depth: number, element: string, value = ""): void {
    this.#lines.push({ depth, element, text: value, isVerbatim: true });
    this.close();
  }

  /** Adds an element with its content one step further in. A single plain text becomes the element's name instead. */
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

  /** Adds text of the page. What the page draws on another line begins another line here, too. */
  addText(depth: number, text: string, look: Partial<TextLook> = {}): void {
    const { isInVerbatim = false, box, line: drawnLine = this.#open?.drawnLine } = look;
    if (this.#open?.drawnLine !== undefined && drawnLine !== this.#open.drawnLine)
      this.#endLine(isInVerbatim);
    const before = this.#open?.line.depth === depth ? this.#open : undefined;
    const line = before?.line ?? { depth, text: "", isVerbatim: isInVerbatim };
    if (!before) this.#lines.push(line);
    // Two numbers side by side must not read as one.
    const isNewWord = !isInVerbatim && areApart(before?.box, box) && wouldJoin(line.text, text);
    line.text += (isNewWord ? " " : "") + text.replace(INVISIBLE, "");
    // A word of code within a sentence doesn't make the sentence code.
    line.isVerbatim &&= isInVerbatim;
    this.#open = { line, box, drawnLine, start: before?.start ?? 0 };
  }

  /** Ends a drawn line. Code has an element for each of its lines, and these stay together. */
  #endLine(isInVerbatim: boolean): void {
    const open = this.#open;
    if (!open || !isInVerbatim || !open.line.isVerbatim) this.close();
    else {
      if (!open.line.text.slice(open.start).endsWith("\n")) open.line.text += "\n";
      open.start = open.line.text.length;
    }
  }

  close(): void {
    this.#open = undefined;
  }

  toString(): string {
    return this.#lines.filter(isShown).map(written).join("\n");
  }
}

export function hasWords(text: string): boolean {
  return /[\p{L}\p{N}]/u.test(text);
}

export function folded(text: string): string {
  return text.replace(INVISIBLE, "").replace(/\s+/g, " ").trim();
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

/** Keeps a field's text exactly as it is, even a line break at its end: the agent may have to write it all again. */
function exactText({ element, text }: Line): string {
  return element ? text : text.trimEnd();
}

function areApart(one: Box | undefined, next: Box | undefined): boolean {
  return !!one && !!next && (next.x > one.x + one.width + GAP_PX || next.y >= one.y + one.height);
}

function wouldJoin(before: string, after: string): boolean {
  return /^[\p{L}\p{N}]{2}$/u.test(`${before.slice(-1)}${after.slice(0, 1)}`);
}
