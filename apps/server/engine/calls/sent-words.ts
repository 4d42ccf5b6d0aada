// Protects the words that a person sends along with a command. The engine puts them into the command's text, and only
// then looks there for marks: it runs the program in !`…`, and reads the file behind an "@". So the engine gets the
// words in a form that can't hold a mark. The plugin `ground-rules` puts them back into the finished text.
import { isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";

/** Number of words that a command can use as "$1", "$2" and so on. The last one keeps all that follows. */
const MAX_WORDS = 20;

/** Matches a word with the blanks before it. Quotes hold several words together. */
const WORD = /\s*(?:"[^"]*"(?!\S)|'[^']*'(?!\S)|\S+)/y;
const INERT = /( ?)\{tidewell-(\d+):([\w-]*)\}/g;

/** Id of parts that the person has sent along. It tells them from parts that the engine makes for names in the text. */
const SENT_FILE = "prt_sent";

/** Returns the body of a command's request, in the form for engines with our plugins. */
export function withInertWords(body: Uint8Array | undefined): Uint8Array | undefined {
  const command = body && parseJsonOrNothing(new TextDecoder().decode(body));
  if (!isRecord(command) || typeof command.arguments !== "string") return body;
  const { arguments: words, parts } = command;
  if (words === "" && !Array.isArray(parts)) return body;
  const given = {
    arguments: inertWords(words),
    ...(Array.isArray(parts) && { parts: parts.map(marked) }),
  };
  return Buffer.from(JSON.stringify({ ...command, ...given }));
}

function marked(part: unknown): unknown {
  return isRecord(part) ? { id: SENT_FILE, ...part } : part;
}

/** Whether the engine has made the part for a name in the text. Takes our id away from parts that were sent along. */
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
  return words.map(inert).join(" ");
}

function inert(word: string, index: number): string {
  return `{tidewell-${index}:${Buffer.from(word).toString("base64url")}}`;
}

/** Returns the single words of an inert text, each with the blanks before it. */
export function wordsIn(text: string): string[] {
  return [...text.matchAll(INERT)].map(([, , , code = ""]) => Buffer.from(code, "base64url").toString());
}

/** Changes the inert words of a text. `place` counts them from the beginning. */
export function changeWords(text: string, change: (word: string, place: number) => string): string {
  let place = 0;
  return text.replace(INERT, (sign, blank: string, index: string) => {
    const [word = ""] = wordsIn(sign);
    return blank + inert(change(word, place++), Number(index));
  });
}

/** Puts the words back into the finished text. Words that still stand side by side keep the blanks between them. */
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
