// Tells which of a person's words stand at which place of a command's template. "$1" and so on stand for single words,
// the highest of them for all that is left, and "$ARGUMENTS" for the whole text.
import { shellWord } from "@tidewell/base/shell-word.ts";
import { changeWords, wordsIn } from "../../engine/calls/sent-words.ts";

const PLACE = /\$(\d+|ARGUMENTS)/g;
const QUOTED = /^(\s*)(["'])(.*)\2$/s;
/** What may differ between a line of the template and the same line with words in its places. */
const FILLED = /\$(?:\d+|ARGUMENTS)|\{tidewell-\d+:[\w-]*\}|\s/g;

export class TemplateWords {
  readonly #words: string[];
  readonly #places: string[];
  /** The highest number among the places. */
  readonly #last: number;

  /** `sent` are the words as the engine has got them. */
  constructor(template: string, sent: string) {
    this.#words = wordsIn(sent);
    this.#places = [...template.matchAll(PLACE)].map(([, name = ""]) => name);
    this.#last = Math.max(0, ...this.#places.filter((name) => name !== "ARGUMENTS").map(Number));
  }

  get isEmpty(): boolean {
    return this.#words.length === 0;
  }

  /** All words, as the person has written them. */
  get all(): string {
    return this.#words.join("");
  }

  /** The words for "$1" and so on. */
  get parameters(): string[] {
    return Array.from({ length: this.#last }, (_, index) => this.#valueAt(index + 1));
  }

  /** Takes the quotes off words in the finished text, where the person has used them to hold one place's words together. */
  withoutQuotes(text: string): string {
    // The engine has filled the places in the template's order.
    const isAlone = this.#places.flatMap((name) => {
      if (name === "ARGUMENTS") return this.#words.map(() => false);
      const words = this.#wordsAt(Number(name));
      return words.map(() => words.length === 1);
    });
    return changeWords(text, (word, index) => (isAlone[index] ? word.replace(QUOTED, "$1$3") : word));
  }

  /** Fills the places in a part of the template. */
  fill(text: string): string {
    return text.replace(PLACE, (_place, name: string) =>
      name === "ARGUMENTS" ? this.all : this.#valueAt(Number(name)),
    );
  }

  /** Returns a line that sets the parameters itself, for a shell that is started without them. */
  asCommand(line: string): string {
    const setting = [
      /\$\d/.test(line) && `set -- ${this.parameters.map(shellWord).join(" ")}`,
      line.includes("$ARGUMENTS") && `ARGUMENTS=${shellWord(this.all)}`,
    ];
    return this.isEmpty ? line : [...setting, line].filter(Boolean).join("; ");
  }

  #valueAt(number: number): string {
    const words = this.#wordsAt(number);
    const text = words.join("").trim();
    return words.length === 1 ? text.replace(QUOTED, "$3") : text;
  }

  #wordsAt(number: number): string[] {
    return number === 0 ? [] : this.#words.slice(number - 1, number === this.#last ? undefined : number);
  }
}

/** Whether the engine can have made the finished line from the template's. It writes "undefined" for "$0". */
export function comesFrom(line: string, finished: string): boolean {
  return line.replace(/\$0(?!\d)/g, "undefined").replace(FILLED, "") === finished.replace(FILLED, "");
}
