// Reads and edits JSON with comments. An edit changes no byte besides those that it names.
import { applyEdits, createScanner, type Edit, type Node, type ParseError, parseTree } from "jsonc-parser";
import { isRecord, type JsonRecord } from "./values.ts";

export interface JsoncDocument {
  /** The root value; undefined if the text is not valid. */
  value?: unknown;
  root?: Node;
}

/** Parses a text with comments and trailing commas. An invalid text gives an empty document. */
export function parseJsonc(text: string): JsoncDocument {
  const errors: ParseError[] = [];
  try {
    // Replace a byte order mark by a blank, which keeps all offsets.
    const root = parseTree(text.replace(/^\uFEFF/, " "), errors, { allowTrailingComma: true });
    return root && errors.length === 0 ? { value: nodeValue(root), root } : {};
  } catch (error) {
    // The brackets are nested too deeply for a recursion, the parser's or ours.
    if (error instanceof RangeError) return {};
    throw error;
  }
}

/** Deeper than any real configuration. A deeper one could be read here, but would fail in every later step. */
const MAX_DEPTH = 200;

/** Returns a node's value. The library's own function would make a member named "__proto__" the prototype. */
function nodeValue(node: Node, depth = 0): unknown {
  if (depth > MAX_DEPTH) throw new RangeError("The text is nested too deeply");
  if (node.type === "array") return node.children?.map((child) => nodeValue(child, depth + 1)) ?? [];
  if (node.type !== "object") return node.value;
  return Object.fromEntries(
    (node.children ?? []).map((member) => {
      const value = memberValue(member);
      return [memberKey(member), value && nodeValue(value, depth + 1)];
    }),
  );
}

export function memberKey(member: Node): unknown {
  return member.children?.[0]?.value;
}

export function memberValue(member: Node | undefined): Node | undefined {
  return member?.children?.[1];
}

/** Returns the member with this name. If there are several, the last one counts. */
export function findMember(object: Node | undefined, key: string): Node | undefined {
  if (object?.type !== "object") return undefined;
  return object.children?.findLast((member) => memberKey(member) === key);
}

/**
 * Sets the value at a path of member names, or removes the member if `value` is undefined. Missing objects on the way
 * are made. Throws if another value stands in the way.
 */
export function editJsoncPath(text: string, keyPath: readonly string[], value: unknown): string {
  let holder = parseJsonc(text).root;
  if (!holder) throw new Error("The text is not valid JSON with comments");
  for (const [depth, key] of keyPath.entries()) {
    if (holder?.type !== "object") {
      if (value === undefined) return text;
      throw new Error(`Cannot set ${keyPath.join(".")}: the value above ${key} is not an object`);
    }
    const member = findMember(holder, key);
    const rest = keyPath.slice(depth + 1);
    if (!member) {
      const added = value !== undefined && appendMembers(text, holder, [[key, nested(rest, value)]]);
      return added ? applyEdits(text, added) : text;
    }
    if (rest.length === 0) {
      if (value !== undefined) return applyEdits(text, [replaceMemberValue(text, holder, member, value)]);
      // Remove once more: an earlier member of the same name would count now.
      return editJsoncPath(removeMember(text, holder, member), keyPath, undefined);
    }
    holder = memberValue(member);
  }
  throw new Error("A key path names at least one member");
}

/**
 * Merges an object into the text's. Inner objects are merged too, all other values replaced. New members come last, but
 * first anywhere below one of the keys `newFirst`.
 */
export function mergeIntoJsonc(text: string, overlay: JsonRecord, newFirst: readonly string[] = []): string {
  const { root } = parseJsonc(text);
  if (root?.type !== "object") throw new Error("The text holds no object");
  return applyEdits(text, mergeEdits(text, root, overlay, newFirst));
}

/** `newFirst` is true below one of those keys. */
function mergeEdits(
  text: string,
  object: Node,
  overlay: JsonRecord,
  newFirst: readonly string[] | true,
): Edit[] {
  const added: [string, unknown][] = [];
  const edits = Object.entries(overlay).flatMap(([key, value]): Edit[] => {
    const member = findMember(object, key);
    if (!member) {
      added.push([key, value]);
      return [];
    }
    const known = memberValue(member);
    if (known?.type === "object" && isRecord(value)) {
      return mergeEdits(text, known, value, newFirst === true || newFirst.includes(key) || newFirst);
    }
    return known?.value === value ? [] : [replaceMemberValue(text, object, member, value)];
  });
  if (added.length === 0) return edits;
  return [
    ...edits,
    ...(newFirst === true ? [insertFirst(text, object, added)] : appendMembers(text, object, added)),
  ];
}

/** Adds members before all others. */
export function insertFirst(text: string, object: Node, members: readonly [string, unknown][]): Edit {
  const offset = object.offset + 1;
  const isFollowedByLine = /^[\t ]*\r?\n/.test(text.slice(offset));
  const space = isFollowedByLine ? `${lineEnd(text)}${lineIndent(text, object.offset)}  ` : " ";
  const written = members.map(([key, value]) => `${space}${JSON.stringify(key)}: ${JSON.stringify(value)}`);
  return { offset, length: 0, content: written.join(",") + (object.children?.length ? "," : "") };
}

function nested(keys: readonly string[], value: unknown): unknown {
  return keys.reduceRight<unknown>((inner, key) => Object.fromEntries([[key, inner]]), value);
}

function replaceMemberValue(text: string, object: Node, member: Node, value: unknown): Edit {
  const old = memberValue(member);
  if (!old) throw new Error("The member has no value");
  const content = valueText(text, value, spansLines(text, object) ? lineIndent(text, member.offset) : null);
  return { offset: old.offset, length: old.length, content };
}

function removeMember(text: string, object: Node, member: Node): string {
  return applyEdits(text, [
    { offset: member.offset, length: member.length, content: "" },
    ...separatorRemoval(text, object, member),
  ]);
}

/** Returns the edit that removes the comma between a member and a neighbour, if there is one. */
export function separatorRemoval(text: string, object: Node, member: Node): Edit[] {
  const previous = object.children?.[object.children.indexOf(member) - 1];
  const comma = commaAfter(text, member) ?? (previous && commaAfter(text, previous));
  return comma === undefined ? [] : [{ offset: comma, length: 1, content: "" }];
}

const COMMA_TOKEN = 5;

function commaAfter(text: string, node: Node): number | undefined {
  const scanner = createScanner(text, true);
  scanner.setPosition(node.offset + node.length);
  return scanner.scan() === COMMA_TOKEN ? scanner.getTokenOffset() : undefined;
}

/** Adds members behind the comments that follow the last member, so that these stay with it. */
function appendMembers(text: string, object: Node, members: readonly [string, unknown][]): Edit[] {
  const last = object.children?.at(-1);
  const brace = object.offset + object.length - 1;
  const end = object.offset + text.slice(object.offset, brace).trimEnd().length;
  const trailingComma = last !== undefined && commaAfter(text, last) !== undefined;
  const edits: Edit[] = [];
  if (last && !trailingComma) edits.push({ offset: last.offset + last.length, length: 0, content: "," });

  const written = (indent: string | null) =>
    members.map(([key, value]) => `${JSON.stringify(key)}: ${valueText(text, value, indent)}`);
  let content: string;
  if (last && !spansLines(text, object)) {
    content = ` ${written(null).join(", ")}`;
  } else {
    const outer = lineIndent(text, object.offset);
    const indent =
      last && startsLine(text, last.offset) ? lineIndent(text, last.offset) : outer + indentUnit(text);
    const line = lineEnd(text) + indent;
    content = line + written(indent).join(`,${line}`);
    if (!text.slice(end, brace).includes("\n")) content += lineEnd(text) + outer;
  }
  if (trailingComma) content = content.replace(/\s*$/, (blanks) => `,${blanks}`);
  edits.push({ offset: end, length: 0, content });
  return edits;
}

/** Returns JSON with a blank after each colon. Without an indentation, all of it stands on one line. */
function valueText(text: string, value: unknown, indent: string | null): string {
  const json = JSON.stringify(value, null, indent === null ? 1 : indentUnit(text));
  // Raw line breaks belong to the layout, as those inside texts are escaped.
  return indent === null ? json.replace(/\n */g, " ") : json.replaceAll("\n", lineEnd(text) + indent);
}

function spansLines(text: string, node: Node): boolean {
  return text.slice(node.offset, node.offset + node.length).includes("\n");
}

function startsLine(text: string, offset: number): boolean {
  return text.slice(text.lastIndexOf("\n", offset) + 1, offset).trim() === "";
}

function indentUnit(text: string): string {
  return /^\t/m.test(text) ? "\t" : "  ";
}

export function lineEnd(text: string): string {
  return text.includes("\r\n") ? "\r\n" : "\n";
}

/** Returns the blanks at the beginning of the line with this offset. */
function lineIndent(text: string, offset: number): string {
  const line = text.slice(text.lastIndexOf("\n", offset) + 1, offset);
  return /^[\t ]*/.exec(line)?.[0] ?? "";
}
