// The instances of one process, and the sessions that work in them.
import { withContents } from "./attachments.mjs";
import { bodyOf, unexpected } from "./errors.mjs";
import { Instance } from "./instance.mjs";
import { mapRecord } from "./records.mjs";
import { newId, tick } from "./store.mjs";
import { Turn } from "./turn.mjs";

const ECHO_MODEL = { providerID: "dev", modelID: "echo" };
/** A line of the engine's error. Only this line tells that a failed message is not stored. */
const MAKING = "\n    at SessionPrompt.createUserMessage";

export class Agent {
  #store;
  #streams;
  #readConfig;
  #onExecution;
  #instances = new Map();
  /** Directories whose configuration was refused. They stay so until the process ends. */
  #refusals = new Map();
  #turns = new Map();
  #forcedStatus = new Map();

  /**
   * `readConfig(directory)` returns the source of an instance. `onExecution(word, session)` is called when turns begin
   * and end.
   */
  constructor({ store, streams, readConfig, onExecution = (_word, _session) => {} }) {
    this.#store = store;
    this.#streams = streams;
    this.#readConfig = readConfig;
    this.#onExecution = onExecution;
  }

  instance(directory) {
    if (this.#refusals.has(directory)) throw this.#refusals.get(directory);
    if (!this.#instances.has(directory)) {
      const shared = { store: this.#store, streams: this.#streams };
      try {
        this.#instances.set(directory, new Instance(directory, this.#readConfig(directory), shared));
      } catch (error) {
        this.#refusals.set(directory, error);
        throw error;
      }
    }
    return this.#instances.get(directory);
  }

  /** Removes an instance. Its waiting requests disappear without an event. */
  async dispose(directory) {
    const instance = this.#instances.get(directory);
    this.#instances.delete(directory);
    const turns = [...this.#turns.values()].filter((turn) => turn.instance === instance);
    await Promise.all(turns.map((turn) => turn.abort()));
    await instance?.mcp.close();
    instance?.emit("server.instance.disposed", { directory });
    this.#streams.close(directory);
  }

  async disposeAll() {
    await Promise.all([...this.#instances.keys()].map((directory) => this.dispose(directory)));
  }

  /**
   * Stores the user's message and starts a turn, unless a running one will see the message. `done` settles with the
   * last answer.
   */
  async prompt(session, { parts, model, agent, variant, messageID = newId("msg"), noReply }) {
    const instance = this.instance(session.directory);
    const profile = await instance.profile();
    const previous = this.#store.messages(session.id).findLast(({ info }) => info.role === "user");
    const info = {
      id: messageID,
      sessionID: session.id,
      role: "user",
      time: { created: tick() },
      agent: agent ?? profile.defaultAgent,
      model: { ...(model ?? previous?.info.model ?? profile.defaultModel ?? ECHO_MODEL), variant },
    };
    const user = { info, parts: [] };
    try {
      if (!profile.rules(info.agent)) throw new Error(`Agent not found: "${info.agent}"`);
      const ids = () => ({ id: newId("prt"), sessionID: session.id, messageID });
      user.parts = parts.flatMap(withContents).map((part) => ({ ...part, ...ids() }));
    } catch (error) {
      throw this.fail(session, new Error(`${error.message}${MAKING}`));
    }
    this.#store.saveMessage(user);
    instance.emit("message.updated", { sessionID: session.id, info });
    for (const part of user.parts) instance.emit("message.part.updated", { sessionID: session.id, part });
    this.#touch(instance, session);
    if (noReply) return { user, done: Promise.resolve(user) };
    return { user, done: (this.#turns.get(session.id) ?? this.#startTurn(instance, session, profile)).done };
  }

  /**
   * Reports a failure before the answer has begun, which the engine only tells by an event. Returns the error for the
   * caller.
   */
  fail({ id, directory }, error) {
    this.instance(directory).emit("session.error", { sessionID: id, error: bodyOf(error) });
    return unexpected();
  }

  async abort(sessionId) {
    await this.#turns.get(sessionId)?.abort();
  }

  /** Returns {session id: {type}} for every session of the directory that is not idle. */
  status(directory) {
    const running = [...this.#turns].map(([id, { instance, status }]) => [id, { ...instance, status }]);
    const all = [...running, ...this.#forcedStatus].filter(([, entry]) => entry.directory === directory);
    return mapRecord(Object.fromEntries(all), ({ status }) => status);
  }

  forceStatus(directory, id, type) {
    if (type === null) this.#forcedStatus.delete(id);
    else this.#forcedStatus.set(id, { directory, status: { type } });
  }

  #startTurn(instance, session, profile) {
    const turn = new Turn({ instance, session, profile, store: this.#store });
    this.#turns.set(session.id, turn);
    this.#onExecution("started", session);
    turn.start((outcome) => {
      this.#turns.delete(session.id);
      this.#touch(instance, session);
      this.#onExecution(outcome, session);
    });
    return turn;
  }

  #touch(instance, { id }) {
    const info = this.#store.updateSession(id);
    if (info) instance.emit("session.updated", { sessionID: id, info });
  }
}
