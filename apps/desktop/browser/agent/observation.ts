// Reads what the agent gets to see of a page, and keeps the references by which the agent names elements afterwards.
import { randomUUID } from "node:crypto";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { type Frame, type Page, SHELL_WORLD } from "../../shell/index.ts";
import type { ElementRef, ElementRefs } from "./element-ref.ts";
import { tellApart } from "./neighbours.ts";
import { type AccessibleNode, type FrameTree, outlineOf } from "./outline.ts";
import { type FrameLook, lookAt } from "./visibility.ts";

export interface Observation {
  id: string;
  page: Page;
  text: string;
  refs: ElementRefs;
}

/**
 * Limits for the outline. Of larger pages only the text is read, up to its own limit, so that no page costs the app its
 * memory.
 */
const MAX_ELEMENTS = 40_000;
const MAX_CHARACTERS = 2_000_000;
/** Limit for scripts and other text that nobody reads. Some apps are one file with all their data in it. */
const MAX_UNSEEN_CHARACTERS = 20_000_000;
const MAX_FRAMES = 40;
/** Limit for the texts of secret fields that are looked for in all names. Nobody writes as many. */
const MAX_SECRETS = 500;

export async function observe(page: Page): Promise<Observation> {
  const refs = new Map<string, ElementRef>();
  const frames = page.frames.slice(0, MAX_FRAMES);
  const sizes = await Promise.all(frames.map((frame) => sizeOf(page, frame)));
  const elements = sizes.reduce((sum, size) => sum + size.elements, 0);
  const characters = sizes.reduce((sum, size) => sum + size.characters, 0);
  const unseen = sizes.reduce((sum, size) => sum + size.unseen, 0);
  const isReadable =
    elements <= MAX_ELEMENTS && characters <= MAX_CHARACTERS && unseen <= MAX_UNSEEN_CHARACTERS;
  const drawAll = (isWanted: boolean) => page.tell(SHELL_WORLD, "draw-all", isWanted).catch(() => {});
  await drawAll(true);
  try {
    const text = isReadable ? await readOutline(page, frames, refs) : await readPlainText(page);
    return { id: randomUUID(), page, text, refs };
  } finally {
    void drawAll(false);
  }
}

async function sizeOf(page: Page, frame: Frame) {
  const size = await page.tell(SHELL_WORLD, "size", null, frame).catch(() => undefined);
  const { elements, characters, unseen } = ensurePlainObject(size);
  return {
    elements: Number(elements) || 0,
    characters: Number(characters) || 0,
    unseen: Number(unseen) || 0,
  };
}

async function readPlainText(page: Page): Promise<string> {
  const text = String(await page.tell(SHELL_WORLD, "plain-text", MAX_CHARACTERS));
  const what = text.length < MAX_CHARACTERS ? "It reads" : "It begins with";
  return `- This page is too large for an outline. ${what}:\n${text}`;
}

async function readOutline(page: Page, frames: Frame[], refs: Map<string, ElementRef>): Promise<string> {
  const looks = await lookAt(page, frames);
  const trees = new Map<Frame, FrameTree>();
  const readFrame = async (frame: Frame): Promise<FrameTree> => {
    const { documentId } = frame;
    const answer = await page.sendInFrame(frame, "Accessibility.getFullAXTree", { frameId: frame.id });
    const inner = new Map<number, FrameTree>();
    for (const child of frame.children) {
      if (!frames.includes(child)) continue;
      // A frame may close while the page is read.
      const tree = await readFrame(child).catch(() => undefined);
      const holder = await holderOf(page, child).catch(() => undefined);
      if (tree && holder !== undefined) inner.set(holder, tree);
    }
    const look: FrameLook = looks.get(frame.id) ?? new Map();
    const tree: FrameTree = {
      nodes: withoutSecrets(accessibleNodes(answer.nodes), look),
      look,
      inner,
      refer(element, facts) {
        const ref = `e${refs.size + 1}`;
        refs.set(ref, { frame, documentId, element, beside: "", ...facts });
        return ref;
      },
    };
    trees.set(frame, tree);
    return tree;
  };
  const text = outlineOf(await readFrame(page.mainFrame));
  for (const [frame, tree] of trees) {
    tellApart(
      tree,
      [...refs.values()].filter((ref) => ref.frame === frame),
    );
  }
  return text;
}

/** Returns the browser's number of the element that holds a frame, in the frame around it. */
export async function holderOf(page: Page, { id: frameId, parent }: Frame): Promise<number | undefined> {
  if (!parent) return undefined;
  const { backendNodeId } = await page.sendInFrame(parent, "DOM.getFrameOwner", { frameId });
  return Number(backendNodeId);
}

/** Takes secrets out of names: the browser makes many of all that an element holds, with the text of its fields. */
function withoutSecrets(nodes: AccessibleNode[], look: FrameLook): AccessibleNode[] {
  const isSecret = ({ backendDOMNodeId = 0 }: AccessibleNode) => look.get(backendDOMNodeId)?.isPassword;
  const secrets = new Set(nodes.filter(isSecret).map(({ value }) => String(value?.value ?? "").trim()));
  // A single digit of a code is no secret, and stands in many names.
  for (const secret of [...secrets].filter(({ length }) => length > 3).slice(0, MAX_SECRETS)) {
    for (const { name, role } of nodes) {
      if (name && role?.value !== "StaticText" && String(name.value).includes(secret))
        name.value = ` ${name.value} `.split(` ${secret} `).join(" ").slice(1, -1);
    }
  }
  return nodes;
}

/** Types the browser's own answer. No page can have written it, so its members aren't checked. */
function accessibleNodes(nodes: unknown): AccessibleNode[] {
  return Array.isArray(nodes) ? nodes : [];
}
