// Reads how a page looks, as far as its outline needs it: what nobody can see, and what is a secret.
import { type Frame, type Page, SHELL_WORLD } from "../../shell/index.ts";
import { type CrossingRow, findCrossingRows } from "./crossing-rows.ts";
import { findDrawnEditors } from "./drawn-editors.ts";
import {
  type Box,
  type DrawnNode,
  nodesOf,
  type SnapshotDocument,
  STYLES,
  type Style,
} from "./drawn-nodes.ts";
import { hasWords, type TextLook } from "./outline-lines.ts";

export interface ElementLook extends TextLook {
  isHidden: boolean;
  isPassword: boolean;
  /** Whether the field holds something. Undefined if the element is no field for text. */
  isFilled: boolean | undefined;
  /** True for a box to tick, whatever role the site gives it. */
  isTickBox: boolean;
  /** Whether the hand or another sign tells that the element can be pressed. */
  isPointed: boolean;
  /** Whether a press here does something of its own: the site listens here, or shows the hand here and not around. */
  isPointedApart: boolean;
  /** The visible part of an editor's text, which is drawn elsewhere than in the field. */
  drawnText: string | undefined;
  /** The text that a field shows while it is empty. */
  hint: string;
  /** The text that the site shows beside the pointer. */
  tip: string;
  /** What the site calls the element for those who don't see it. */
  label: string;
  /** The classes of the element, or of the one around a text. */
  className: string;
  /** The rows that lie across the columns of this one. */
  crossing: readonly CrossingRow[];
  /** What stands above this column, if rows lie across it. Empty for any other element. */
  column: string;
}

/** The looks of a frame's elements, by the browser's number of each. */
export type FrameLook = ReadonlyMap<number, ElementLook>;

/** Fields that have been password fields. They stay secret when the site shows the password in clear. */
const passwordFields = new WeakMap<Frame, { documentId: string; elements: Set<number> }>();

/** Reads the looks of all frames. Frames of other sites lie in processes of their own, and are asked there. */
export async function lookAt(page: Page, frames: readonly Frame[]): Promise<Map<string, FrameLook>> {
  const looks = new Map<string, FrameLook>();
  for (const frame of frames) {
    if (looks.has(frame.id)) continue;
    const options = { computedStyles: STYLES, includeDOMRects: true };
    const look = page.sendInFrame(frame, "DOMSnapshot.captureSnapshot", options);
    const { documents, strings } = await look.catch((error): Record<string, unknown> => {
      // Skip frames that fail: they come and go while the page is read, and have no document at first.
      if (frame === page.mainFrame) throw error;
      return {};
    });
    const texts = Array.isArray(strings) ? strings.map(String) : [];
    const readShown = async (document: SnapshotDocument) => {
      const shown = frames.find(({ id }) => id === texts[document.frameId]);
      if (!shown) return;
      const passwords = passwordsIn(shown);
      // Add fields that were secret only between two readings. The page has noted them whenever the person pressed
      // something.
      const pressed = await page.findElements(SHELL_WORLD, "secrets", shown).catch(() => []);
      for (const element of pressed) passwords.add(element);
      looks.set(shown.id, readDocument(nodesOf(document, texts), passwords));
    };
    await Promise.all(Array.isArray(documents) ? documents.map(readShown) : []);
  }
  return looks;
}

function passwordsIn(frame: Frame): Set<number> {
  const { documentId } = frame;
  const known = passwordFields.get(frame);
  if (known?.documentId === documentId) return known.elements;
  const elements = new Set<number>();
  passwordFields.set(frame, { documentId, elements });
  return elements;
}

/** What an element passes on to all that lies within it. */
interface Surroundings {
  isVeiled: boolean;
  /** Whether a box around has no room and hides what lies beyond it. */
  isCut: boolean;
  /** Whether that box cuts absolutely placed elements too. They escape it, unless they are placed by it. */
  cutsPlaced: boolean;
  /** Whether the background shows in the shape of the letters, which are transparent themselves. */
  fillsLetters: boolean;
  isVerbatim: boolean;
  /** How much lies hidden on the left of the boxes around, where one can scroll to it. */
  hiddenLeft: number;
  /** The block in which the text runs on, with the number of its present line. */
  block: { line: number };
}

const OPEN: Omit<Surroundings, "block"> = {
  isVeiled: false,
  isCut: false,
  cutsPlaced: false,
  fillsLetters: false,
  isVerbatim: false,
  hiddenLeft: 0,
};

function readDocument(allNodes: Iterable<DrawnNode>, passwords: Set<number>): FrameLook {
  const nodes = [...allNodes];
  const page: Surroundings = { ...OPEN, block: { line: 0 } };
  const surroundings: Surroundings[] = [];
  let lines = 0;
  const looks = new Map<number, ElementLook>();
  const heardTexts = findHeardTexts(nodes);
  const isMarkable = nodes.find(({ name }) => name === "body")?.style["user-select"] !== "none";
  for (const node of nodes) {
    const { id, name, attributes, style, box } = node;
    const around = surroundings[node.parentIndex] ?? page;
    const isText = name === "#text";
    const own = isText || !box ? around : surroundingsOf(node, box, around);
    // A block has lines of its own, and the text after it stands on another line than the text before.
    if (own !== around && !style.display?.startsWith("inline")) {
      own.block = { line: ++lines };
      around.block.line = ++lines;
    }
    surroundings.push(own);
    if (isPassword(node)) passwords.add(id);
    // Invisible letters hide neither a picture nor an element with letters of its own.
    const isBlank = hasUnseenLetters(style, own) && (isText || !box?.width || !box.height);
    looks.set(id, {
      isHidden: own.isVeiled || own.isCut || isBlank || (box !== undefined && isOffPage(box, around)),
      isPassword: passwords.has(id),
      isFilled: node.isFilled,
      isTickBox: name === "input" && /^(checkbox|radio)$/i.test(attributes.get("type") ?? ""),
      line: own.block.line,
      // Many tables show no hand, or only under the pointer, where a press opens a row, edits a cell or sorts.
      isPointed:
        style.cursor === "pointer" ||
        attributes.has("aria-sort") ||
        heardTexts.has(node) ||
        (isRow(node) && isHeardRow(nodes, node)) ||
        (isMarkable && isCellToPress(node)),
      isPointedApart:
        heardTexts.has(node) ||
        (style.cursor === "pointer" && nodes[node.parentIndex]?.style.cursor !== "pointer"),
      isInVerbatim: isText && box ? isVerbatim(style) : around.isVerbatim,
      drawnText: undefined,
      hint: attributes.get("placeholder") ?? attributes.get("aria-placeholder") ?? "",
      tip: tipOf(attributes),
      label: attributes.get("aria-label") ?? "",
      className: (isText ? nodes[node.parentIndex] : node)?.attributes.get("class") ?? "",
      crossing: [],
      column: "",
      box,
    });
  }
  addToLooks(nodes, looks);
  return looks;
}

/** Adds what only the page as a whole tells: the texts of editors of code, and rows across columns. */
function addToLooks(nodes: readonly DrawnNode[], looks: Map<number, ElementLook>): void {
  const change = (index: number, facts: Partial<ElementLook>) => {
    const id = nodes[index]?.id ?? 0;
    const look = looks.get(id);
    if (look) looks.set(id, { ...look, ...facts });
  };
  const isHidden = (index: number) => looks.get(nodes[index]?.id ?? 0)?.isHidden === true;
  const { rows, columns } = findCrossingRows(nodes, isHidden);
  for (const [index, crossing] of rows) change(index, { crossing });
  for (const [index, column] of columns) change(index, { column });
  const { texts, surfaces } = findDrawnEditors(nodes, isHidden);
  if (texts.size === 0) return;
  const drawing = new Set(surfaces);
  for (const [index, { parentIndex }] of nodes.entries()) {
    if (drawing.has(parentIndex)) drawing.add(index);
    if (drawing.has(index)) change(index, { isHidden: true });
  }
  // Put each editor's text at its field's place in the outline, not where it is drawn.
  for (const [index, drawnText] of texts) change(index, { isHidden: false, drawnText });
}

/** Finds what hides an element's content. Sites put text in all these ways where only a machine reads it. */
function surroundingsOf(node: DrawnNode, box: Box, around: Surroundings): Surroundings {
  const { name, style, hiddenLeft } = node;
  const { position = "static", clip } = style;
  // A transparent list may be seen all the same: sites lay it over one that they draw themselves.
  const isTransparent = style.opacity === "0" && name !== "select";
  const isClipped =
    clip === "rect(0px, 0px, 0px, 0px)" || /^inset\((50|100)%\)$/.test(style["clip-path"] ?? "");
  const hasNoRoom = (style["overflow-x"] ?? "visible") !== "visible" && (box.width <= 1 || box.height <= 1);
  const isCut =
    hasNoRoom || (position === "absolute" ? around.cutsPlaced : position !== "fixed" && around.isCut);
  return {
    isVeiled: around.isVeiled || isTransparent || isClipped || isOffPage(box, around),
    isCut,
    cutsPlaced: position === "static" ? around.cutsPlaced : isCut,
    fillsLetters: around.fillsLetters || style["background-clip"] === "text",
    isVerbatim: isVerbatim(style),
    hiddenLeft: around.hiddenLeft + hiddenLeft,
    block: around.block,
  };
}

function hasUnseenLetters(style: Style, { fillsLetters }: Surroundings): boolean {
  return style["font-size"] === "0px" || (!fillsLetters && /^rgba\(.*, 0\)$/.test(style.color ?? ""));
}

function isOffPage({ x, width }: Box, { hiddenLeft }: Surroundings): boolean {
  return width > 0 && x + width + hiddenLeft <= 0;
}

function isRow({ name, attributes }: DrawnNode): boolean {
  return name === "tr" || attributes.get("role") === "row";
}

/** Finds the elements on which the site listens for a press, and which hold a single text and no other such element. */
function findHeardTexts(nodes: readonly DrawnNode[]): ReadonlySet<DrawnNode> {
  const found = new Set<DrawnNode>();
  /** Counts the texts and the heard elements within each node. */
  const held = nodes.map(() => 0);
  for (const [index, node] of [...nodes.entries()].reverse()) {
    const count = held[index] ?? 0;
    if (node.isHeard && count === 1) found.add(node);
    const own = node.isHeard || node.text.trim() !== "" ? 1 : 0;
    if (node.parentIndex >= 0) held[node.parentIndex] = (held[node.parentIndex] ?? 0) + count + own;
  }
  return found;
}

/** Tells whether the site listens for a press on a row. Many sites listen at the table, once for all its rows. */
function isHeardRow(nodes: readonly DrawnNode[], node: DrawnNode | undefined): boolean {
  const isOfTable = node && (isRow(node) || /^t(body|able)$/.test(node.name));
  return isOfTable === true && (node.isHeard || isHeardRow(nodes, nodes[node.parentIndex]));
}

/** Tells whether a table keeps its text from being marked, as spreadsheets do: there, a press chooses the cell. */
function isCellToPress({ name, style }: DrawnNode): boolean {
  return name === "td" && style["user-select"] === "none";
}

function isVerbatim(style: Style): boolean {
  return (style["white-space-collapse"] ?? "collapse") !== "collapse";
}

/** Many sites draw the text at the pointer themselves, and keep it in an attribute of their own. */
function tipOf(attributes: ReadonlyMap<string, string>): string {
  const tips = [...attributes].filter(([name]) => /^(data-(.+-)?)?(title|tooltip|tip)$/.test(name));
  return tips.find(([, text]) => hasWords(text))?.[1] ?? "";
}

function isPassword({ name: element, attributes, style }: DrawnNode): boolean {
  // A choice from a list is no secret, even if its name speaks of passwords, such as when they expire.
  if (element === "select") return false;
  const says = (name: string, pattern: RegExp) => pattern.test(attributes.get(name) ?? "");
  return (
    says("type", /^password$/i) ||
    // The site has the browser show dots.
    (style["-webkit-text-security"] ?? "none") !== "none" ||
    // Names tell of a password that was shown in clear before the field was first seen.
    says("name", /passw|pwd/i) ||
    says("id", /passw|pwd/i) ||
    says("autocomplete", /password|one-time-code|cc-(csc|number)/i)
  );
}
