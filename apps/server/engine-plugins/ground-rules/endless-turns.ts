// Ends turns in which the engine would ask the model again and again, each time paid for:
// - after an answer that doesn't say why it has ended. Some servers of models leave that out, or send nothing at all;
// - when the agent only repeats its steps. The engine notices that within a single answer only;
// - when its steps arrive broken, mostly as the model's answers are too short for the text that it writes;
// - when the conversation is summed up time after time and the agent does nothing new in between. Its instructions and
//   tools alone, or the texts that it reads anew after each summary, are then too long for the model.
import { hashToken } from "@tidewell/base/digests.ts";
import { asText, ensurePlainObject, type JsonRecord, listOrEmpty } from "@tidewell/base/values.ts";
import type { EngineContext, PromptMessage } from "../plugin-host.ts";

/** Reasons with which the engine goes on, as it expects that the model has called a tool. */
const GOES_ON = new Set<unknown>(["unknown", "tool-calls"]);

/** How many steps in a row may have the same outcome as one of the latest steps. */
const MOST_REPEATED = 50;
/** Steps with which a new one is compared: agents also go round in circles. */
const LATEST = 10;
/** For how many repeated steps a broken one counts. It may have cost the model's longest answer. */
const BROKEN_WEIGHT = 10;
/** How many summaries may follow on the last step that has brought something new. */
const MOST_SUMMARIES = 2;
/** A longer command may wait for something, such as `sleep 1` before each look at a job. */
const WAITING_MS = 900;
/** Tools that have done nothing new if call and answer are the same as before. A click on "Next" acts each time. */
const COMPARED = new Set<unknown>("read grep glob edit write apply_patch bash skill todowrite".split(" "));
/** The engine's name for the tool of a call that it can't read. */
const UNREADABLE = "invalid";
const STUCK =
  "The agent has repeated the same steps without getting on, and was stopped. Tell it what to do differently, or choose another model.";
const BROKEN =
  "The agent was stopped, as its steps kept arriving broken from the model. The text that it wants to write may be too long for one answer: ask for it in parts, choose another model, or let this one give longer answers.";
const TOO_SMALL =
  "The agent was stopped, as the model takes too little text at once: the conversation had to be summed up again and again. Choose another model.";

/** What the agent has done since the person last wrote. */
interface Progress {
  /** What each step has brought. */
  outcomes: string[];
  /** How many steps in a row were repeated. */
  repeated: number;
  /** How many summaries there were since a step has brought something new. */
  summaries: number;
}

export class EndlessTurns {
  readonly #engine: Pick<EngineContext, "read" | "change" | "replaceStored">;
  /** Paths of the answers that the engine had just begun when their turn was ended here. They are still empty. */
  readonly #begun = new Set<string>();
  /**
   * The last answer of each session whose turn was ended here. An agent that waits for a subagent gets it from here.
   */
  readonly #answers = new Map<unknown, string>();
  /** By session. */
  readonly #progress = new Map<unknown, Progress>();

  constructor(engine: Pick<EngineContext, "read" | "change" | "replaceStored">) {
    this.#engine = engine;
  }

  /** Runs before each request to the model. `isSummary` is true when the engine wants the conversation summed up. */
  async beforeModel(messages: readonly PromptMessage[], isSummary: boolean): Promise<void> {
    for (const { parts } of messages) for (const part of parts) await this.#giveAnswer(part);
    const last = messages.at(-1);
    if (!last) return;
    // Steps that a summary has left out stand before the message with which the engine then goes on.
    const reason = this.#findReason(last, messages.findLast(hasTool), isSummary);
    // A summary can follow any answer, and the turn goes on after it.
    if (isSummary || (!reason && (!GOES_ON.has(last.info.finish) || hasTool(last)))) return;
    const sessionID = asText(last.info.sessionID);
    const session = `/session/${sessionID}`;
    const begun = newestMessage(await this.#engine.read(`${session}/message?limit=1`));
    // The person may have written just now. Their message is then the newest, and must stay.
    if (begun.parentID !== (last.info.parentID ?? last.info.id)) return;
    const text = reason ?? asText(last.parts.findLast(({ type }) => type === "text")?.text);
    this.#answers.set(sessionID, text);
    if (reason) {
      const id = `prt_${asText(begun.id).slice(4)}`;
      await this.#engine.replaceStored({ id, sessionID, messageID: begun.id, type: "text", text });
    } else this.#begun.add(`${session}/message/${begun.id}`);
    await this.#engine.change("post", `${session}/abort`);
  }

  /** Returns what the person is to read if the agent doesn't get on. */
  #findReason(last: PromptMessage, step: PromptMessage | undefined, isSummary: boolean): string | undefined {
    const { sessionID } = last.info;
    if (isOfPerson(last)) this.#progress.delete(sessionID);
    const progress = this.#progress.get(sessionID) ?? { outcomes: [], repeated: 0, summaries: 0 };
    this.#progress.set(sessionID, progress);
    if (step) addStep(progress, step);
    if (isSummary) progress.summaries += 1;
    if (progress.summaries > MOST_SUMMARIES) return TOO_SMALL;
    if (progress.repeated < MOST_REPEATED) return undefined;
    return step && isBroken(step) ? BROKEN : STUCK;
  }

  /** Gives a delegated task its answer: the engine takes the task for cancelled, as its subagent's turn was ended. */
  async #giveAnswer(part: JsonRecord): Promise<void> {
    const { status, input, metadata, time } = ensurePlainObject(part.state);
    const { sessionId } = ensurePlainObject(metadata);
    const output = this.#answers.get(sessionId);
    if (status !== "error" || output === undefined) return;
    this.#answers.delete(sessionId);
    const title = asText(ensurePlainObject(input).description);
    part.state = { status: "completed", input, output, title, metadata, time };
    await this.#engine.replaceStored(part);
  }

  /**
   * Removes the empty answers, which would read as if the person had stopped the turn. There are several if the person
   * has always written on at once, as the engine then doesn't rest in between.
   */
  onIdle(sessionId: string): void {
    for (const path of this.#begun) {
      if (!path.startsWith(`/session/${sessionId}/`)) continue;
      this.#begun.delete(path);
      void this.#engine.change("delete", path).catch(() => {});
    }
  }
}

function addStep(progress: Progress, step: PromptMessage): void {
  const { outcomes } = progress;
  const outcome = hashToken(JSON.stringify(step.parts.filter(isTool).map(outcomeOf)));
  const isRepeated = outcomes.slice(-LATEST).includes(outcome);
  progress.repeated = isRepeated ? progress.repeated + (isBroken(step) ? BROKEN_WEIGHT : 1) : 0;
  if (!outcomes.includes(outcome)) progress.summaries = 0;
  outcomes.push(outcome);
}

/** Describes what a call has brought. The value is the same as for an earlier one if this one has brought nothing new. */
function outcomeOf({ tool, callID, state }: JsonRecord): unknown {
  // The engine's answer to a call that it can't read quotes the call, which is cut off at another place each time.
  if (tool === UNREADABLE) return tool;
  const { input, output, attachments, error, time } = ensurePlainObject(state);
  const { start, end } = ensurePlainObject(time);
  const hasWaited = tool === "bash" && Number(end) - Number(start) > WAITING_MS;
  if (!COMPARED.has(tool) || hasWaited) return callID;
  const files = listOrEmpty(attachments).map((file) => asText(ensurePlainObject(file).url));
  // Length and end tell one picture from another. Comparing its megabytes would hold up the engine.
  return [tool, input, error ?? output, files.map((url) => [url.length, url.slice(-200)])];
}

/** Whether the model's answer was cut off, or the engine couldn't read what it was to do. */
function isBroken({ info, parts }: PromptMessage): boolean {
  return info.finish === "length" || parts.some(({ tool }) => tool === UNREADABLE);
}

const isTool = ({ type }: JsonRecord): boolean => type === "tool";
const hasTool = ({ parts }: PromptMessage): boolean => parts.some(isTool);

/** Whether the person has written the message. The engine goes on after a summary with one of its own. */
function isOfPerson({ info, parts }: PromptMessage): boolean {
  return info.role === "user" && parts.some(({ synthetic }) => !synthetic);
}

export function newestMessage(history: unknown): JsonRecord {
  return ensurePlainObject(ensurePlainObject(Array.isArray(history) ? history.at(-1) : undefined).info);
}
