// Without a display nobody can answer: development runs write down what would have been shown, and read answers.
import { appendFile, readFile } from "node:fs/promises";
import { join } from "node:path";

/** One line for each thing shown, `{ kind, ... }`. */
const TRACE_FILE = "shell-trace.jsonl";
/** One line for each answer, `{ kind, answer }`; used in their order for each kind. */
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

  /** Returns undefined if there is no answer: the dialog counts as cancelled. */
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
