// What a page looks like, as far as the outline of it must know: what nobody can see, and what is a secret.
import type { Frame, Page } from "../../shell/index.ts";
import { findDrawnEditors } from "./drawn-editors.ts";

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ElementLook {
  isHidden: boolean;
  isPassword: boolean;
  /** Whether something stands in the field; undefined where it is none for text. */
  isFilled: boolean | undefined;
  /** A box to tick, whatever role the site gives it. */
  isTickBox: boolean;
  /** The line of text that it stands in, by a number; one that is wrapped is still one. */
  line: number;
  /** The pointer says that it can be pressed. */
  isPointed: boolean;
  /** Stands where blanks and line breaks are shown as they are written, as in code. */
  isInVerbatim: boolean;
  /** What is in view of an editor's text, which stands elsewhere than in its field. */
  drawnText: string | undefined;
  /** What stands in a field as long as it is empty. */
  hint: string;
  box: Box | undefined;
}

/** By the browser's number of the element. */
export type FrameLook = ReadonlyMap<number, ElementLook>;

const STYLES = [
  "opacity",
  "clip",
  "clip-path",
  "font-size",
  "overflow-x",
  "position",
  "display",
  "direction",
  "cursor",
  "color",
  "background-clip",
  "white-space-collapse",
  "z-index",
  "visibility",
  "-webkit-user-modify",
] as const;
type Style = Partial<Record<(typeof STYLES)[number], string>>;

/** A password stays one when the site shows it in clear. */
const passwordFields = new WeakMap<Frame, { documentId: string; elements: Set<number> }>();

/** Of all frames; those of other sites lie in processes of their own and are asked there. */
export async function lookAt(page: Page, frames: readonly Frame[]): Promise<Map<string, FrameLook>> {
  const looks = new Map<string, FrameLook>();
  for (const frame of frames) {
    if (looks.has(frame.id)) continue;
    const options = { computedStyles: STYLES, includeDOMRects: true };
    const look = page.sendInFrame(frame, "DOMSnapshot.captureSnapshot", options);
    const { documents, strings } = await look.catch((error): Record<string, unknown> => {
      // Frames come and go while the page is read, and have no document at first.
      if (frame === page.mainFrame) throw error;
      return {};
    });
    const texts = Array.isArray(strings) ? strings.map(String) : [];
    for (const document of Array.isArray(documents) ? documents : []) {
      const shown = frames.find(({ id }) => id === texts[document.frameId]);
      if (shown) looks.set(shown.id, readDocument(nodesOf(document, texts), passwordsIn(shown)));
    }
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

interface SomeTexts {
  index: number[];
  value: number[];
}

/** Lists of the same length, one entry for each node or box; parents come before their children. */
interface SnapshotDocument {
  nodes: {
    parentIndex: number[];
    backendNodeId: number[];
    nodeName: number[];
    nodeValue: number[];
    attributes: number[][];
    /** Of fields alone, each a list of places and one of texts. */
    inputValue: SomeTexts;
    textValue: SomeTexts;
    /** The places of those that listen for a press themselves. */
    isClickable: { index: number[] };
  };
  layout: {
    nodeIndex: number[];
    styles: number[][];
    bounds: number[][];
    scrollRects: number[][];
    clientRects: number[][];
  };
}

export interface DrawnNode {
  id: number;
  parentIndex: number;
  name: string;
  /** Of a node that is nothing else. */
  text: string;
  attributes: ReadonlyMap<string, string>;
  /** Empty without a box. A text has that of its element. */
  style: Style;
  box: Box | undefined;
  /** How far its content can be moved to the right, to show what lies on the left. */
  room: number;
  /** Undefined where it is no field for text. */
  isFilled: boolean | undefined;
  /** Its site listens for a press on it. */
  isHeard: boolean;
}

function* nodesOf({ nodes, layout }: SnapshotDocument, texts: string[]): Generator<DrawnNode> {
  const boxes = new Map(layout.nodeIndex.map((node, box) => [node, box]));
  const text = (index = -1) => texts[index] ?? "";
  const fields = new Map<number, boolean>();
  for (const { index, value } of [nodes.inputValue, nodes.textValue])
    for (const [at, node] of index.entries()) fields.set(node, text(value[at]) !== "");
  const heard = new Set(nodes.isClickable.index);
  for (const [index, id] of nodes.backendNodeId.entries()) {
    const at = boxes.get(index) ?? -1;
    const pairs = nodes.attributes[index] ?? [];
    const attributes = new Map<string, string>();
    for (let pair = 0; pair < pairs.length; pair += 2)
      attributes.set(text(pairs[pair]), text(pairs[pair + 1]));
    const [x = 0, y = 0, width = 0, height = 0] = layout.bounds[at] ?? [];
    const style: Style = Object.fromEntries(
      (layout.styles[at] ?? []).map((value, place) => [STYLES[place], text(value)]),
    );
    const name = text(nodes.nodeName[index]).toLowerCase();
    yield {
      id,
      parentIndex: nodes.parentIndex[index] ?? -1,
      name,
      text: text(nodes.nodeValue[index]),
      attributes,
      style,
      box: at < 0 ? undefined : { x, y, width, height },
      room: roomOf(name, style, layout.scrollRects[at], layout.clientRects[at]),
      isFilled: fields.get(index),
      isHeard: heard.has(index),
    };
  }
}

/** Where people read from right to left, a page goes on to the left. */
function roomOf(name: string, style: Style, scrolled: number[] = [], shown: number[] = []): number {
  const [moved = 0, , whole = 0] = scrolled;
  const beyond = style.direction === "rtl" ? whole - (shown[2] ?? whole) : 0;
  // The places of all boxes are those in the document, however far that itself is scrolled.
  if (name === "html") return beyond;
  if (name === "body") return 0;
  return moved + (/^(auto|scroll)$/.test(style["overflow-x"] ?? "") ? beyond : 0);
}

/** What an element does to all that it holds. */
interface Surroundings {
  isVeiled: boolean;
  /** Within a box that has no room and shows nothing beyond it. */
  isCut: boolean;
  /** What is placed absolutely gets out of such a box, unless it is placed by it. */
  cutsPlaced: boolean;
  /** Its background shows in the shape of its letters. */
  fillsLetters: boolean;
  isVerbatim: boolean;
  /** What lies to the left of a box can be scrolled into it. */
  room: number;
  /** The block that its text runs on in, with the line that this has come to. */
  block: { line: number };
}

const OPEN: Omit<Surroundings, "block"> = {
  isVeiled: false,
  isCut: false,
  cutsPlaced: false,
  fillsLetters: false,
  isVerbatim: false,
  room: 0,
};

function readDocument(allNodes: Iterable<DrawnNode>, passwords: Set<number>): FrameLook {
  const nodes = [...allNodes];
  const page: Surroundings = { ...OPEN, block: { line: 0 } };
  const surroundings: Surroundings[] = [];
  let lines = 0;
  const looks = new Map<number, ElementLook>();
  for (const node of nodes) {
    const { id, name, attributes, style, box } = node;
    const around = surroundings[node.parentIndex] ?? page;
    const isText = name === "#text";
    const own = isText || !box ? around : surroundingsOf(node, box, around);
    // A block has lines of its own, and what follows it another one than what stands before it.
    if (own !== around && !style.display?.startsWith("inline")) {
      own.block = { line: ++lines };
      around.block.line = ++lines;
    }
    surroundings.push(own);
    if (isPassword(attributes)) passwords.add(id);
    // Letters that nobody sees hide neither a picture nor what has letters of its own.
    const isBlank = hasUnseenLetters(style, own) && (isText || !box?.width || !box.height);
    looks.set(id, {
      isHidden: own.isVeiled || own.isCut || isBlank || (box !== undefined && isOffPage(box, around)),
      isPassword: passwords.has(id),
      isFilled: node.isFilled,
      isTickBox: name === "input" && /^(checkbox|radio)$/i.test(attributes.get("type") ?? ""),
      line: own.block.line,
      // A record of a table often shows the hand only under the pointer.
      isPointed: style.cursor === "pointer" || (node.isHeard && isRow(node)),
      isInVerbatim: isText && box ? isVerbatim(style) : around.isVerbatim,
      drawnText: undefined,
      hint: attributes.get("placeholder") ?? attributes.get("aria-placeholder") ?? "",
      box,
    });
  }
  showEditors(nodes, looks);
  return looks;
}

/** Each in its field's place in the outline, not where it draws. */
function showEditors(nodes: readonly DrawnNode[], looks: Map<number, ElementLook>): void {
  const change = (index: number, facts: Partial<ElementLook>) => {
    const id = nodes[index]?.id ?? 0;
    const look = looks.get(id);
    if (look) looks.set(id, { ...look, ...facts });
  };
  const isHidden = (index: number) => looks.get(nodes[index]?.id ?? 0)?.isHidden === true;
  const { texts, surfaces } = findDrawnEditors(nodes, isHidden);
  if (texts.size === 0) return;
  const drawing = new Set(surfaces);
  for (const [index, { parentIndex }] of nodes.entries()) {
    if (drawing.has(parentIndex)) drawing.add(index);
    if (drawing.has(index)) change(index, { isHidden: true });
  }
  for (const [index, drawnText] of texts) change(index, { isHidden: false, drawnText });
}

/** Ways in which sites put text where only a machine reads it. */
function surroundingsOf(node: DrawnNode, box: Box, around: Surroundings): Surroundings {
  const { name, style, room } = node;
  const { position = "static", clip } = style;
  // Sites lay a transparent list over one that they draw themselves.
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
    room: around.room + room,
    block: around.block,
  };
}

function hasUnseenLetters(style: Style, { fillsLetters }: Surroundings): boolean {
  return style["font-size"] === "0px" || (!fillsLetters && /^rgba\(.*, 0\)$/.test(style.color ?? ""));
}

function isOffPage({ x, width }: Box, { room }: Surroundings): boolean {
  return width > 0 && x + width + room <= 0;
}

function isRow({ name, attributes }: DrawnNode): boolean {
  return name === "tr" || attributes.get("role") === "row";
}

function isVerbatim(style: Style): boolean {
  return (style["white-space-collapse"] ?? "collapse") !== "collapse";
}

function isPassword(attributes: ReadonlyMap<string, string>): boolean {
  const says = (name: string, pattern: RegExp) => pattern.test(attributes.get(name) ?? "");
  return (
    says("type", /^password$/i) ||
    // Also one that was in clear before it was first seen.
    says("name", /passw|pwd/i) ||
    says("id", /passw|pwd/i) ||
    says("autocomplete", /password|one-time-code|cc-csc/i)
  );
}
