// Reads the agent's text as Markdown, block by block: a long one is never read at once, nor anew when it goes on.
import { Lexer, Marked, Parser, type Token } from "marked";

/** Longer texts are shown as they are. */
const MAX_LENGTH = 200_000;

/** Tags that say something about a text. Without attributes they can do nothing else. */
const PLAIN_TAGS = /(<\/?(?:sub|sup|kbd|details|summary|br)\s*\/?>)/i;

/** In TeX. Read as Markdown they would lose their backslashes and take their signs for marks. */
const FORMULA =
  /^(?:\\\([\s\S]+?\\\)|\\\[[\s\S]+?\\\]|\$\$[\s\S]+?\$\$|\$(?!\s)[^$\n]*[\\^_{=][^$\n]*(?<!\s)\$(?!\d))/;

const marked = new Marked({
  gfm: true,
  breaks: true,
  renderer: {
    // All others are written out, as in an answer about HTML.
    html: ({ text }) => {
      const parts = text.split(PLAIN_TAGS);
      return parts.map((part, index) => (index % 2 === 1 ? part : escapeHtml(part))).join("");
    },
    // An image would be fetched, and its address could carry away what the agent has read. So it is a link.
    image: ({ href, text }) => `<a href="${escapeHtml(href)}">${escapeHtml(text || href)}</a>`,
    checkbox: ({ checked }) => (checked ? "☑ " : "☐ "),
  },
  extensions: [
    {
      name: "formula",
      level: "inline",
      start: (text) => {
        const at = text.search(/\\[([]|\$/);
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
 * Without the end of what isn't one yet while it is being written: a table shows from its first line on, and a link as
 * its name.
 */
export function withoutLooseEnd(text: string): string {
  const isInCode = (text.match(/^ *(?:```|~~~)/gm)?.length ?? 0) % 2 === 1;
  if (isInCode) return text;
  return text
    .replace(/(^|\n)\|[^\n]*(?:\n[|:\- ]*)?$/, (tail, before) => (isTableRow(text, tail) ? tail : before))
    .replace(/!?\[([^\]\n]*)(?:\](?:\([^)\s]*)?)?$/, "$1");
}

/** Whether a table stands right above. */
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
  /** The addresses that links anywhere in the text refer to by name. */
  links: string;
}

const NO_LINKS = "{}";

/**
 * Returns undefined if the text can't be read as Markdown. `before` is how its beginning was read: a text that is being
 * written only changes at its end.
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
    // They hold for what stands above them, too.
    if (links !== NO_LINKS && isWrittenOn && settled.length > 0) return readMarkdown(text);
    for (const { src, tokens } of lexer.inlineQueue)
      unread.set(tokens, () => lexer.inlineTokens(src, tokens));
    return { tokens: isWrittenOn ? [...settled, ...lexer.tokens] : [...lexer.tokens], links };
  } catch {
    // Such as thousands of quotes within each other.
    return undefined;
  }
}

/** What is written next may change the last block, and make it one with the block above it. */
function settledTokens(tokens: readonly Token[]): readonly Token[] {
  const blocks = tokens.flatMap(({ type }, index) => (type === "space" ? [] : [index]));
  return tokens.slice(0, blocks.at(-2) ?? 0);
}

/** Words and links inside a block are read when it is rendered. */
const unread = new WeakMap<Token[], () => void>();

class LazyParser extends Parser {
  override parseInline(...[tokens, renderer]: Parameters<Parser["parseInline"]>): string {
    unread.get(tokens)?.();
    unread.delete(tokens);
    return super.parseInline(tokens, renderer);
  }
}

/** What comes out isn't safe yet. */
export function toHtml(tokens: readonly Token[]): string {
  return new LazyParser(marked.defaults).parse([...tokens]);
}

function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
