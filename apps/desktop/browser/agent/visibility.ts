// What a page looks like, as far as the outline of it must know: what nobody can see, and what is a secret.
import type { Frame, Page } from "../../shell/index.ts";

export interface ElementLook {
  isHidden: boolean;
  isPassword: boolean;
  /** Runs on in the line of text around it. */
  isInline: boolean;
  /** The pointer says that it can be pressed. */
  isPointed: boolean;
}

/** By the browser's number of the element. */
export type FrameLook = ReadonlyMap<number, ElementLook>;

const STYLES = ["opacity", "clip", "clip-path", "font-size", "overflow-x", "display", "cursor", "color"];

/** Of all frames; those of other sites lie in processes of their own and are asked there. */
export async function lookAt(page: Page, frames: readonly Frame[]): Promise<Map<string, FrameLook>> {
  const looks = new Map<string, FrameLook>();
  for (const frame of frames) {
    if (looks.has(frame.id)) continue;
    const options = { computedStyles: STYLES };
    const { documents, strings } = await page.sendInFrame(frame, "DOMSnapshot.captureSnapshot", options);
    const texts = Array.isArray(strings) ? strings.map(String) : [];
    for (const document of Array.isArray(documents) ? documents : []) {
      looks.set(texts[document.frameId] ?? "", readDocument(document, texts));
    }
  }
  return looks;
}

/** Lists of the same length, one entry for each node or box; parents come before their children. */
interface SnapshotDocument {
  nodes: { parentIndex: number[]; backendNodeId: number[]; attributes: number[][] };
  layout: { nodeIndex: number[]; styles: number[][]; bounds: number[][] };
}

function readDocument({ nodes, layout }: SnapshotDocument, texts: string[]): FrameLook {
  const boxes = new Map(layout.nodeIndex.map((node, box) => [node, box]));
  const looks: ElementLook[] = [];
  const byElement = new Map<number, ElementLook>();
  nodes.backendNodeId.forEach((id, index) => {
    const parent = looks[nodes.parentIndex[index] ?? -1];
    const box = boxes.get(index);
    const styles = (layout.styles[box ?? -1] ?? []).map((text) => texts[text] ?? "");
    const look = {
      isHidden: parent?.isHidden === true || isUnseen(styles, layout.bounds[box ?? -1] ?? []),
      isPassword: isPassword(nodes.attributes[index] ?? [], texts),
      isInline: styles[5]?.startsWith("inline") === true,
      isPointed: styles[6] === "pointer",
    };
    looks.push(look);
    byElement.set(id, look);
  });
  return byElement;
}

/** Ways in which sites put text where only a machine reads it. */
function isUnseen(styles: string[], [x = 0, , width = 0, height = 0]: number[]): boolean {
  const [opacity, clip, clipPath, fontSize, overflow, , , colour] = styles;
  if (opacity === undefined) return false;
  const isCut = overflow !== "visible" && (width <= 1 || height <= 1);
  const isClipped = clip === "rect(0px, 0px, 0px, 0px)" || /^inset\((50|100)%\)$/.test(clipPath ?? "");
  const isTransparent = Number(opacity) === 0 || /^rgba\(.*, 0\)$/.test(colour ?? "");
  return isTransparent || isCut || isClipped || fontSize === "0px" || (width > 0 && x + width <= 0);
}

function isPassword(attributes: number[], texts: string[]): boolean {
  for (let at = 0; at < attributes.length; at += 2) {
    const name = texts[attributes[at] ?? -1];
    const value = texts[attributes[at + 1] ?? -1] ?? "";
    if (name === "type" && /^password$/i.test(value)) return true;
    // Also while the site shows it in clear.
    if ((name === "name" || name === "id") && /passw|pwd/i.test(value)) return true;
    if (name === "autocomplete" && /password|one-time-code|cc-csc/i.test(value)) return true;
  }
  return false;
}
