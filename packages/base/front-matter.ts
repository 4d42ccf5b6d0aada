// Reads and writes front matter: the YAML block at the beginning of a Markdown file, between a "---" line and the next
// one.
import { Document, isScalar, parseDocument, visit } from "yaml";
import { ApiError } from "./errors.ts";
import { isRecord, type JsonRecord } from "./values.ts";

/** Matches the block. Two "---" lines directly after one another are none. */
const BLOCK = /^\uFEFF?---\r?\n(?!---(?:\r?\n|$))([\s\S]*?)\r?\n---(?:\r?\n)?/;

/** Far longer than any real block. Limited, as parsing blocks every other request. */
const MAX_BLOCK_LENGTH = 16 * 1024;

/**
 * Splits a text. Without a block, all of it is the body. Throws for malformed YAML. YAML that is no mapping gives an
 * empty one.
 */
export function parseFrontmatter(text: string): { data: JsonRecord; body: string } {
  const block = BLOCK.exec(text);
  if (!block) return { data: {}, body: withoutByteOrderMark(text) };
  const data = parseYaml(block[1] ?? "");
  return { data: isRecord(data) ? data : {}, body: text.slice(block[0].length) };
}

/** Returns the text behind the block, even if that is malformed. */
export function withoutFrontmatter(text: string): string {
  return BLOCK.test(text) ? text.replace(BLOCK, "") : withoutByteOrderMark(text);
}

/** Writes each text in quotes on one line. A block text would lose its last line break before the "---". */
const LAYOUT = { blockQuote: false, lineWidth: 0, doubleQuotedMinMultiLineLength: Number.MAX_SAFE_INTEGER };

/**
 * Texts that need quotes. The engine reads an older YAML, which doesn't take 2024-01-01, 12:30 and 1_000 for texts. It
 * would then refuse the folder.
 */
const MAYBE_NO_TEXT = /^(?:[-+.]?\d|[-+.]+_|<<$)/;

/** Makes a block. Throws for a mapping that could not be read back. */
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
  // Without the check for unique keys, in which the library compares every key with every other one.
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
