// Tells elements of the same name apart, such as the "Delete" of each row, by the text beside them.
import type { ElementRef, ElementRefs } from "./element-ref.ts";
import { type AccessibleNode, type FrameTree, nameOf } from "./outline.ts";

const MAX_LETTERS = 100;
const ROW = /row$|^listitem$/i;

/** Notes the text beside each element of a frame that shares its name with another. */
export function tellApart({ nodes, look }: FrameTree, refs: readonly ElementRef[]): void {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const byElement = new Map(nodes.map((node) => [node.backendDOMNodeId, node]));
  const parentOf = ({ parentId = "" }: AccessibleNode) => byId.get(parentId);
  const textIn = (around: AccessibleNode, but: ReadonlySet<AccessibleNode | undefined>) => {
    let text = "";
    const rest = [around];
    for (let next = rest.pop(); next && text.length < MAX_LETTERS; next = rest.pop()) {
      if (but.has(next)) continue;
      const isText = next.role?.value === "StaticText";
      if (!isText) rest.push(...(next.childIds ?? []).flatMap((id) => byId.get(id) ?? []).reverse());
      else if (!look.get(next.backendDOMNodeId ?? 0)?.isHidden) text += ` ${nameOf(next)}`;
    }
    return text.replace(/\s+/g, " ").trim().slice(0, MAX_LETTERS);
  };
  const isRow = ({ role }: AccessibleNode) => ROW.test(String(role?.value));
  for (const group of groupsOf(refs, ({ name }) => name)) {
    /** Counts how many elements of the group lie in each node. A node that holds only one belongs to that one. */
    const held = new Map<AccessibleNode, number>();
    for (const { element } of group) {
      for (let one = byElement.get(element); one; one = parentOf(one))
        held.set(one, (held.get(one) ?? 0) + 1);
    }
    const elements = new Set(group.map(({ element }) => byElement.get(element)));
    const texts = new Map<AccessibleNode, string>();
    /** Returns the text in a node beside the group's elements. A row is read only once for all that it holds. */
    const textOf = (node: AccessibleNode) => {
      const text = texts.get(node) ?? textIn(node, elements);
      texts.set(node, text);
      return text;
    };
    for (const ref of group) {
      const own = byElement.get(ref.element);
      let around = own;
      let row = own;
      for (let one = own; one && held.get(one) === 1; one = parentOf(one)) {
        around = one;
        if (isRow(one)) row = one;
      }
      // Take the row's own text first: the text around it may begin with that of other rows.
      if (row && around) ref.beside = textOf(row) || textOf(around);
    }
    // Some may still have the same text beside them, as fields of one row, or lists that are alike in two rows. So add
    // the text of the row around each.
    for (const ref of groupsOf(group, ({ beside }) => beside).flat()) {
      let row = byElement.get(ref.element);
      while (row && !(isRow(row) && held.get(row) !== 1 && textOf(row))) row = parentOf(row);
      if (row && held.get(row) !== group.length) ref.beside = `${ref.beside} ${textOf(row)}`.trim();
    }
  }
}

/**
 * Finds in the present page what the agent has seen. Sites build their rows anew, or reuse them for other content. So
 * the element counts that reads the same, if there is only one.
 */
export function findNow(ref: ElementRef, before: ElementRefs, after: ElementRefs): ElementRef | undefined {
  const alike = (refs: ElementRefs, text: (beside: string) => string) =>
    [...refs.values()].filter(
      (one) => isAlike(one, ref) && one.name === ref.name && text(one.beside) === text(ref.beside),
    );
  const among = (found: ElementRef[]) =>
    found.length > 1 ? found.find(({ element }) => element === ref.element) : found[0];
  const same = alike(after, String);
  if (same.length > 0) return among(same);
  // Numbers may have changed, as times and prices do. They are ignored unless they alone told the rows apart.
  const counted = alike(after, withoutNumbers);
  const { length } = alike(before, String);
  return counted.length === length && alike(before, withoutNumbers).length === length
    ? among(counted)
    : undefined;
}

function isAlike(one: ElementRef, { frame, documentId, role }: ElementRef): boolean {
  return one.frame === frame && one.documentId === documentId && one.role === role;
}

function withoutNumbers(text: string): string {
  return text.replace(/\d+/g, "0");
}

/** Returns the elements that share a text with others. */
function groupsOf(refs: readonly ElementRef[], textOf: (ref: ElementRef) => string): ElementRef[][] {
  const byText = new Map<string, ElementRef[]>();
  for (const ref of refs) {
    const group = byText.get(textOf(ref)) ?? [];
    byText.set(textOf(ref), group);
    group.push(ref);
  }
  return [...byText.values()].filter(({ length }) => length > 1);
}
