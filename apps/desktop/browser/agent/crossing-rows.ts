// Finds rows that lie across the columns of a table, such as the hours of a calendar's week. Sites draw them over or
// beside the columns, as rows of their own, which they hide from programs that read a page aloud. People press where a
// row meets a column.
import type { DrawnNode } from "./drawn-nodes.ts";
import { folded } from "./outline-lines.ts";

export interface CrossingRow {
  /** The browser's number of the row. */
  element: number;
  name: string;
}

export interface Crossings {
  /** The rows that lie across columns, by the index of the table's row that holds these columns. */
  rows: ReadonlyMap<number, readonly CrossingRow[]>;
  /** The heading of each such column, by the index of the column's cell. */
  columns: ReadonlyMap<number, string>;
}

type DrawnRow = CrossingRow & { index: number; top: number; bottom: number };

const MAX_NAME = 20;
/** Fewer rows may be mere decoration. */
const MIN_ROWS = 4;
const NEAR_PX = 3;

export function findCrossingRows(
  nodes: readonly DrawnNode[],
  isHidden: (index: number) => boolean,
): Crossings {
  const rows = new Map<number, CrossingRow[]>();
  const columns = new Map<number, string>();
  const drawn = findUnreadRows(nodes, isHidden);
  if (drawn.length < MIN_ROWS) return { rows, columns };
  for (const [index, node] of nodes.entries()) {
    const { box } = node;
    if (!box || !isA(node, "tr", "row") || isHidden(index)) continue;
    const isBeside = ({ top, bottom }: DrawnRow) =>
      top >= box.y - NEAR_PX && bottom <= box.y + box.height + NEAR_PX;
    const table = tableAround(nodes, index);
    const own = drawn.filter(
      (row) => isBeside(row) && isWithin(nodes, row.index, table) && !isWithin(nodes, row.index, index),
    );
    if (own.length < MIN_ROWS) continue;
    rows.set(index, own);
    for (const [cell, { parentIndex }] of nodes.entries())
      if (parentIndex === index) columns.set(cell, headingOf(nodes, cell, table));
  }
  return { rows, columns };
}

/** Finds the rows that hold one short text and are hidden from screen readers. */
function findUnreadRows(nodes: readonly DrawnNode[], isHidden: (index: number) => boolean): DrawnRow[] {
  /** The only text within each node, or null where there are several. */
  const held: (string | null | undefined)[] = nodes.map(({ text }) => text.trim() || undefined);
  for (const [index, { parentIndex }] of [...nodes.entries()].reverse()) {
    if (held[index] !== undefined && parentIndex >= 0)
      held[parentIndex] = held[parentIndex] === undefined ? held[index] : null;
  }
  const isUnread: boolean[] = [];
  return nodes.flatMap(({ id, parentIndex, attributes, box }, index) => {
    isUnread[index] = isUnread[parentIndex] === true || attributes.get("aria-hidden") === "true";
    const name = held[index];
    const isRow = isUnread[index] && name && held[parentIndex] === null;
    if (!isRow || !box || name.length > MAX_NAME || isHidden(index)) return [];
    return { element: id, name: folded(name), index, top: box.y, bottom: box.y + box.height };
  });
}

function headingOf(nodes: readonly DrawnNode[], cell: number, table: number): string {
  const { x = 0, width = 0 } = nodes[cell]?.box ?? {};
  const heading = nodes.findIndex(
    (node, index) =>
      node.box &&
      isA(node, "th", "columnheader") &&
      Math.abs(node.box.x - x) <= NEAR_PX &&
      Math.abs(node.box.width - width) <= NEAR_PX &&
      isWithin(nodes, index, table),
  );
  const texts = nodes.filter(({ text }, index) => heading >= 0 && text && isWithin(nodes, index, heading));
  return folded(texts.map(({ text }) => text).join(" "));
}

function isA({ name, attributes }: DrawnNode, tag: string, role: string): boolean {
  return name === tag || attributes.get("role") === role;
}

/** Returns the outermost table around a node. */
function tableAround(nodes: readonly DrawnNode[], index: number): number {
  let table = index;
  for (let at = index; at >= 0; at = nodes[at]?.parentIndex ?? -1) {
    const node = nodes[at];
    if (node && (isA(node, "table", "table") || isA(node, "table", "grid"))) table = at;
  }
  return table;
}

function isWithin(nodes: readonly DrawnNode[], index: number, around: number): boolean {
  let at = index;
  while (at > around) at = nodes[at]?.parentIndex ?? -1;
  return at === around;
}
