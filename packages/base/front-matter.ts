// Reads and writes front matter: the YAML block at the beginning of a Markdown file, between a "---" line and the next
// one.
import { isDeepStrictEqual } from "node:util";
import { Document, isScalar, parseDocument, visit } from "yaml";
import { ApiError } from "./errors.ts";
import { isRecord, type JsonRecord } from "./values.ts";

/** Matches the block. Two "---" lines with nothing between them are no block. */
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
  const data: unknown = readYaml(block[1] ?? "").toJS();
  return { data: isRecord(data) ? data : {}, body: text.slice(block[0].length) };
}

/**
 * Changes entries of a text's block, and returns the new block. All that stays the same is kept as it was written. An
 * undefined value removes its entry. Without a block, the result is a new one, or empty.
 */
export function changeFrontmatter(text: string, changes: JsonRecord): string {
  const [block = "", yaml = ""] = BLOCK.exec(text) ?? [];
  const { data } = parseFrontmatter(text);
  const changed = Object.entries(changes).filter(([key, value]) => !isDeepStrictEqual(data[key], value));
  if (changed.length === 0) return block;
  if (Object.keys(data).length === 0) return buildFrontmatter(Object.fromEntries(changed));
  const document = readYaml(yaml);
  for (const [key, value] of changed) {
    if (value === undefined) document.delete(key);
    else document.set(key, value);
  }
  const written = writeBlock(document);
  return block.includes("\r\n") ? written.replaceAll("\n", "\r\n") : written;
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
  return writeBlock(new Document(mapping));
}

function writeBlock(document: Document): string {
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

/** Matches an entry whose value holds a colon. */
const WITH_COLON = /^([\w-]+:)[ \t]+((?!["'|>]).*:.*?)[ \t]*$/gm;

/** Makes texts of these values, as the engine does with a block that is no YAML. Further lines stay a part of the value. */
function withTexts(yaml: string): string {
  return yaml.replace(WITH_COLON, "$1 |-\n  $2");
}

/** Returns the text with a block that is YAML, if colons are all that is wrong there. */
export function withPlainYaml(text: string): string {
  return text.replace(BLOCK, (block, yaml: string) => {
    if (yaml.length > MAX_BLOCK_LENGTH) return block;
    try {
      parseYaml(yaml);
      return block;
    } catch {
      return block.replace(yaml, () => withTexts(yaml));
    }
  });
}

function readYaml(text: string): Document {
  assertLength(text);
  try {
    return parseYaml(text);
  } catch (error) {
    const repaired = withTexts(text);
    if (repaired === text) throw error;
    return parseYaml(repaired);
  }
}

function parseYaml(text: string): Document {
  // Without the check for unique keys, in which the library compares every key with every other one.
  const document: Document = parseDocument(text, { uniqueKeys: false, logLevel: "error" });
  const [error] = document.errors;
  if (error) throw malformed(error.message);
  visit(document, {
    Map(_key, { items }) {
      const keys = items.map(({ key }) => (isScalar(key) ? key.value : key));
      if (new Set(keys).size < keys.length) throw malformed("Map keys must be unique");
    },
  });
  return document;
}

function malformed(reason: string): ApiError {
  return new ApiError(422, "invalid_front_matter", reason);
}

function assertLength(yaml: string): void {
  if (yaml.length <= MAX_BLOCK_LENGTH) return;
  const message = `Front matter must not be longer than ${MAX_BLOCK_LENGTH} characters`;
  throw new ApiError(422, "front_matter_too_large", message);
}
