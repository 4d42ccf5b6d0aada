// Reads a long page piece by piece. Each answer says where the next piece begins.
import { UNTRUSTED } from "./failure.ts";

const DEFAULT_CHARACTERS = 20_000;
const MAX_CHARACTERS = 100_000;
/** Limits for title and address. The site chooses both, and they must leave room for its text. */
const MAX_TITLE = 500;
const MAX_URL = 4_000;

interface PageFacts {
  url: string;
  title: string;
  observation: string;
}

export function pieceOf(
  text: string,
  { url, title, observation }: PageFacts,
  args: { from?: unknown; maxCharacters?: unknown },
) {
  const facts = { url: shortened(url, MAX_URL), title: shortened(title, MAX_TITLE), observation };
  const from = Math.max(0, Math.trunc(Number(args.from) || 0));
  const wanted = Math.trunc(Number(args.maxCharacters) || DEFAULT_CHARACTERS);
  let piece = text.slice(from, from + Math.min(Math.max(1, wanted), MAX_CHARACTERS));
  if (from + piece.length < text.length) piece = endedWell(piece);
  const end = from + piece.length;
  return { ...facts, text: piece, next: end < text.length ? end : null, trust: UNTRUSTED };
}

/** Cuts the piece after a whole line where that costs little, else at least after a whole character. */
function endedWell(piece: string): string {
  const lineEnd = piece.lastIndexOf("\n") + 1;
  if (lineEnd > piece.length / 2) return piece.slice(0, lineEnd);
  return piece.replace(/(?<!^)[\ud800-\udbff]$/, "");
}

export function shortened(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length)}…` : text;
}
