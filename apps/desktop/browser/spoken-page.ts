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
const MAX_REACHED = 500;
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
  const offReached = tellReached(page, view);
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
  offReached();
}

/** Tells what the keyboard reaches in the page: in the window, the focus stays at the picture. */
function tellReached(page: Page, view: TabView): () => void {
  let latest = 0;
  return page.on("message", async ({ frame, world, name, value: elements }) => {
    if (world !== SHELL_WORLD || name !== "reached" || Number(elements) > MAX_ELEMENTS) return;
    const count = ++latest;
    const text = await readReached(page, frame).catch(() => undefined);
    if (text !== undefined && count === latest) await view.reach(text).catch(() => {});
  });
}

async function readReached(page: Page, frame: Frame): Promise<string | undefined> {
  const [backendNodeId] = await page.findElements(SHELL_WORLD, "reached", frame);
  const wanted = { backendNodeId, fetchRelatives: false };
  const { nodes } = await page.sendInFrame(frame, "Accessibility.getPartialAXTree", wanted);
  const [node]: AccessibleNode[] = Array.isArray(nodes) ? nodes : [];
  // The frame itself tells what the keyboard reaches within it.
  if (!node || node.role?.value === "Iframe") return undefined;
  const secrets = await page.findElements(SHELL_WORLD, "secrets", frame);
  const { role, name, value, states = {} } = spokenPart(node);
  const said = Object.entries(states).map(([state, is]) => (is === "false" ? `not ${state}` : state));
  // Nobody has asked to hear this aloud, so leave out all that the site hides, or has hidden before.
  const heard = !secrets.includes(Number(backendNodeId)) && value;
  return [name, NAMED.has(role) && role, heard, ...said].filter(Boolean).join(", ").slice(0, MAX_REACHED);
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
      if (isNamed) return [{ ...spokenPart(node), element: node.backendDOMNodeId }];
      return [{ role, states: statesOf(node), children: inner() }];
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

function spokenPart(node: AccessibleNode): SpokenNode {
  const role = String(node.role?.value ?? "");
  const value = String(node.value?.value ?? "");
  return {
    role: role === "image" ? "img" : role,
    name: String(node.name?.value ?? ""),
    // Leave out a masked value, which would still tell how long the secret is.
    ...(!/^[•*]*$/.test(value) && { value }),
    states: statesOf(node),
  };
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
