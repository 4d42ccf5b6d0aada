// A page as an outline of what a person can see and use, one thing a line:
//   - heading "Prices"
//   - text: Tea 4 €
//   - textbox "Email" [e12]: ada@example.org
import type { FrameLook } from "./visibility.ts";

/** A node of the browser's accessibility tree. */
export interface AccessibleNode {
  nodeId: string;
  ignored: boolean;
  role?: { value?: unknown };
  name?: { value?: unknown };
  value?: { value?: unknown };
  properties?: { name: string; value: { value?: unknown } }[];
  childIds?: string[];
  backendDOMNodeId?: number;
}

export interface FrameTree {
  nodes: AccessibleNode[];
  look: FrameLook;
  /** What the element that holds a frame shows. */
  inner: ReadonlyMap<number, FrameTree>;
  /** Names an element by which the agent can call it. */
  refer(element: number, role: string, name: string): string;
}

const WITHOUT_LINE = new Set([
  "RootWebArea",
  "generic",
  "none",
  "presentation",
  "LabelText",
  "paragraph",
  "Iframe",
  "MenuListPopup",
]);
const LEFT_OUT = new Set(["InlineTextBox", "ListMarker", "LineBreak"]);
/** Their names are the texts that they hold. */
const NAMED_BY_CONTENT = new Set(
  (
    "heading button link cell columnheader rowheader option tab menuitem checkbox radio switch treeitem " +
    "DisclosureTriangle"
  ).split(" "),
);
/** Fields with a picker; the parts that the browser makes them of are no fields of their own. */
const PICKED = ["Date", "DateTime", "InputTime", "ColorWell"];
const USABLE = new Set([
  ...(
    "button link textbox searchbox combobox checkbox radio switch slider spinbutton option tab menuitem " +
    "menuitemcheckbox menuitemradio treeitem listbox DisclosureTriangle"
  ).split(" "),
  ...PICKED,
]);
/** What sites make buttons of, by a script and the shape of the pointer. */
const PRESSABLE = new Set(
  "generic paragraph heading image listitem row cell gridcell LayoutTableRow LayoutTableCell".split(" "),
);
/** Sites draw their own in place of these, over the unseen real ones. */
const OFTEN_REDRAWN = new Set(["checkbox", "radio", "switch"]);
const STATES = ["checked", "pressed", "selected", "expanded", "disabled", "required", "readonly"];
const MAX_DEPTH = 400;
const MAX_LABEL = 200;

interface Line {
  depth: number;
  text: string;
  /** More text may follow in the same line. */
  isOpen: boolean;
}

export function outlineOf(tree: FrameTree): string {
  const lines: Line[] = [];
  addFrame(lines, tree, 0);
  return lines
    .map(({ depth, text }) => `${"  ".repeat(depth)}- ${text.replace(/\s+/g, " ").trim()}`)
    .filter((line) => !line.endsWith("- text:"))
    .join("\n");
}

function addFrame(lines: Line[], tree: FrameTree, depth: number): void {
  const byId = new Map(tree.nodes.map((node) => [node.nodeId, node]));
  const [root] = tree.nodes;
  if (!root || depth > MAX_DEPTH) return;

  const close = () => {
    const last = lines.at(-1);
    if (last) last.isOpen = false;
  };
  const addChildren = (node: AccessibleNode, at: number, isNamed: boolean) => {
    for (const id of node.childIds ?? []) {
      const child = byId.get(id);
      // What can be chosen is read once the list is open.
      const isFolded = child?.role?.value === "MenuListPopup" && propertyOf(node, "expanded") !== true;
      if (child && !isFolded) add(child, at, isNamed);
    }
  };
  /** `isNamed`: the text in it has been said already. */
  const add = (node: AccessibleNode, at: number, isNamed: boolean): void => {
    if (at > MAX_DEPTH) return;
    const role = String(node.role?.value ?? "");
    const element = node.backendDOMNodeId ?? 0;
    const look = tree.look.get(element);
    const givenName = String(node.name?.value ?? "");
    if (LEFT_OUT.has(role)) return;
    if (role === "StaticText") {
      if (!isNamed && !look?.isHidden) addText(lines, at, givenName);
      return;
    }
    const inner = tree.inner.get(element);
    if (inner) {
      close();
      if (!look?.isHidden) addFrame(lines, inner, at);
      return;
    }
    const isEditor = propertyOf(node, "editable") === "richtext" && propertyOf(node, "focusable") === true;
    // A text within a button is no further one.
    const isPressable = look?.isPointed === true && PRESSABLE.has(role) && !isNamed && !isEditor;
    if (node.ignored || (WITHOUT_LINE.has(role) && !isPressable && !isEditor)) {
      if (!look?.isInline) close();
      addChildren(node, at, isNamed);
      if (!look?.isInline) close();
      return;
    }
    if (look?.isHidden && !OFTEN_REDRAWN.has(role)) {
      addChildren(node, at, isNamed);
      return;
    }
    const isUsable = isPressable || isEditor || USABLE.has(role);
    const shownRole = isEditor ? "textbox" : WITHOUT_LINE.has(role) ? "clickable" : role;
    const name = (isPressable && textIn(node, byId)) || givenName;
    const label = name ? ` ${JSON.stringify(name)}` : "";
    const reference = isUsable ? ` [${tree.refer(element, shownRole, name)}]` : "";
    lines.push({
      depth: at,
      text: `${shownRole}${label}${reference}${statesOf(node)}${shownValue(node, look?.isPassword)}`,
      isOpen: false,
    });
    // What stands in a field is its value.
    if (propertyOf(node, "editable") !== "plaintext" && !PICKED.includes(role)) {
      const isSaid = (isPressable && name.length < MAX_LABEL) || (NAMED_BY_CONTENT.has(role) && name !== "");
      if (!isEditor) addChildren(node, at + 1, isNamed || isSaid);
    }
    close();
  };
  add(root, depth, false);
}

/** The beginning of what stands in it. */
function textIn(node: AccessibleNode, byId: ReadonlyMap<string, AccessibleNode>): string {
  let text = "";
  const queue = [node];
  for (let next = queue.pop(); next && text.length < MAX_LABEL; next = queue.pop()) {
    if (next.role?.value === "StaticText") text += ` ${String(next.name?.value ?? "")}`;
    else queue.push(...(next.childIds ?? []).flatMap((id) => byId.get(id) ?? []).reverse());
  }
  return text.replace(/\s+/g, " ").trim().slice(0, MAX_LABEL);
}

function addText(lines: Line[], depth: number, text: string): void {
  const last = lines.at(-1);
  if (last?.isOpen && last.depth === depth) last.text += text;
  // Named as such, so that no text can pass for an element.
  else lines.push({ depth, text: `text: ${text}`, isOpen: true });
}

function propertyOf({ properties = [] }: AccessibleNode, name: string): unknown {
  return properties.find((property) => property.name === name)?.value.value;
}

function statesOf(node: AccessibleNode): string {
  const states = STATES.flatMap((state) => {
    const value = propertyOf(node, state);
    if (value === true || value === "true") return state;
    return value === "mixed" ? `${state}: mixed` : [];
  });
  return states.length > 0 ? ` (${states.join(", ")})` : "";
}

function shownValue(node: AccessibleNode, isPassword = false): string {
  const value = String(node.value?.value ?? "");
  // A masked value would still tell how long the secret is.
  if (value === "" || isPassword || /^[•*]+$/.test(value)) return "";
  return `: ${value}`;
}
