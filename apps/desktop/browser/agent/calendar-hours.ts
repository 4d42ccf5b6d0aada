// Finds the hours of a calendar's week. Calendars draw them over or beside the columns of the days, as rows of their
// own, which they hide from programs that read a page aloud.
import { folded } from "./outline-lines.ts";
import type { DrawnNode } from "./visibility.ts";

export interface Hour {
  /** The browser's number of the row in which the hour stands. */
  element: number;
  name: string;
}

export interface CalendarHours {
  /** The hours beside a row of days, by the row's index among the nodes. */
  hours: ReadonlyMap<number, readonly Hour[]>;
  /** What stands above such a day, by the index of its cell. */
  days: ReadonlyMap<number, string>;
}

type DrawnHour = Hour & { index: number; top: number; bottom: number };

const MAX_NAME = 20;
/** Fewer rows are no day. */
const MIN_HOURS = 4;
const NEAR_PX = 3;

export function findCalendarHours(
  nodes: readonly DrawnNode[],
  isHidden: (index: number) => boolean,
): CalendarHours {
  const hours = new Map<number, Hour[]>();
  const days = new Map<number, string>();
  const drawn = findHours(nodes, isHidden);
  if (drawn.length < MIN_HOURS) return { hours, days };
  for (const [index, node] of nodes.entries()) {
    const { box } = node;
    if (!box || !isA(node, "tr", "row") || isHidden(index)) continue;
    const isBeside = ({ top, bottom }: DrawnHour) =>
      top >= box.y - NEAR_PX && bottom <= box.y + box.height + NEAR_PX;
    const table = tableAround(nodes, index);
    const own = drawn.filter(
      (hour) => isBeside(hour) && isWithin(nodes, hour.index, table) && !isWithin(nodes, hour.index, index),
    );
    if (own.length < MIN_HOURS) continue;
    hours.set(index, own);
    for (const [cell, { parentIndex }] of nodes.entries())
      if (parentIndex === index) days.set(cell, headingOf(nodes, cell, table));
  }
  return { hours, days };
}

/** Finds the rows that hold one short text with a number, and that only eyes find. */
function findHours(nodes: readonly DrawnNode[], isHidden: (index: number) => boolean): DrawnHour[] {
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
    if (!isRow || !box || name.length > MAX_NAME || !/\d/.test(name) || isHidden(index)) return [];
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
