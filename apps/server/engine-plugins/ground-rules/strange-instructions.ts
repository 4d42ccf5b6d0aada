// Keeps strangers' instructions from the model, until the person has agreed to them. The engine reads AGENTS.md and its
// like anew for each step, and those beside each file that the agent reads. So an unpacked archive could otherwise steer
// the agent at once.
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { asText, ensurePlainObject, type JsonRecord, textsIn } from "@tidewell/base/values.ts";
import { MAX_TEXT_BYTES, stampOfTexts } from "../../workspace/trust/engine-walk.ts";
import { askServer, hasApp, RefusedError } from "../local-service.ts";

/** Stands before each text, with its path. */
const HEADING = /^Instructions from: (\/.+)$/gm;
/** Begins what the engine adds below a file's text. The lines of that text have numbers, so it can't stand among them. */
const ADDITION = "\n\n<system-reminder>\nInstructions from: /";
const ANSWER_MS = 4000;

export class StrangeInstructions {
  readonly #directory: string;
  /** The state of the texts to which nobody objects. */
  #agreed = "";

  constructor(directory: string) {
    this.#directory = directory;
  }

  async beforeSystem(system: string[]): Promise<void> {
    if (!hasApp() || (await this.#areAgreed())) return;
    for (const [index, text] of system.entries()) {
      for (const [heading, path = ""] of text.matchAll(HEADING)) {
        const content = await readBoundedRegularTextFile(path, { maxBytes: MAX_TEXT_BYTES }).catch(() => "");
        system[index] = (system[index] ?? "").replace(`${heading}\n${content}`, () => "");
      }
    }
  }

  async #areAgreed(): Promise<boolean> {
    const present = await stampOfTexts(this.#directory);
    if (present === this.#agreed) return true;
    const path = `/experimental/instructions?directory=${encodeURIComponent(this.#directory)}`;
    const answer = await askServer(path, { ms: ANSWER_MS }).catch((error) => error);
    if (answer instanceof RefusedError && answer.status === 409) return false;
    this.#agreed = present;
    return true;
  }
}

/** Takes away what the engine adds from folders within the workspace that nobody has said yes to. */
export async function afterReading(answer: JsonRecord): Promise<void> {
  const texts = textsIn(ensurePlainObject(answer.metadata).loaded);
  if (!hasApp() || texts.length === 0) return;
  const answers = await Promise.all(
    texts.map((path) =>
      askServer(`/experimental/trusted?path=${encodeURIComponent(path)}`, { ms: ANSWER_MS }).catch(
        () => false,
      ),
    ),
  );
  if (answers.every((one) => ensurePlainObject(one).isTrusted === true)) return;
  [answer.output] = asText(answer.output).split(ADDITION);
}
