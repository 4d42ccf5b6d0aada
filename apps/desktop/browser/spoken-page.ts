// Gives screen readers the content of a page, of which the app's window shows only a picture.
import { sleep } from "@tidewell/base/deadline.ts";
import { type Frame, type Page, SHELL_WORLD, type SpokenNode, type TabView } from "../shell/index.ts";
import type { AccessibleNode } from "./agent/outline.ts";

/** Roles that screen readers announce with all that they hold. */
const AROUND = new Set(
  (
    "article banner blockquote cell columnheader complementary contentinfo dialog figure form grid gridcell heading " +
    "list listitem main navigation paragraph region row rowgroup rowheader search table"
  ).split(" "),
);
/** Roles that screen readers announce by name. */
const NAMED = new Set(
  (
    "alert button checkbox combobox image link listbox menuitem menuitemcheckbox menuitemradio option progressbar radio " +
    "searchbox slider spinbutton status switch tab textbox treeitem"
  ).split(" "),
);
const STATES = ["checked", "disabled", "expanded", "pressed", "required", "selected"];
const MAX_NODES = 3_000;
/** Larger pages aren't read, as they would stand still meanwhile. */
const MAX_ELEMENTS = 20_000;
const MAX_DEPTH = 200;
const READ_AGAIN_MS = 1_000;
/** Largest part of the page's time that reading may take. */
const SHARE = 1 / 20;

/** Keeps the view's content up to date until the signal fires. */
export async function speakPage(page: Page, view: TabView, signal: AbortSignal): Promise<void> {
  let last: string | undefined = "";
  let wake = () => {};
  let changed: Promise<void> | undefined;
  const off = page.on("loading", () => wake());
  signal.addEventListener("abort", () => wake(), { once: true });
  while (!signal.aborted) {
    // Listen for the next change before reading, so that none is missed meanwhile.
    changed ??= new Promise((resolve) => {
      wake = resolve;
      // The page never answers this if its document goes first.
      page.tell(SHELL_WORLD, "next-change").then(() => resolve(), resolve);
    });
    const start = performance.now();
    const nodes = await readSpoken(page).catch(() => undefined);
    const took = performance.now() - start;
    const text = JSON.stringify(nodes);
    if (nodes && text !== last && !signal.aborted) {
      // The view may not be ready yet.
      if (await view.speak(page.title, nodes).catch(() => false)) last = text;
    }
    if (text === last) {
      await changed;
      changed = undefined;
    }
    await sleep(Math.max(READ_AGAIN_MS, took / SHARE), signal);
  }
  off();
}

async function readSpoken(page: Page): Promise<SpokenNode[]> {
  const { elements } = Object(await page.tell(SHELL_WORLD, "size"));
  if (Number(elements) > MAX_ELEMENTS)
    return [{ role: "text", name: "This page is too large to be read here." }];
  let left = MAX_NODES;
  const readFrame = async (frame: Frame): Promise<SpokenNode[]> => {
    const nodes = await readNodes(page, frame);
    const byId = new Map(nodes.map((node) => [node.nodeId, node]));
    const read = (node: AccessibleNode, depth: number): SpokenNode[] => {
      if (depth > MAX_DEPTH || left <= 0) return [];
      const role = String(node.role?.value ?? "");
      const name = String(node.name?.value ?? "");
      const inner = () =>
        (node.childIds ?? []).flatMap((id) => {
          const child = byId.get(id);
          return child ? read(child, depth + 1) : [];
        });
      if (role === "StaticText") {
        left--;
        return name.trim() ? [{ role: "text", name }] : [];
      }
      if (role === "InlineTextBox") return [];
      const isNamed = NAMED.has(role);
      if (node.ignored || !(isNamed || AROUND.has(role))) return inner();
      left--;
      const spoken: SpokenNode = { role: role === "image" ? "img" : role, states: statesOf(node) };
      if (!isNamed) return [{ ...spoken, children: inner() }];
      const value = String(node.value?.value ?? "");
      // Leave out a masked value, which would still tell how long the secret is.
      return [{ ...spoken, name, ...(!/^[•*]*$/.test(value) && { value }), element: node.backendDOMNodeId }];
    };
    const [root] = nodes;
    return root ? read(root, 0) : [];
  };
  const own = await readFrame(page.mainFrame);
  const frames = page.frames.filter((frame) => frame !== page.mainFrame);
  for (const frame of frames) {
    // The numbers of elements in a frame mean something only in the frame's own process, so leave them out.
    const children = (await readFrame(frame).catch((): SpokenNode[] => [])).map(withoutElements);
    if (children.length > 0) own.push({ role: "group", children });
  }
  return own;
}

async function readNodes(page: Page, frame: Frame): Promise<AccessibleNode[]> {
  // Never call `Accessibility.enable`: the browser then crashes when a frame goes.
  const { nodes } = await page.sendInFrame(frame, "Accessibility.getFullAXTree", { frameId: frame.id });
  return Array.isArray(nodes) ? nodes : [];
}

function withoutElements({ element: _, children, ...node }: SpokenNode): SpokenNode {
  return children ? { ...node, children: children.map(withoutElements) } : node;
}

function statesOf({ properties = [] }: AccessibleNode): Record<string, string> {
  const told = properties.filter(({ name, value }) => STATES.includes(name) && value.value !== false);
  const states = Object.fromEntries(told.map(({ name, value }) => [name, String(value.value)]));
  const level = properties.find(({ name }) => name === "level")?.value.value;
  return level === undefined ? states : { ...states, level: String(level) };
}
