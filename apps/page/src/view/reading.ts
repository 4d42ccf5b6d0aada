// Reads the agent's text as Markdown, block by block. A long text is never read all at once, nor from its beginning
// when it goes on.
import { Lexer, Marked, Parser, type Token } from "marked";

/** Longest text that is read as Markdown. */
const MAX_LENGTH = 200_000;

/** Tags that are useful in a text. Without attributes, they can do no harm. */
const PLAIN_TAGS = /(<\/?(?:sub|sup|kbd|details|summary|br)\s*\/?>)/i;

/**
 * Matches formulas in TeX. Read as Markdown, they would lose their backslashes, and some of their characters would
 * become formatting.
 */
const FORMULA =
  /^(?:\\\([\s\S]+?\\\)|\\\[[\s\S]+?\\\]|\$\$[\s\S]+?\$\$|\$(?!\s)[^$\n\\^_{=]*[\\^_{=][^$\n]*(?<!\s)\$(?!\d))/;

const CJK_LETTERS = String.raw`\p{Script=Han}\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}`;
const CJK_SIGNS = "\u3000-\u3002\u3008-\u301f！（），：；？［］｛｝～";

/**
 * Matches an address up to where a Chinese, Japanese or Korean sentence goes on behind it without a space. Letters that
 * begin a deeper part of its path still belong to it.
 */
const ADDRESS_BEFORE_CJK = new RegExp(
  `^(?:https?://|www\\.)[^\\s<]*?(?=[${CJK_SIGNS}”]|(?<=[a-z\\d]|^(?:\\w+://)?[^/]+/)[${CJK_LETTERS}])`,
  "iu",
);

/**
 * Matches bold words without a star in them. Stars that stand for hidden letters begin none, as in "138****5678" or "张**，".
 */
const BOLD = /(?<!\*)\*\*(?![\s*、。，：；！？）])[^*]+(?<!\s)\*\*(?!\*)/y;
const CJK = new RegExp(`[${CJK_LETTERS}${CJK_SIGNS}]`, "u");

const marked = new Marked({
  gfm: true,
  breaks: true,
  tokenizer: {
    // Markdown tells by the spaces around signs which stars belong together. Without spaces, it takes the wrong ones for
    // "**注意：**这" or "は**「強調」**です", and makes bold what stands between.
    emStrong(source, masked) {
      const start = masked.length - source.length;
      BOLD.lastIndex = start;
      const length = BOLD.exec(masked)?.[0].length ?? 0;
      const end = start + length;
      const edges = [masked[start - 1], masked[start + 2], masked[end - 3], masked[end]];
      if (length === 0 || !CJK.test(edges.join(""))) return false;
      const text = source.slice(2, length - 2);
      return { type: "strong", raw: source.slice(0, length), text, tokens: this.lexer.inlineTokens(text) };
    },
  },
  renderer: {
    // Write out all other tags, as in an answer about HTML.
    html: ({ text }) => {
      const parts = text.split(PLAIN_TAGS);
      return parts.map((part, index) => (index % 2 === 1 ? part : escapeHtml(part))).join("");
    },
    // Make a link of an image: loading its address could carry away what the agent has read.
    image: ({ href, text }) => `<a href="${escapeHtml(href)}">${escapeHtml(text || href)}</a>`,
    checkbox: ({ checked }) => (checked ? "☑ " : "☐ "),
  },
  extensions: [
    {
      name: "address",
      level: "inline",
      tokenizer(text) {
        const [address] = (!this.lexer.state.inLink && ADDRESS_BEFORE_CJK.exec(text)) || [];
        return address ? this.lexer.tokenizer.url(address) : undefined;
      },
    },
    {
      name: "formula",
      level: "inline",
      // Returns where the next formula may begin. This is asked at nearly every character, so it must be quick. A
      // backslash need not be looked for, as ordinary text ends before each of them anyway.
      start: (text) => {
        const at = text.indexOf("$");
        return at < 0 ? undefined : at;
      },
      tokenizer: (text) => {
        const [raw] = FORMULA.exec(text) ?? [];
        return raw ? { type: "formula", raw } : undefined;
      },
      renderer: ({ raw }) => escapeHtml(raw).replaceAll("\n", "<br>"),
    },
  ],
});

/**
 * Removes an unfinished table row or link from the end of a text that is being written. A table then appears with its
 * first line, and a link with its name.
 */
export function withoutLooseEnd(text: string): string {
  const isInCode = (text.match(/^ *(?:```|~~~)/gm)?.length ?? 0) % 2 === 1;
  if (isInCode) return text;
  return text
    .replace(/(^|\n)\|[^\n]*(?:\n[|:\- ]*)?$/, (tail, before) => (isTableRow(text, tail) ? tail : before))
    .replace(/!?\[([^[\]\n]*)(?:\](?:\((?:(?!\]\()[^)\s])*)?)?$/, "$1");
}

/** Tells whether a table stands right above. */
function isTableRow(text: string, tail: string): boolean {
  const above =
    text
      .slice(0, text.length - tail.length)
      .split("\n")
      .at(-1) ?? "";
  return above.trimStart().startsWith("|");
}

export interface Reading {
  /** The blocks from top to bottom, not yet read inside. */
  tokens: readonly Token[];
  /** Addresses that links anywhere in the text refer to by name. */
  links: string;
}

const NO_LINKS = "{}";

/**
 * Reads a text. Returns undefined if it can't be read as Markdown. `before` is the reading of its beginning: a text
 * that is being written changes only at its end.
 */
export function readMarkdown(text: string, before?: Reading): Reading | undefined {
  if (text.length > MAX_LENGTH) return undefined;
  const source = text.replace(/\r\n?/g, "\n");
  const settled = before?.links === NO_LINKS ? settledTokens(before.tokens) : [];
  const beginning = settled.map(({ raw }) => raw).join("");
  const isWrittenOn = source.startsWith(beginning);
  try {
    const lexer = new Lexer(marked.defaults);
    lexer.blockTokens(isWrittenOn ? source.slice(beginning.length) : source, lexer.tokens);
    const links = JSON.stringify(lexer.tokens.links);
    // Read all of it again, as new addresses also hold for links above them.
    if (links !== NO_LINKS && isWrittenOn && settled.length > 0) return readMarkdown(text);
    for (const { src, tokens } of lexer.inlineQueue)
      unread.set(tokens, () => lexer.inlineTokens(src, tokens));
    return { tokens: isWrittenOn ? [...settled, ...lexer.tokens] : [...lexer.tokens], links };
  } catch {
    // Some texts can't be read, such as thousands of quotes within each other.
    return undefined;
  }
}

/**
 * Returns the blocks that stay as they are. The next words may change the last block, and join it with the one above.
 */
function settledTokens(tokens: readonly Token[]): readonly Token[] {
  const blocks = tokens.flatMap(({ type }, index) => (type === "space" ? [] : [index]));
  return tokens.slice(0, blocks.at(-2) ?? 0);
}

/** For each block that has not been rendered yet, the function that reads the words and links inside it. */
const unread = new WeakMap<Token[], () => void>();

class LazyParser extends Parser {
  override parseInline(...[tokens, renderer]: Parameters<Parser["parseInline"]>): string {
    unread.get(tokens)?.();
    unread.delete(tokens);
    return super.parseInline(tokens, renderer);
  }
}

/** Returns HTML that isn't safe yet. */
export function toHtml(tokens: readonly Token[]): string {
  return new LazyParser(marked.defaults).parse([...tokens]);
}

function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
