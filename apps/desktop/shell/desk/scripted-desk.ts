// Dialogs without a display, where nobody can answer. Development runs write down what would have been shown, and read
// the answers from a file.
import { appendFile, readFile } from "node:fs/promises";
import { join } from "node:path";

/** Gets one line for each thing shown: `{ kind, ... }`. */
const TRACE_FILE = "shell-trace.jsonl";
/** Holds one line for each answer: `{ kind, answer }`. The answers of one kind are used in their order. */
const ANSWERS_FILE = "shell-answers.jsonl";

export class ScriptedDesk {
  readonly #folder: string;
  readonly #isOn: boolean;
  readonly #used = new Map<string, number>();

  constructor(folder: string, isOn: boolean) {
    this.#folder = folder;
    this.#isOn = isOn;
  }

  async note(kind: string, facts: object): Promise<void> {
    if (!this.#isOn) return;
    const line = `${JSON.stringify({ kind, ...facts })}\n`;
    await appendFile(join(this.#folder, TRACE_FILE), line, { mode: 0o600 });
  }

  /** Returns the next answer, or undefined if there is none: the dialog then counts as cancelled. */
  async ask(kind: string, facts: object): Promise<unknown> {
    await this.note(kind, facts);
    if (!this.#isOn) return undefined;
    const text = await readFile(join(this.#folder, ANSWERS_FILE), "utf8").catch(() => "");
    const answers = text
      .split("\n")
      .filter((line) => line.trim() !== "")
      .map((line) => JSON.parse(line))
      .filter((line) => line.kind === kind);
    const used = this.#used.get(kind) ?? 0;
    this.#used.set(kind, used + 1);
    return answers[used]?.answer;
  }
}
