// Ends turns in which the engine would ask the model again and again:
// - after an answer that doesn't say why it has ended. Some servers of models leave that out, or send nothing at all;
// - when the agent only repeats its steps. The engine notices that within a single answer only;
// - when the model's answers are too short for what it writes, so that each of its calls is cut off and does nothing;
// - when summing up the conversation doesn't help, as the agent's instructions and tools alone are too long for the
//   model, or the texts that it reads anew after each summary.
import { hashToken } from "@tidewell/base/digests.ts";
import { asText, ensurePlainObject, type JsonRecord, listOrEmpty } from "@tidewell/base/values.ts";
import { type EngineContext, isMessage, type PromptMessage } from "../plugin-host.ts";

/** Reasons with which the engine goes on, as it expects that the model has called a tool. */
const GOES_ON = new Set<unknown>(["unknown", "tool-calls"]);

/** How many steps in a row may have the same outcome as one of the latest steps. */
const MOST_REPEATED = 50;
/** Steps with which a new one is compared: agents also go round in circles. */
const LATEST = 10;
/** For how many repeated steps a call counts that couldn't be read. It may have cost the model's longest answer. */
const BROKEN_WEIGHT = 10;
/** How many summaries may follow on the last step that has brought something new. */
const MOST_SUMMARIES = 2;
/** A longer command may wait for something, such as `sleep 1` before each look at a job. */
const WAITING_MS = 900;
/** Tools that have done nothing new if call and answer are the same as before. A click on "Next" acts each time. */
const COMPARED = new Set<unknown>("read grep glob edit write apply_patch bash skill todowrite".split(" "));
const STUCK =
  "The agent has repeated the same steps without getting on, and was stopped. Tell it what to do differently, or choose another model.";
const CUT_OFF =
  "The agent was stopped, as the model's answers are too short for the text that it wants to write. Ask for the text in parts, choose another model, or let this one give longer answers.";
const TOO_SMALL =
  "The agent was stopped, as the model takes too little text at once: the conversation had to be summed up again and again. Choose another model.";

interface Steps {
  /** What each of them has brought. */
  outcomes: string[];
  /** How many in a row were repeated. */
  repeated: number;
  /** How many summaries there were since one has brought something new. */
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
  /** By session, since the person last wrote. */
  readonly #steps = new Map<unknown, Steps>();

  constructor(engine: Pick<EngineContext, "read" | "change" | "replaceStored">) {
    this.#engine = engine;
  }

  /** Runs before each request to the model. */
  async beforeModel(messages: readonly PromptMessage[]): Promise<void> {
    for (const { parts } of messages) for (const part of parts) await this.#giveAnswer(part);
    const last = messages.at(-1);
    if (!last) return;
    const reason = await this.#findReason(last);
    if (!reason && (!GOES_ON.has(last.info.finish) || hasTool(last))) return;
    const sessionID = asText(last.info.sessionID);
    const session = `/session/${sessionID}`;
    const begun = newestMessage(await this.#engine.read(`${session}/message?limit=1`));
    // Don't stop the engine if it has begun a summary, which can follow any answer.
    if (begun.summary === true || begun.parentID !== (last.info.parentID ?? last.info.id)) return;
    const text = reason ?? asText(last.parts.findLast(({ type }) => type === "text")?.text);
    this.#answers.set(sessionID, text);
    if (reason) {
      const id = `prt_${asText(begun.id).slice(4)}`;
      await this.#engine.replaceStored({ id, sessionID, messageID: begun.id, type: "text", text });
    } else this.#begun.add(`${session}/message/${begun.id}`);
    await this.#engine.change("post", `${session}/abort`);
  }

  /** Returns what the person is to read if the agent doesn't get on. */
  async #findReason(last: PromptMessage): Promise<string | undefined> {
    const { role, sessionID } = last.info;
    if (hasTool(last)) {
      if (!this.#isStuck(last)) return undefined;
      return isCutOff(last) ? CUT_OFF : STUCK;
    }
    if (isOfPerson(last)) this.#steps.delete(sessionID);
    else if (role === "user" && (await this.#sumsUpInVain(sessionID))) return TOO_SMALL;
    return undefined;
  }

  #isStuck({ info: { sessionID }, parts }: PromptMessage): boolean {
    const steps = this.#steps.get(sessionID) ?? { outcomes: [], repeated: 0, summaries: 0 };
    this.#steps.set(sessionID, steps);
    const outcome = hashToken(JSON.stringify(parts.filter(isTool).map(outcomeOf)));
    const weight = parts.some(({ tool }) => tool === "invalid") ? BROKEN_WEIGHT : 1;
    steps.repeated = steps.outcomes.slice(-LATEST).includes(outcome) ? steps.repeated + weight : 0;
    if (!steps.outcomes.includes(outcome)) steps.summaries = 0;
    steps.outcomes.push(outcome);
    return steps.repeated >= MOST_REPEATED;
  }

  /**
   * Whether the engine has summed up several times while the steps brought nothing new, or twice without any step. After
   * a summary it goes on with a message of its own: only that, an answer to it, and the mark of the second summary are
   * then between the two.
   */
  async #sumsUpInVain(sessionID: unknown): Promise<boolean> {
    const steps = this.#steps.get(sessionID);
    if (steps && ++steps.summaries > MOST_SUMMARIES) return true;
    const read = await this.#engine.read(`/session/${sessionID}/message?limit=7`);
    const newest = Array.isArray(read) ? read.filter(isMessage) : [];
    const areSummaries = [newest[0], newest[4]].every((message) => message?.info.summary === true);
    return areSummaries && !newest.some((message) => isOfPerson(message) || hasTool(message));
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

/**
 * Describes what a step has brought. The value is the same as for an earlier step if the new one has brought nothing
 * new. A picture always counts as new, as comparing its megabytes would hold up the engine. Of a PDF there is only a
 * link with a digest.
 */
function outcomeOf({ tool, callID, state }: JsonRecord): unknown {
  const { input, output, attachments, error, time } = ensurePlainObject(state);
  const { start, end } = ensurePlainObject(time);
  // The answer quotes the call, which is broken off at another place each time.
  if (tool === "invalid") return [tool, ensurePlainObject(input).tool];
  const links = listOrEmpty(attachments).map((file) => asText(ensurePlainObject(file).url));
  const hasWaited = tool === "bash" && Number(end) - Number(start) > WAITING_MS;
  const isNew = hasWaited || links.some((link) => link.startsWith("data:"));
  return COMPARED.has(tool) && !isNew ? [tool, input, error ?? output, links] : callID;
}

/** Whether a call was cut off. If the model's server doesn't say so, the text that the engine quotes has no last bracket. */
function isCutOff({ info, parts }: PromptMessage): boolean {
  const errors = parts.map(({ state }) => asText(ensurePlainObject(ensurePlainObject(state).input).error));
  const isUnfinished = /JSON parsing failed.*[^}]\.\nError message: /s;
  return info.finish === "length" || errors.some((error) => isUnfinished.test(error));
}

const isTool = ({ type }: JsonRecord): boolean => type === "tool";
const hasTool = ({ parts }: PromptMessage): boolean => parts.some(isTool);

/** Whether the person has written the message, or a client has asked for the summary. */
function isOfPerson({ info, parts }: PromptMessage): boolean {
  return info.role === "user" && parts.some(({ synthetic, auto }) => !synthetic && auto !== true);
}

export function newestMessage(history: unknown): JsonRecord {
  return ensurePlainObject(ensurePlainObject(Array.isArray(history) ? history.at(-1) : undefined).info);
}
