// The YAML block that may open a Markdown file: between a "---" line and the next one.
import { parse, stringify } from "yaml";
import { isRecord, type JsonRecord } from "./util.ts";

/** Two "---" lines directly after one another open nothing. */
const BLOCK = /^---\r?\n(?!---(?:\r?\n|$))([\s\S]*?)\r?\n---(?:\r?\n)?/;

/** A text without a block is all body. Malformed YAML fails; YAML that is no mapping gives an empty one. */
export function parseFrontmatter(text: string): { data: JsonRecord; body: string } {
  const block = BLOCK.exec(text);
  if (!block) return { data: {}, body: text };
  const data: unknown = parse(block[1] ?? "", { logLevel: "error" });
  return { data: isRecord(data) ? data : {}, body: text.slice(block[0].length) };
}

/** Quoted texts on one line each: the line break that ends a block text would be lost before the "---". */
const LAYOUT = { blockQuote: false, lineWidth: 0, doubleQuotedMinMultiLineLength: Number.MAX_SAFE_INTEGER };

export function buildFrontmatter(mapping: JsonRecord): string {
  return `---\n${stringify(mapping, LAYOUT).trimEnd()}\n---\n`;
}
