// The YAML block that may open a Markdown file: between a "---" line and the next one.
import { Document, isScalar, parseDocument, visit } from "yaml";
import { ApiError } from "./errors.ts";
import { isRecord, type JsonRecord } from "./values.ts";

/** Two "---" lines directly after one another open nothing. */
const BLOCK = /^\uFEFF?---\r?\n(?!---(?:\r?\n|$))([\s\S]*?)\r?\n---(?:\r?\n)?/;

/** Far above any real one; parsing holds up every other request. */
const MAX_BLOCK_LENGTH = 16 * 1024;

/** A text without a block is all body. Malformed YAML fails; YAML that is no mapping gives an empty one. */
export function parseFrontmatter(text: string): { data: JsonRecord; body: string } {
  const block = BLOCK.exec(text);
  if (!block) return { data: {}, body: withoutByteOrderMark(text) };
  const data = parseYaml(block[1] ?? "");
  return { data: isRecord(data) ? data : {}, body: text.slice(block[0].length) };
}

/** What follows the block, also a malformed one. */
export function withoutFrontmatter(text: string): string {
  return BLOCK.test(text) ? text.replace(BLOCK, "") : withoutByteOrderMark(text);
}

/** Quoted texts on one line each: the line break that ends a block text would be lost before the "---". */
const LAYOUT = { blockQuote: false, lineWidth: 0, doubleQuotedMinMultiLineLength: Number.MAX_SAFE_INTEGER };

/** The engine reads an older YAML, in which 2024-01-01, 12:30 and 1_000 are no texts, and then refuses the folder. */
const MAYBE_NO_TEXT = /^(?:[-+.]?\d|[-+.]+_|<<$)/;

/** Fails for a mapping that could not be read back. */
export function buildFrontmatter(mapping: JsonRecord): string {
  const document = new Document(mapping);
  visit(document, {
    Scalar(_key, scalar) {
      if (typeof scalar.value === "string" && MAYBE_NO_TEXT.test(scalar.value)) scalar.type = "QUOTE_DOUBLE";
    },
  });
  const yaml = document.toString(LAYOUT).trimEnd();
  assertLength(yaml);
  return `---\n${yaml}\n---\n`;
}

export function withoutByteOrderMark(text: string): string {
  return text.replace(/^\uFEFF/, "");
}

function parseYaml(text: string): unknown {
  assertLength(text);
  // The library compares every key with every other one.
  const document = parseDocument(text, { uniqueKeys: false, logLevel: "error" });
  const [error] = document.errors;
  if (error) throw malformed(error.message);
  visit(document, {
    Map(_key, { items }) {
      const keys = items.map(({ key }) => (isScalar(key) ? key.value : key));
      if (new Set(keys).size < keys.length) throw malformed("Map keys must be unique");
    },
  });
  return document.toJS();
}

function malformed(reason: string): ApiError {
  return new ApiError(422, "invalid_front_matter", reason);
}

function assertLength(yaml: string): void {
  if (yaml.length <= MAX_BLOCK_LENGTH) return;
  const message = `Front matter must not be longer than ${MAX_BLOCK_LENGTH} characters`;
  throw new ApiError(422, "front_matter_too_large", message);
}
