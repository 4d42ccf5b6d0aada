// What a person sends along with a command. The engine puts it into the command's text, and only then looks there for
// marks, whose programs it runs and whose files it reads. So it gets the words in a form that can hold no mark; the
// plugin with the ground rules puts them into the finished text as they were.
import { isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";

/** For "$1", "$2" and so on. Whatever follows the last of these words stays with it. */
const MAX_WORDS = 20;

/** With the blanks before it. Quotes hold several words together. */
const WORD = /\s*(?:"[^"]*"(?!\S)|'[^']*'(?!\S)|\S+)/y;
const INERT = /( ?)\{tidewell-(\d+):([\w-]*)\}/g;
/** What the engine fills in as it stands, and can take for nothing else. */
const PLAIN = /^(?:(?:[\p{L}\p{N}.,_-]+ )*[\p{L}\p{N}.,_-]+)?$/u;

/** Tells a file that was sent along from one that the engine has found named in a text. */
const SENT_FILE = "prt_sent";

/** The body of a request that runs a command, as an engine with our plugins is to get it. */
export function withInertWords(body: Uint8Array | undefined): Uint8Array | undefined {
  const command = body && parseJsonOrNothing(new TextDecoder().decode(body));
  if (!isRecord(command) || typeof command.arguments !== "string") return body;
  const { arguments: words, parts } = command;
  if (PLAIN.test(words) && !Array.isArray(parts)) return body;
  const given = {
    arguments: PLAIN.test(words) ? words : inertWords(words),
    ...(Array.isArray(parts) && { parts: parts.map(marked) }),
  };
  return Buffer.from(JSON.stringify({ ...command, ...given }));
}

function marked(part: unknown): unknown {
  return isRecord(part) ? { id: SENT_FILE, ...part } : part;
}

/** Whether the engine would have put the part there by itself. Takes the mark away that tells it. */
export function isFoundInText(part: JsonRecord): boolean {
  const { id } = part;
  if (id === SENT_FILE) delete part.id;
  return (part.type === "file" || part.type === "agent") && id === undefined;
}

export function inertWords(text: string): string {
  const words: string[] = [];
  let rest = 0;
  while (words.length < MAX_WORDS - 1) {
    WORD.lastIndex = rest;
    const [word] = WORD.exec(text) ?? [];
    if (word === undefined) break;
    words.push(word);
    rest += word.length;
  }
  const end = text.slice(rest);
  if (end.trim() !== "") words.push(end);
  else if (words.length > 0) words.push((words.pop() ?? "") + end);
  return words
    .map((word, index) => `{tidewell-${index}:${Buffer.from(word).toString("base64url")}}`)
    .join(" ");
}

/** Neighbours keep the blanks that stood between them. */
export function wordsAsSent(text: string): string {
  let next = { index: 0, offset: -1 };
  return text.replace(INERT, (inert, blank: string, number: string, code: string, offset: number) => {
    const index = Number(number);
    const word = Buffer.from(code, "base64url").toString();
    const goesOn = index === next.index && offset === next.offset && blank !== "";
    next = { index: index + 1, offset: offset + inert.length };
    if (goesOn) return word;
    return blank + (index === 0 ? word : word.trimStart());
  });
}
