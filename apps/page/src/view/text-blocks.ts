// Divides the agent's text into pieces that are drawn one by one, so that no answer is too long for the page.
import type { Token, Tokens } from "marked";
import type { Reading } from "./reading.ts";

const PIECE_LENGTH = 4_000;
/** Rows from which a table has columns of a fixed width, as its pieces must have the same ones. */
const TABLE_ROWS = 60;
/** Width of the widest column, in characters. */
const WIDEST_COLUMN = 40;

export interface Piece {
  source: string;
  /** Addresses for links by name. Two pieces with the same source and the same `links` look the same. */
  links: string;
  tokens: readonly Token[];
  /** Set if the piece belongs to the same list as the one above. */
  goesOn?: boolean;
  /** Set if the piece is a table, which may be wider than the text. */
  isWide?: boolean;
}

export type Block =
  | { kind: "piece"; piece: Piece }
  | { kind: "table"; widths: readonly number[]; pieces: readonly Piece[] }
  | { kind: "code"; text: string };

export function divide({ tokens, links }: Reading): Block[] {
  const blocks: Block[] = [];
  let open: Token[] = [];
  let length = 0;
  const close = () => {
    if (length > 0) blocks.push({ kind: "piece", piece: pieceOf(open, links) });
    open = [];
    length = 0;
  };
  for (const token of tokens) {
    const own = divideLong(token, links);
    if (own) {
      close();
      blocks.push(...own);
      continue;
    }
    open.push(token);
    length += token.raw.length;
    if (length > PIECE_LENGTH) close();
  }
  close();
  return blocks;
}

function pieceOf(tokens: readonly Token[], links: string): Piece {
  return { source: tokens.map(({ raw }) => raw).join(""), links, tokens };
}

/** Divides a long block. A table is never joined with other blocks. Returns undefined for all that can be joined. */
function divideLong(token: Token, links: string): Block[] | undefined {
  if (isTable(token)) {
    if (token.rows.length > TABLE_ROWS) return [divideTable(token, links)];
    return [{ kind: "piece", piece: { ...pieceOf([token], links), isWide: true } }];
  }
  if (token.raw.length <= PIECE_LENGTH) return undefined;
  if (isCode(token)) return [{ kind: "code", text: token.text }];
  return isList(token) ? divideList(token, links) : undefined;
}

function divideTable(table: Tokens.Table, links: string): Block {
  const texts = table.header.map(({ text }) => text);
  // The headings are a piece of their own, which stays in sight.
  const pieces = [pieceOf([{ ...table, raw: texts.join("|"), rows: [] }], links)];
  const widths = texts.map(({ length }) => length);
  for (let first = 0; first < table.rows.length; first += TABLE_ROWS) {
    const rows = table.rows.slice(first, first + TABLE_ROWS);
    for (const row of rows) {
      row.forEach(({ text }, column) => {
        widths[column] = Math.max(widths[column] ?? 0, text.length);
      });
    }
    const raw = rows.map((row) => row.map(({ text }) => text).join("|")).join("\n");
    pieces.push(pieceOf([{ ...table, raw, header: [], rows }], links));
  }
  return { kind: "table", widths: widths.map((width) => Math.min(width + 1, WIDEST_COLUMN)), pieces };
}

function divideList(list: Tokens.List, links: string): Block[] {
  const blocks: Block[] = [];
  let first = 0;
  let length = 0;
  list.items.forEach(({ raw }, index) => {
    length += raw.length;
    if (length <= PIECE_LENGTH && index < list.items.length - 1) return;
    const items = list.items.slice(first, index + 1);
    const start = list.start === "" ? "" : list.start + first;
    const part = { ...list, raw: items.map((item) => item.raw).join(""), items, start };
    blocks.push({ kind: "piece", piece: { ...pieceOf([part], links), goesOn: first > 0 } });
    first = index + 1;
    length = 0;
  });
  return blocks;
}

const isTable = (token: Token): token is Tokens.Table => token.type === "table";
const isList = (token: Token): token is Tokens.List => token.type === "list";
const isCode = (token: Token): token is Tokens.Code => token.type === "code";
