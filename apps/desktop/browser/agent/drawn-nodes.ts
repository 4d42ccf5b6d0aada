// A document as the browser has drawn it: one entry for each node, with its style and its place.

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const STYLES = [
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
  "user-select",
  "-webkit-user-modify",
  "-webkit-text-security",
] as const;
export type Style = Partial<Record<(typeof STYLES)[number], string>>;

interface SomeTexts {
  index: number[];
  value: number[];
}

/** The browser's lists, of the same length, with one entry for each node or box. Parents come before their children. */
export interface SnapshotDocument {
  /** Index of the frame's id among the texts. */
  frameId: number;
  nodes: {
    parentIndex: number[];
    backendNodeId: number[];
    nodeName: number[];
    nodeValue: number[];
    attributes: number[][];
    /** For fields alone: a list of node indexes, and a list of their texts. */
    inputValue: SomeTexts;
    textValue: SomeTexts;
    /** Indexes of the nodes that listen for a press themselves. */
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
  /** The text of a text node. Empty for any other node. */
  text: string;
  attributes: ReadonlyMap<string, string>;
  /** The computed style, empty for a node without a box. A text has the style of its element. */
  style: Style;
  box: Box | undefined;
  /** How much of the content lies hidden on the left, where one can scroll to it. */
  hiddenLeft: number;
  /** Whether the field holds something. Undefined if the node is no field for text. */
  isFilled: boolean | undefined;
  /** Whether the site listens for a press on the node. */
  isHeard: boolean;
}

export function* nodesOf({ nodes, layout }: SnapshotDocument, texts: string[]): Generator<DrawnNode> {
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
      hiddenLeft: hiddenLeftOf(name, style, layout.scrollRects[at], layout.clientRects[at]),
      isFilled: fields.get(index),
      // The browser also names whatever can be edited, and the labels of fields.
      isHeard:
        heard.has(index) && name !== "label" && !style["-webkit-user-modify"]?.startsWith("read-write"),
    };
  }
}

/** Pages that are read from right to left go on to the left, so that their later parts lie hidden there. */
function hiddenLeftOf(name: string, style: Style, scrolled: number[] = [], shown: number[] = []): number {
  const [moved = 0, , whole = 0] = scrolled;
  const beyond = style.direction === "rtl" ? whole - (shown[2] ?? whole) : 0;
  // Boxes are measured in the document, however far the document itself is scrolled.
  if (name === "html") return beyond;
  if (name === "body") return 0;
  return moved + (/^(auto|scroll)$/.test(style["overflow-x"] ?? "") ? beyond : 0);
}
