// A turn: a session's work from busy to idle. Each step of the model is a separate assistant message. The next step
// answers all messages that have arrived meanwhile.
import { setTimeout as sleep } from "node:timers/promises";
import { ABORTED, bodyOf, EngineError, unexpected } from "./errors.mjs";
import { nextStepOf } from "./model.mjs";
import { Rejection } from "./requests.mjs";
import { newId, tick } from "./store.mjs";
import { runTool } from "./tools.mjs";

const PIECE_MS = 25;
const SIGN_OF_LIFE_MS = 500;
const RETRY_MS = 2000;
const RETRIES = 5;

export class Turn {
  status = { type: "busy" };
  #controller = new AbortController();
  #store;
  /** The assistant message of the present step. */
  #message;

  constructor({ instance, session, profile, store }) {
    this.instance = instance;
    this.session = session;
    this.profile = profile;
    this.signal = this.#controller.signal;
    this.#store = store;
  }

  /** Starts the turn. `onEnd(outcome)` is called before others learn that the session is idle. */
  start(onEnd) {
    this.done = this.#run(onEnd);
    this.done.catch(() => {});
  }

  async abort() {
    this.#controller.abort();
    await Promise.allSettled([this.done]);
  }

  async #run(onEnd) {
    let outcome = "failed";
    try {
      this.#setStatus({ type: "busy" });
      // Begin to connect the configured entries, but don't wait: only a step that needs them does.
      this.instance.mcp.connect();
      const read = () => this.#store.messages(this.session.id);
      // Read once for each step: in a long conversation, that is most of the work.
      let messages = read();
      while (await this.#step(messages)) {
        messages = read();
        if (!this.#isUnanswered(messages)) break;
      }
      outcome = this.signal.aborted ? "interrupted" : this.#message.info.error ? "failed" : "succeeded";
      return this.#message;
    } catch (error) {
      this.#emit("session.error", { error: bodyOf(error) });
      throw unexpected();
    } finally {
      onEnd(outcome);
      this.#setStatus({ type: "idle" });
      this.#emit("session.idle");
    }
  }

  #isUnanswered(messages) {
    const user = messages.findLast(({ info }) => info.role === "user");
    const { parentID, finish } = this.#message.info;
    return user !== undefined && (user.info.id !== parentID || finish === "tool-calls");
  }

  /** Runs one step. Returns false if the turn must end here, even with unanswered messages. */
  async #step(messages) {
    const { id: parentID, agent, model } = messages.findLast(({ info }) => info.role === "user").info;
    if (!this.profile.model(model)) throw new Error(`Model not found: ${model.providerID}/${model.modelID}.`);
    const info = {
      id: newId("msg"),
      sessionID: this.session.id,
      role: "assistant",
      parentID,
      agent,
      ...model,
    };
    this.#message = { info: Object.assign(info, { time: { created: tick() } }), parts: [] };
    this.#saveInfo();
    try {
      return await this.#perform(await unlessStopped(this.signal, nextStepOf(this, info, messages)));
    } catch (error) {
      info.error = this.signal.aborted ? ABORTED : bodyOf(error);
      this.#emit("session.error", { error: info.error });
      return false;
    } finally {
      info.time.completed = tick();
      this.#saveInfo();
    }
  }

  async #perform({ status, error, waitMs = 0, pieces = [], call, rules, finish }) {
    if (status || error) throw new EngineError(500, error ?? (await this.#refusal(status)));
    this.#addPart({ type: "step-start" });
    await this.stayBusy(waitMs);
    await this.#stream("reasoning", pieces.map((piece) => piece.reasoning_content).filter(Boolean));
    await this.#stream("text", pieces.map((piece) => piece.content).filter(Boolean));
    const goesOn = !call || (await this.#call(call, rules));
    const reason = finish ?? (call ? "tool-calls" : "stop");
    const tokens = { input: 100, output: 10, reasoning: 0, cache: { read: 0, write: 0 } };
    this.#addPart({ type: "step-finish", reason, tokens });
    Object.assign(this.#message.info, { finish: reason, tokens });
    return goesOn;
  }

  /** Handles a refusal of the model. An overloaded or broken model is asked again, for about a minute. */
  async #refusal(statusCode) {
    const message = `The scripted model refuses with ${statusCode}`;
    const isRetryable = statusCode === 429 || statusCode >= 500;
    for (let attempt = 1; isRetryable && attempt <= RETRIES; attempt++) {
      const ms = RETRY_MS * 2 ** (attempt - 1);
      this.#setStatus({ type: "retry", attempt, message, next: Date.now() + ms });
      await sleep(ms, undefined, { signal: this.signal });
    }
    return { name: "APIError", data: { message, statusCode, isRetryable } };
  }

  get agent() {
    return this.#message.info.agent;
  }

  /** The conversation before the present step. */
  earlierMessages() {
    return this.#store.messages(this.session.id).filter(({ info }) => info.id !== this.#message.info.id);
  }

  /** Waits, and sends an event now and then, as real work does. */
  async stayBusy(ms) {
    const end = Date.now() + ms;
    for (let left = ms; left > 0; left = end - Date.now()) {
      await sleep(Math.min(left, SIGN_OF_LIFE_MS), undefined, { signal: this.signal });
      this.#setStatus({ type: "busy" });
    }
  }

  /**
   * Sends a text in pieces. The part is stored empty first, and whole at its end or abort. In between, only events
   * contain the text.
   */
  async #stream(type, deltas) {
    if (deltas.length === 0) return;
    const part = this.#addPart({ type, text: "", time: { start: tick() } });
    let text = "";
    try {
      for (const delta of deltas) {
        text += delta;
        this.#emit("message.part.delta", {
          messageID: part.messageID,
          partID: part.id,
          field: "text",
          delta,
        });
        await sleep(PIECE_MS, undefined, { signal: this.signal });
      }
    } finally {
      this.#savePart(Object.assign(part, { text, time: { ...part.time, end: tick() } }));
    }
  }

  /** Calls a tool. Returns false if the person has said no. */
  async #call({ tool, input }, rules = this.profile.rules(this.#message.info.agent)) {
    const state = { status: "pending", input: {} };
    const part = this.#addPart({ type: "tool", tool, callID: newId("call"), state });
    const start = tick();
    const change = (status, more) => {
      const time = status === "running" ? { start } : { start, end: tick() };
      this.#savePart(Object.assign(part, { state: { status, input, time, ...more } }));
    };
    change("running");
    try {
      change("completed", await unlessStopped(this.signal, runTool(this, part, rules)));
      return true;
    } catch (error) {
      const aborted = { error: "Tool execution aborted", metadata: { interrupted: true } };
      change("error", this.signal.aborted ? aborted : { error: error.message });
      this.signal.throwIfAborted();
      return !(error instanceof Rejection);
    }
  }

  #addPart(fields) {
    const part = {
      id: newId("prt"),
      sessionID: this.session.id,
      messageID: this.#message.info.id,
      ...fields,
    };
    this.#message.parts.push(part);
    this.#savePart(part);
    return part;
  }

  #savePart(part) {
    this.#store.saveMessage(this.#message);
    this.#emit("message.part.updated", { part });
  }

  #saveInfo() {
    this.#store.saveMessage(this.#message);
    this.#emit("message.updated", { info: this.#message.info });
  }

  #setStatus(status) {
    this.status = status;
    this.#emit("session.status", { status });
  }

  #emit(type, properties) {
    this.instance.emit(type, { sessionID: this.session.id, ...properties });
  }
}

/** Settles with the promise, or throws at a stop. The work itself goes on, but nobody waits for it. */
async function unlessStopped(signal, promise) {
  promise.catch(() => {});
  const done = new AbortController();
  const stopped = new Promise((_resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason), { signal: done.signal });
  });
  try {
    signal.throwIfAborted();
    return await Promise.race([promise, stopped]);
  } finally {
    done.abort();
  }
}
