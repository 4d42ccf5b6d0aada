// A page as an outline of what a person can see and use, one thing a line:
//   - heading "Prices"
//   - text: Tea 4 €
//   - textbox "Email" [e12]: ada@example.org
import type { CrossingRow } from "./crossing-rows.ts";
import type { ElementRef } from "./element-ref.ts";
import { folded, hasWords, OutlineLines } from "./outline-lines.ts";
import type { ElementLook, FrameLook } from "./visibility.ts";

/** A node of the browser's accessibility tree. */
export interface AccessibleNode {
  nodeId: string;
  ignored: boolean;
  role?: { value?: unknown };
  name?: { value?: unknown };
  value?: { value?: unknown };
  properties?: { name: string; value: { value?: unknown } }[];
  parentId?: string;
  childIds?: string[];
  backendDOMNodeId?: number;
}

export interface FrameTree {
  nodes: AccessibleNode[];
  look: FrameLook;
  /** The frames within this one, by the browser's number of the element that holds each. */
  inner: ReadonlyMap<number, FrameTree>;
  /** Gives an element the name by which the agent refers to it. */
  refer(
    element: number,
    facts: Pick<ElementRef, "role" | "name" | "reads" | "isEditor" | "isSecret" | "holds">,
  ): string;
}

const WITHOUT_LINE = new Set(
  (
    "RootWebArea generic none presentation LabelText paragraph Iframe MenuListPopup " +
    "strong emphasis code mark time Abbr"
  ).split(" "),
);
/**
 * Roles whose content gets lines of its own. The browser would name these elements by all that they hold, in one line,
 * with what is hidden or secret.
 */
const HOLDERS = new Set(
  "heading cell gridcell columnheader rowheader row LayoutTableCell LayoutTableRow".split(" "),
);
/** Fields with a picker. The browser builds them of parts, which are no fields of their own. */
const PICKED = ["Date", "DateTime", "InputTime", "ColorWell"];
const USABLE = new Set([
  ...(
    "button link textbox searchbox combobox checkbox radio switch slider spinbutton option tab menuitem " +
    "menuitemcheckbox menuitemradio treeitem listbox DisclosureTriangle"
  ).split(" "),
  ...PICKED,
]);
/** Roles that sites make buttons of, by a script and the shape of the pointer. */
const PRESSABLE = new Set(
  (
    "generic LabelText paragraph heading image listitem row cell gridcell columnheader LayoutTableRow " +
    "LayoutTableCell"
  ).split(" "),
);
/** Roles that may be hidden and still count: sites draw their own boxes and knobs over the invisible real ones. */
const OFTEN_REDRAWN = new Set(["checkbox", "radio", "switch", "slider", "combobox"]);
const STATES = ["checked", "pressed", "selected", "expanded", "disabled", "required", "readonly"];
/** Signs that mean something in one font only. */
const ICON = /\p{Co}+/gu;
/** How the outline calls a row that lies across columns. */
export const CROSSING_ROW = "crossing row";
const MAX_DEPTH = 400;
const MAX_LABEL = 200;
const MAX_LOOKED_AT = 100;

export function outlineOf(tree: FrameTree): string {
  const lines = new OutlineLines();
  new FrameOutline(tree, lines).addAll(0);
  return lines.toString();
}

class FrameOutline {
  readonly #tree: FrameTree;
  readonly #lines: OutlineLines;
  readonly #byId: ReadonlyMap<string, AccessibleNode>;
  #isWithinPressable = false;

  constructor(tree: FrameTree, lines: OutlineLines) {
    this.#tree = tree;
    this.#lines = lines;
    this.#byId = new Map(tree.nodes.map((node) => [node.nodeId, node]));
  }

  addAll(depth: number): void {
    const [root] = this.#tree.nodes;
    this.#lines.close();
    if (root) this.#add(root, depth, false);
    this.#lines.close();
  }

  /** Adds a node. `isSaid` means that its text already stands in a name. */
  #add(node: AccessibleNode, depth: number, isSaid: boolean): void {
    const role = roleOf(node);
    if (depth > MAX_DEPTH || role === "InlineTextBox") return;
    const look = this.#lookOf(node);
    const inner = this.#tree.inner.get(node.backendDOMNodeId ?? 0);
    if (role === "StaticText" || role === "LineBreak" || role === "ListMarker") {
      if (!isSaid) this.#addText(node, depth);
    } else if (inner) {
      if (!look?.isHidden) new FrameOutline(inner, this.#lines).addAll(depth);
    } else if (!this.#addElement(node, depth, isSaid)) {
      this.#addChildren(node, depth, isSaid);
    }
  }

  #addChildren(node: AccessibleNode, depth: number, isSaid: boolean): void {
    for (const child of this.#childrenOf(node)) this.#add(child, depth, isSaid);
  }

  /** Adds the content of a holder. If that can be pressed, all within inherit its pointer, which then says nothing. */
  #addHeld(node: AccessibleNode, depth: number, isSaid: boolean, isPressable: boolean): void {
    const before = this.#isWithinPressable;
    this.#isWithinPressable ||= isPressable;
    this.#addChildren(node, depth, isSaid);
    this.#isWithinPressable = before;
  }

  #addText(node: AccessibleNode, depth: number): void {
    const own = this.#lookOf(node);
    // Text that a style sheet writes is no node of the document, and has the look of the element around it.
    const look = own ?? this.#lookAround(node);
    const [role, text] = [roleOf(node), nameOf(node)];
    if (look?.isHidden) return;
    if (role === "ListMarker") {
      // Only numbered or lettered list markers tell something; a dot doesn't.
      if (hasWords(text)) this.#lines.addText(depth, text);
    } else if (role === "LineBreak" && !look?.isInVerbatim) this.#lines.close();
    else this.#lines.addText(depth, text, { ...look, box: own?.box });
  }

  /** Adds a line for an element. Returns false for one that gets no line of its own. */
  #addElement(node: AccessibleNode, depth: number, isSaid: boolean): boolean {
    const role = roleOf(node);
    const look = this.#lookOf(node);
    if (node.ignored || (look?.isHidden && !look.isTickBox && !OFTEN_REDRAWN.has(role))) return false;
    const editable = propertyOf(node, "editable");
    const isField = isFieldNode(node);
    // A text within a button is no button of its own.
    const isApart = !isSaid && (!this.#isWithinPressable || look?.isPointedApart === true);
    const isPointed = this.#isPointed(node, look) && PRESSABLE.has(role) && isApart && !isField;
    const isPressable = isPointed && !this.#isAroundOne(node);
    if (isPointed && !isPressable && WITHOUT_LINE.has(role)) {
      this.#addChildren(node, depth, true);
      return true;
    }
    const isUsable = isPressable || isField || USABLE.has(role);
    const tellsNothing = role === "image" ? nameOf(node) === "" : role === "heading" && isSaid;
    if (!isUsable && (WITHOUT_LINE.has(role) || tellsNothing)) return false;
    const ownRole = WITHOUT_LINE.has(role) ? "clickable" : role;
    const shownRole = isField && !USABLE.has(role) ? "textbox" : ownRole;
    const name = this.#nameOf(node, isPressable, isUsable && !isField);
    const label = name ? ` ${JSON.stringify(folded(name))}` : "";
    const drawn = look?.isPassword ? undefined : look?.drawnText;
    const reference = isUsable ? ` [${this.#refer(node, shownRole, name)}]` : "";
    if (HOLDERS.has(role) && !isField) {
      const column = look?.column ? ` (${JSON.stringify(look.column)})` : "";
      this.#lines.addHolder(depth, role, `${reference}${column}${statesOf(node)}`, () => {
        // Calendars hide the number of a day from screen readers, and give them the whole date instead.
        if (isPressable && look?.label && this.#textIn(node, 1).trim() === "")
          this.#lines.addText(depth + 1, look.label);
        this.#addHeld(node, depth + 1, isSaid, isPressable);
        for (const row of look?.crossing ?? []) this.#addCrossingRow(row, depth + 1);
      });
      return true;
    }
    const isFilled = look?.isFilled ?? (!!look?.hint && this.#textIn(node, 1).trim() !== "");
    // Of a secret, say no more than that there is one.
    const states = statesOf(node, look?.isPassword === true && isFilled);
    const line = `${shownRole}${label}${reference}${states}`;
    if (drawn !== undefined) {
      this.#lines.addElement(depth, `${line} (editor, only what is in view)`, drawn);
      return true;
    }
    // A plain field's text is its value. An editor's document is read like a page, with its lists and links.
    const isUntold = look?.isPassword || look?.isFilled === false || editable === "richtext";
    const value = isUntold ? "" : shownValue(node);
    const hint =
      !isFilled && look?.hint && look.hint !== name ? ` hint ${JSON.stringify(folded(look.hint))}` : "";
    this.#lines.addElement(depth, `${line}${hint}`, value);
    if (editable !== "plaintext" && !PICKED.includes(role) && !(isField && look?.isPassword)) {
      this.#addChildren(node, depth + 1, !isField && (isSaid || (isUsable && this.#isToldBy(name, node))));
    }
    this.#lines.close();
    return true;
  }

  /** Gives an element the reference by which the agent can act on it. */
  #refer(node: AccessibleNode, role: string, name: string): string {
    const look = this.#lookOf(node);
    const text = isFieldNode(node) ? "" : folded(this.#textIn(node, MAX_LABEL)).slice(0, MAX_LABEL);
    const reads = letters(name).includes(letters(text)) ? "" : text;
    const isSecret = look?.isPassword === true;
    const isEditor = !isSecret && look?.drawnText !== undefined;
    // Leave out the value of a slider: it is no text, and that of a running film changes all the time.
    const isText = role !== "slider" && !isSecret && !isEditor;
    const holds = look?.isFilled && isText ? shownValue(node) : "";
    return this.#tree.refer(node.backendDOMNodeId ?? 0, { role, name, reads, isEditor, isSecret, holds });
  }

  #nameOf(node: AccessibleNode, isPressable: boolean, isNeeded: boolean): string {
    const column = this.#lookOf(node)?.column;
    if (column) return column;
    const name = (isPressable && folded(this.#textIn(node, MAX_LABEL)).slice(0, MAX_LABEL)) || nameOf(node);
    return hasWords(name) || !isNeeded ? name : this.#saidOf(node) || name;
  }

  /**
   * Returns a name for an element that shows only an icon: its tooltip, or else the class of the icon, as the signs of
   * an icon font can't be written as text.
   */
  #saidOf(node: AccessibleNode): string {
    let iconClass = "";
    const queue = [node];
    for (let count = 0; count < MAX_LOOKED_AT; count++) {
      const next = queue.shift();
      if (!next) break;
      const tip = this.#lookOf(next)?.tip;
      if (tip) return tip;
      const isIcon = roleOf(next) === "StaticText" && String(next.name?.value).search(ICON) >= 0;
      if (isIcon) iconClass ||= this.#classAround(next);
      queue.push(...this.#childrenOf(next));
    }
    return iconClass;
  }

  #classAround(node: AccessibleNode): string {
    const parent = this.#byId.get(node.parentId ?? "");
    return this.#lookOf(node)?.className || (parent ? this.#classAround(parent) : "");
  }

  #addCrossingRow({ element, name }: CrossingRow, depth: number): void {
    const ref = this.#tree.refer(element, {
      role: CROSSING_ROW,
      name,
      reads: "",
      isEditor: false,
      isSecret: false,
      holds: "",
    });
    this.#lines.addElement(depth, `${CROSSING_ROW} ${JSON.stringify(name)} [${ref}]`);
  }

  /**
   * Tells whether people can press the element. Of a grid they press the cells, whatever the pointer shows: each does
   * something of its own, or it opens its row.
   */
  #isPointed(node: AccessibleNode, look: ElementLook | undefined): boolean {
    const isOfGrid = (one: AccessibleNode) => roleOf(one) === "gridcell" || !!this.#lookOf(one)?.column;
    const isPointed = look?.isPointed || propertyOf(node, "hasPopup") !== undefined;
    return isOfGrid(node) || (isPointed && !this.#childrenOf(node).some(isOfGrid));
  }

  /**
   * Tells whether the element only surrounds another usable one, as the label of a box does. It would be listed twice.
   */
  #isAroundOne(node: AccessibleNode): boolean {
    const usable: AccessibleNode[] = [];
    const queue = this.#childrenOf(node);
    for (let count = 0; queue.length > 0 && usable.length < 2; count++) {
      const next = queue.pop();
      if (!next || count > MAX_LOOKED_AT) return false;
      const isSeen = this.#lookOf(next)?.isHidden === false || OFTEN_REDRAWN.has(roleOf(next));
      if (!next.ignored && isSeen && (USABLE.has(roleOf(next)) || isFieldNode(next))) usable.push(next);
      else queue.push(...this.#childrenOf(next));
    }
    const [only, other] = usable;
    if (!only || other) return false;
    const isLabel = roleOf(node) === "LabelText" || OFTEN_REDRAWN.has(roleOf(only));
    // A picture beside a button may lead elsewhere, so both are listed.
    if (!isLabel && areaOf(this.#lookOf(only)) < areaOf(this.#lookOf(node)) / 2) return false;
    const text = letters(this.#textIn(node, MAX_LABEL));
    return text === "" || text === letters(nameOf(only));
  }

  /**
   * Tells whether the name holds the element's whole text. A site may name a thing otherwise than it reads, and a name
   * has no lines.
   */
  #isToldBy(name: string, node: AccessibleNode): boolean {
    const text = this.#textIn(node, name.length);
    return !text.trim().includes("\n") && letters(name).includes(letters(text));
  }

  /** Returns the readable text of an element outside of fields, and ends soon after `count` letters. */
  #textIn(node: AccessibleNode, count: number): string {
    const parts: string[] = [];
    const queue = this.#childrenOf(node).reverse();
    let left = count;
    for (let next = queue.pop(); next && left >= 0; next = queue.pop()) {
      if (isFieldNode(next)) continue;
      if (roleOf(next) !== "StaticText") queue.push(...this.#childrenOf(next).reverse());
      else if (!this.#lookOf(next)?.isHidden) {
        parts.push(nameOf(next));
        left -= letters(nameOf(next)).length;
      }
    }
    return parts.join(" ");
  }

  #childrenOf(node: AccessibleNode): AccessibleNode[] {
    const children = (node.childIds ?? []).flatMap((id) => this.#byId.get(id) ?? []);
    // The options of a list are read once the list is open.
    const isOpen = propertyOf(node, "expanded") === true;
    return children.filter((child) => isOpen || roleOf(child) !== "MenuListPopup");
  }

  #lookAround({ parentId = "" }: AccessibleNode): ElementLook | undefined {
    const parent = this.#byId.get(parentId);
    return parent && (this.#lookOf(parent) ?? this.#lookAround(parent));
  }

  #lookOf({ backendDOMNodeId = 0 }: AccessibleNode): ElementLook | undefined {
    return this.#tree.look.get(backendDOMNodeId);
  }
}

function roleOf({ role }: AccessibleNode): string {
  return String(role?.value ?? "");
}

export function nameOf({ name }: AccessibleNode): string {
  return String(name?.value ?? "").replace(ICON, "");
}

function areaOf(look: ElementLook | undefined): number {
  return (look?.box?.width ?? 0) * (look?.box?.height ?? 0);
}

function isFieldNode(node: AccessibleNode): boolean {
  const isEditable = propertyOf(node, "editable") !== undefined;
  // If a whole document can be edited, the field is its body, not the document.
  const isOther = /^(link|RootWebArea)$/.test(roleOf(node));
  return isEditable && propertyOf(node, "focusable") === true && !isOther;
}

function letters(text: string): string {
  return text.replace(/\s+/g, "").toLowerCase();
}

function propertyOf({ properties = [] }: AccessibleNode, name: string): unknown {
  return properties.find((property) => property.name === name)?.value.value;
}

function statesOf(node: AccessibleNode, isFilled = false): string {
  const states = STATES.flatMap((state) => {
    const value = propertyOf(node, state);
    if (value === true || value === "true") return state;
    return value === "mixed" ? `${state}: mixed` : [];
  });
  if (isFilled) states.push("filled");
  return states.length > 0 ? ` (${states.join(", ")})` : "";
}

function shownValue(node: AccessibleNode): string {
  // The text of a number comes first: as a number, the browser keeps only its first seven digits right.
  const value = String(propertyOf(node, "valuetext") || (node.value?.value ?? ""));
  // Leave out a masked value, which would still tell how long the secret is.
  return /^[•*]+$/.test(value) && propertyOf(node, "multiline") !== true ? "" : value;
}
