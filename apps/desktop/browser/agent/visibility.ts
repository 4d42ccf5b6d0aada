// What a page looks like, as far as the outline of it must know: what nobody can see, and what is a secret.
import type { Frame, Page } from "../../shell/index.ts";

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ElementLook {
  isHidden: boolean;
  isPassword: boolean;
  /** A box to tick, whatever role the site gives it. */
  isTickBox: boolean;
  /** Runs on in the line of text around it. */
  isInline: boolean;
  /** The pointer says that it can be pressed. */
  isPointed: boolean;
  /** Stands where blanks and line breaks are shown as they are written, as in code. */
  isInVerbatim: boolean;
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
  "cursor",
  "color",
  "background-clip",
  "white-space-collapse",
] as const;
type Style = Partial<Record<(typeof STYLES)[number], string>>;

/** A password stays one when the site shows it in clear. */
const passwordFields = new WeakMap<Frame, { documentId: string; elements: Set<number> }>();

/** Of all frames; those of other sites lie in processes of their own and are asked there. */
export async function lookAt(page: Page, frames: readonly Frame[]): Promise<Map<string, FrameLook>> {
  const looks = new Map<string, FrameLook>();
  for (const frame of frames) {
    if (looks.has(frame.id)) continue;
    const options = { computedStyles: STYLES };
    const { documents, strings } = await page.sendInFrame(frame, "DOMSnapshot.captureSnapshot", options);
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

/** Lists of the same length, one entry for each node or box; parents come before their children. */
interface SnapshotDocument {
  nodes: { parentIndex: number[]; backendNodeId: number[]; nodeName: number[]; attributes: number[][] };
  layout: { nodeIndex: number[]; styles: number[][]; bounds: number[][] };
}

interface DrawnNode {
  id: number;
  parentIndex: number;
  name: string;
  attributes: ReadonlyMap<string, string>;
  /** Empty without a box. A text has that of its element. */
  style: Style;
  box: Box | undefined;
}

function* nodesOf({ nodes, layout }: SnapshotDocument, texts: string[]): Generator<DrawnNode> {
  const boxes = new Map(layout.nodeIndex.map((node, box) => [node, box]));
  const text = (index = -1) => texts[index] ?? "";
  for (const [index, id] of nodes.backendNodeId.entries()) {
    const at = boxes.get(index) ?? -1;
    const pairs = nodes.attributes[index] ?? [];
    const attributes = new Map<string, string>();
    for (let pair = 0; pair < pairs.length; pair += 2)
      attributes.set(text(pairs[pair]), text(pairs[pair + 1]));
    const [x = 0, y = 0, width = 0, height = 0] = layout.bounds[at] ?? [];
    yield {
      id,
      parentIndex: nodes.parentIndex[index] ?? -1,
      name: text(nodes.nodeName[index]).toLowerCase(),
      attributes,
      style: Object.fromEntries(
        (layout.styles[at] ?? []).map((value, place) => [STYLES[place], text(value)]),
      ),
      box: at < 0 ? undefined : { x, y, width, height },
    };
  }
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
}

const OPEN: Surroundings = {
  isVeiled: false,
  isCut: false,
  cutsPlaced: false,
  fillsLetters: false,
  isVerbatim: false,
};

function readDocument(nodes: Iterable<DrawnNode>, passwords: Set<number>): FrameLook {
  const surroundings: Surroundings[] = [];
  const looks = new Map<number, ElementLook>();
  for (const node of nodes) {
    const { id, name, attributes, style, box } = node;
    const around = surroundings[node.parentIndex] ?? OPEN;
    const isText = name === "#text";
    const own = isText || !box ? around : surroundingsOf(node, box, around);
    surroundings.push(own);
    if (isPassword(attributes)) passwords.add(id);
    // Letters that nobody sees hide neither a picture nor what has letters of its own.
    const isBlank = hasUnseenLetters(style, own) && (isText || !box?.width || !box.height);
    looks.set(id, {
      isHidden: own.isVeiled || own.isCut || isBlank || (box !== undefined && isOffPage(box)),
      isPassword: passwords.has(id),
      isTickBox: name === "input" && /^(checkbox|radio)$/i.test(attributes.get("type") ?? ""),
      isInline: style.display?.startsWith("inline") ?? name === "slot",
      isPointed: style.cursor === "pointer",
      isInVerbatim: isText && box ? isVerbatim(style) : around.isVerbatim,
      box,
    });
  }
  return looks;
}

/** Ways in which sites put text where only a machine reads it. */
function surroundingsOf({ name, style }: DrawnNode, box: Box, around: Surroundings): Surroundings {
  const { position = "static", clip } = style;
  // Sites lay a transparent list over one that they draw themselves.
  const isTransparent = style.opacity === "0" && name !== "select";
  const isClipped =
    clip === "rect(0px, 0px, 0px, 0px)" || /^inset\((50|100)%\)$/.test(style["clip-path"] ?? "");
  const hasNoRoom = (style["overflow-x"] ?? "visible") !== "visible" && (box.width <= 1 || box.height <= 1);
  const isCut =
    hasNoRoom || (position === "absolute" ? around.cutsPlaced : position !== "fixed" && around.isCut);
  return {
    isVeiled: around.isVeiled || isTransparent || isClipped || isOffPage(box),
    isCut,
    cutsPlaced: position === "static" ? around.cutsPlaced : isCut,
    fillsLetters: around.fillsLetters || style["background-clip"] === "text",
    isVerbatim: isVerbatim(style),
  };
}

function hasUnseenLetters(style: Style, { fillsLetters }: Surroundings): boolean {
  return style["font-size"] === "0px" || (!fillsLetters && /^rgba\(.*, 0\)$/.test(style.color ?? ""));
}

function isOffPage({ x, width }: Box): boolean {
  return width > 0 && x + width <= 0;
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
