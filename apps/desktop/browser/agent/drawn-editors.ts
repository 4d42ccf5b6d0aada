// Finds editors of code. They keep the field that has the keyboard out of sight, and draw the visible part of their
// text beside it.
import type { Box, DrawnNode } from "./drawn-nodes.ts";

export interface DrawnEditors {
  /** The readable text of each editor, by the index of its field among the nodes. */
  texts: ReadonlyMap<number, string>;
  /** Indexes of the elements that draw editors. Their text is read as the editor's, and nowhere else. */
  surfaces: ReadonlySet<number>;
}

/** The text that one block shows by itself. */
interface Line {
  text: string;
  y: number;
  height: number;
  holdsLines: boolean;
}

/** How many levels above its field an editor's own box may lie. */
const LEVELS = 5;
/** How far from its surface a field may lie. Editors move it aside while it has no place. */
const NEAR_PX = 500;
const FIELD = /^(input|select|textarea)$/;

export function findDrawnEditors(
  nodes: readonly DrawnNode[],
  isHidden: (index: number) => boolean,
): DrawnEditors {
  const texts = new Map<number, string>();
  const surfaces = new Set<number>();
  const lines = linesOnSurfaces(nodes, isHidden);
  if (lines.size === 0) return { texts, surfaces };
  const surfacesIn = new Map<number, number[]>();
  for (const surface of lines.keys()) {
    for (const around of nodesAround(nodes, surface)) listIn(surfacesIn, around).push(surface);
  }
  /** Finds what draws the text of a field: the free surfaces in the innermost box that has any. */
  const surfacesOf = (field: number) => {
    const around = nodesAround(nodes, field).find((one) => surfacesIn.has(one)) ?? -1;
    // Fields far away are traps that sites set for machines.
    if (isFarFrom(nodes[field]?.box, nodes[around]?.box)) return [];
    return (surfacesIn.get(around) ?? []).filter((surface) => !surfaces.has(surface));
  };
  for (const [index, node] of nodes.entries()) {
    const isOutOfSight = isHidden(index) || node.style["z-index"]?.startsWith("-") === true;
    if (isPlainDocument(node) && !isHidden(index)) texts.set(index, textOf(lines.get(index) ?? []));
    if (!isOutOfSight || !isField(node)) continue;
    const own = surfacesOf(index);
    if (own.length > 0) texts.set(index, textOf(own.flatMap((surface) => lines.get(surface) ?? [])));
    for (const surface of own) surfaces.add(surface);
  }
  return { texts, surfaces };
}

function isField({ name, attributes, box }: DrawnNode): boolean {
  if (!box || attributes.get("aria-hidden") === "true") return false;
  if (name === "textarea") return !attributes.has("readonly") && !attributes.has("disabled");
  return attributes.get("role") === "textbox" && attributes.get("aria-multiline") === "true";
}

function isFarFrom(box: Box | undefined, around: Box | undefined): boolean {
  if (!box || !around) return true;
  return (
    Math.abs(box.x - around.x) > around.width + NEAR_PX ||
    Math.abs(box.y - around.y) > around.height + NEAR_PX
  );
}

/**
 * Tells whether an element is field and surface in one. The browser would return its text with line breaks that aren't
 * there.
 */
function isPlainDocument({ style, attributes }: DrawnNode): boolean {
  return style["-webkit-user-modify"] === "read-write-plaintext-only" && attributes.has("contenteditable");
}

function linesOnSurfaces(
  nodes: readonly DrawnNode[],
  isHidden: (index: number) => boolean,
): Map<number, Line[]> {
  const lines = new Map<number, Line[]>();
  const places: ({ surface: number; line: Line } | undefined)[] = [];
  const withFields = new Set<number>();
  for (const [index, node] of nodes.entries()) {
    const { name, parentIndex, style, box, text } = node;
    let place = places[parentIndex];
    // A surface that holds a field is no editor, but for example a frame that a site draws around the field.
    if (place && FIELD.test(name)) withFields.add(place.surface);
    const surface = surfaceOf(nodes, index, place?.surface);
    if (surface === undefined) place = undefined;
    else if (!place || surface === index || (isElement(node) && !style.display?.startsWith("inline"))) {
      const { y = 0, height = 0 } = box ?? {};
      if (place && height >= 1) place.line.holdsLines = true;
      place = { surface, line: { text: "", y, height, holdsLines: false } };
      listIn(lines, surface).push(place.line);
    }
    places.push(place);
    const isSeen = style.visibility !== "hidden" && !isHidden(index);
    if (place && isSeen) place.line.text += name === "br" ? "\n" : text;
  }
  for (const surface of withFields) lines.delete(surface);
  return lines;
}

/** Finds the surface that a node belongs to. A surface has the pointer for text; line numbers don't. */
function surfaceOf(nodes: readonly DrawnNode[], index: number, around?: number): number | undefined {
  const node = nodes[index];
  if (!node || !isElement(node)) return around;
  if (isPlainDocument(node)) return index;
  const outer = around === undefined ? undefined : nodes[around];
  const isDrawing = node.style.cursor === "text" && !FIELD.test(node.name) && node.name !== "label";
  return isDrawing || (outer && isPlainDocument(outer)) ? (around ?? index) : undefined;
}

function isElement({ name, box }: DrawnNode): boolean {
  return box !== undefined && name !== "#text" && name !== "br";
}

function nodesAround(nodes: readonly DrawnNode[], index: number): number[] {
  const around: number[] = [];
  let node = nodes[nodes[index]?.parentIndex ?? -1];
  for (let at = nodes[index]?.parentIndex ?? -1; node && around.length < LEVELS; node = nodes[at]) {
    if (/^(body|html|#document)$/.test(node.name)) break;
    around.push(at);
    at = node.parentIndex;
  }
  return around;
}

function textOf(lines: readonly Line[]): string {
  const shown = lines.filter(({ text, height, holdsLines }) => text !== "" || (height >= 1 && !holdsLines));
  const rows: Line[] = [];
  for (const line of shown.toSorted((one, next) => one.y - next.y)) {
    const last = rows.at(-1);
    // The cursor and the marking of a line lie over the line itself.
    const isOver = last && line.y - last.y < Math.min(line.height, last.height) / 2;
    if (!isOver) rows.push(line);
    else if (line.text.trim().length > last.text.trim().length) rows[rows.length - 1] = line;
  }
  const texts = rows.map(({ text }) => text.replace(/\n$/, ""));
  return texts
    .join("\n")
    .replace(/\u00a0/g, " ")
    .replace(/\u200b/g, "");
}

function listIn<Item>(lists: Map<number, Item[]>, key: number): Item[] {
  const list = lists.get(key) ?? [];
  lists.set(key, list);
  return list;
}
