// Reads the patches by which some models change files, and applies them.
import { type ChangedLine, placesOf, unifyLineEnds, wholeLines, withChange } from "./lines.ts";

export interface FilePatch {
  kind: "Add" | "Update" | "Delete";
  path: string;
  movedTo?: string;
  pieces: Piece[];
}

interface Piece {
  /** Lines above the change, by which its place is found. */
  marks: string[];
  change: ChangedLine[];
  isAtEnd?: true;
}

const FILE = /^\*\*\* (Add|Update|Delete) File: (.+)$/;
const MOVE = /^\*\*\* Move to: (.+)$/;

export function readPatch(patchText: string): FilePatch[] {
  const lines = unifyLineEnds(patchText).split("\n");
  const begin = lines.findIndex((line) => line.trim() === "*** Begin Patch");
  const end = lines.findLastIndex((line) => line.trim() === "*** End Patch");
  if (begin < 0 || end < begin)
    throw new Error('A patch is "*** Begin Patch", its files, and "*** End Patch".');
  const files: FilePatch[] = [];
  for (const line of lines.slice(begin + 1, end)) readLine(line, files);
  if (files.length === 0) throw new Error("The patch names no file.");
  return files;
}

function readLine(line: string, files: FilePatch[]): void {
  const [, kind, path] = FILE.exec(line) ?? [];
  if (path && (kind === "Add" || kind === "Update" || kind === "Delete")) {
    return void files.push({ kind, path: path.trim(), pieces: [] });
  }
  const file = files.at(-1);
  if (!file) throw new Error(`The patch has a line before its first file: ${line}`);
  const [, movedTo] = MOVE.exec(line) ?? [];
  if (movedTo) return void Object.assign(file, { movedTo: movedTo.trim() });
  const isMark = line.startsWith("@@");
  const last = file.pieces.at(-1);
  // Several marks in a row lead to the place step by step.
  const piece = last && !(isMark && last.change.length > 0) ? last : { marks: [], change: [] };
  if (piece !== last) file.pieces.push(piece);
  if (isMark) {
    const mark = line.slice(2).trim();
    // Some models write the numbers of the lines here, as other kinds of patches have them.
    if (mark && !/^-\d.*@@/.test(mark)) piece.marks.push(mark);
    return;
  }
  if (line === "*** End of File") return void Object.assign(piece, { isAtEnd: true });
  // Some models leave out the blank that begins an empty line.
  const sign = line.charAt(0) || " ";
  if (!" +-".includes(sign))
    throw new Error(`A line of a patch begins with " ", "-" or "+", unlike this: ${line}`);
  piece.change.push({ sign, text: line.slice(1) });
}

export function addedText({ pieces }: FilePatch): string {
  return pieces.flatMap(({ change }) => change.map(({ text }) => `${text}\n`)).join("");
}

/** Throws if the text lacks lines that the patch names. */
export function applyPatch(text: string, { path, pieces }: FilePatch): string {
  const hasEnd = text === "" || text.endsWith("\n");
  let lines = wholeLines(text);
  let from = 0;
  for (const { marks, change, isAtEnd } of pieces) {
    const find = (wanted: string[]) => {
      const earliest = isAtEnd ? Math.max(from, lines.length - wanted.length) : from;
      const [place] = placesOf(lines.slice(earliest), wanted);
      if (place === undefined)
        throw new Error(`${path} lacks these lines, or has them higher up:\n${wanted.join("\n")}`);
      return earliest + place;
    };
    for (const mark of marks) from = find([mark]) + 1;
    const old = change.filter(({ sign }) => sign !== "+").map((line) => line.text);
    const isBelowMark = marks.length > 0 && !isAtEnd;
    const at = old.length > 0 ? find(old) : isBelowMark ? from : lines.length;
    lines = withChange(lines, at, change);
    from = at + change.filter(({ sign }) => sign !== "-").length;
  }
  return lines.join("\n") + (hasEnd && lines.length > 0 ? "\n" : "");
}
