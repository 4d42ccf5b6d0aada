// Turns and what they need: one instance for each directory, waiting requests, and the status of sessions.
import { HttpError } from "../http.mjs";
import { decide, mapRecord } from "./config.mjs";
import { McpClients } from "./mcp.mjs";
import { Plugins } from "./plugins.mjs";
import { perform } from "./scripts.mjs";
import { newId, tick } from "./store.mjs";

const ECHO_MODEL = { providerID: "dev", modelID: "echo" };
const ABORTED = { name: "MessageAbortedError", data: { message: "The turn was aborted" } };

export class Agent {
  #store;
  #streams;
  #openProfile;
  #onExecution;
  #instances = new Map();
  #runs = new Map();
  #requests = new Map();
  #forcedStatus = new Map();

  /** `openProfile(directory)` says what an instance knows; `onExecution(word, session)` hears of turns. */
  constructor({ store, streams, openProfile, onExecution = () => {} }) {
    this.#store = store;
    this.#streams = streams;
    this.#openProfile = openProfile;
    this.#onExecution = onExecution;
  }

  instance(directory) {
    let instance = this.#instances.get(directory);
    if (!instance) {
      const profile = this.#openProfile(directory);
      const mcp = new McpClients(profile.mcp, directory, this.#store);
      const client = { config: { providers: async () => ({ data: { providers: profile.providers } }) } };
      const plugins = new Plugins(profile.plugins, { directory, worktree: directory, client });
      instance = { directory, profile, mcp, plugins, remembered: new Map() };
      this.#instances.set(directory, instance);
    }
    return instance;
  }

  async dispose(directory) {
    const instance = this.#instances.get(directory);
    this.#instances.delete(directory);
    const running = [...this.#runs.values()].filter((run) => run.session.directory === directory);
    await Promise.all(running.map((run) => this.abort(run.session.id)));
    for (const request of this.#requests.values()) {
      if (request.directory === directory) this.#settle(request, "reject");
    }
    await instance?.mcp.close();
  }

  async close() {
    await Promise.all([...this.#runs.keys()].map((id) => this.abort(id)));
    await Promise.all([...this.#instances.values()].map((instance) => instance.mcp.close()));
  }

  /** Stores the user's message and starts the turn, or lines it up; `done` gives the assistant's message. */
  prompt(session, { parts, model, agent, variant, messageID }) {
    if (messageID !== undefined) this.#store.checkNewMessageId(session.id, messageID);
    const instance = this.instance(session.directory);
    const previous = this.#store.messages(session.id).findLast(({ info }) => info.role === "user");
    const common = {
      agent: agent ?? instance.profile.defaultAgent,
      variant,
      model: model ?? previous?.info.model ?? ECHO_MODEL,
    };
    const run = this.#runs.get(session.id) ?? this.#startRun(session);
    const user = newMessage(session, "user", common, messageID);
    user.parts = parts.map((part) => ({ ...part, id: newId("prt") }));
    this.#saveInfo(session, user);

    const texts = parts.filter((part) => part.type === "text").map((part) => part.text);
    const controller = new AbortController();
    const turn = { session, instance, common, text: texts.join("\n"), controller, signal: controller.signal };
    run.turns.add(turn);
    turn.done = run.last.then(() => this.#answer(turn, run));
    run.last = turn.done;
    return { user, done: turn.done };
  }

  async abort(sessionId) {
    const turns = [...(this.#runs.get(sessionId)?.turns ?? [])];
    for (const turn of turns) turn.controller.abort();
    await Promise.all(turns.map((turn) => turn.done));
  }

  /** {session id: {type}} of every session of the directory that is not idle. */
  status(directory) {
    const running = [...this.#runs.values()].map(({ session }) => [session.id, { ...session, type: "busy" }]);
    const all = [...running, ...this.#forcedStatus].filter(([, entry]) => entry.directory === directory);
    return mapRecord(Object.fromEntries(all), ({ type }) => ({ type }));
  }

  forceStatus(directory, id, type) {
    if (type === null) this.#forcedStatus.delete(id);
    else this.#forcedStatus.set(id, { directory, type });
  }

  /** Waiting requests; `kind` is "permission" or "question". */
  requests(kind, directory) {
    const waiting = [...this.#requests.values()].filter((entry) => entry.kind === kind);
    return waiting.filter((entry) => entry.directory === directory).map((entry) => entry.request);
  }

  /** Raises a request. `answered` gives its reply, and fails when the signal ends the wait. */
  raise(kind, { id: sessionID, directory }, details, signal) {
    signal?.throwIfAborted();
    const request = { id: newId(kind === "permission" ? "per" : "que"), sessionID, ...details };
    const answered = new Promise((resolve, reject) => {
      const entry = { kind, directory, request, resolve };
      this.#requests.set(request.id, entry);
      signal?.addEventListener("abort", () => {
        if (this.#requests.has(request.id)) this.#settle(entry, "reject");
        reject(signal.reason);
      });
    });
    this.emit({ id: sessionID, directory }, `${kind}.asked`, request);
    return { id: request.id, answered };
  }

  reply(kind, reply, id, sessionId) {
    const entry = this.#requests.get(id);
    if (entry?.kind !== kind || (sessionId && entry.request.sessionID !== sessionId)) {
      throw new HttpError(404, `No such ${kind} request is waiting here`);
    }
    if (kind === "permission" && reply === "always") {
      const { sessionID, permission, always } = entry.request;
      const remembered = this.#instances.get(entry.directory)?.remembered;
      const rules = always.map((pattern) => ({ permission, pattern, action: "allow" }));
      remembered?.set(sessionID, [...(remembered.get(sessionID) ?? []), ...rules]);
    }
    this.#settle(entry, reply);
  }

  /** Returns when the turn may do this, and fails when it may not. */
  async permit(turn, permission, patterns, always) {
    const { profile, remembered } = turn.instance;
    const rules = profile.rules(turn.common.agent);
    const known = remembered.get(turn.session.id) ?? [];
    const actions = patterns.map((pattern) => {
      const action = decide(rules, permission, pattern);
      return action === "ask" ? decide(known, permission, pattern) : action;
    });
    if (actions.includes("deny")) throw new Error(`A rule denies ${permission} for ${patterns.join(", ")}`);
    if (actions.every((action) => action === "allow")) return;
    const { answered } = this.raise(
      "permission",
      turn.session,
      { permission, patterns, always },
      turn.signal,
    );
    if ((await answered) === "reject")
      throw new Error(`The user rejected ${permission} for ${patterns.join(", ")}`);
  }

  emit(session, type, properties) {
    const event = { type, properties: { sessionID: session.id, ...properties } };
    this.#streams.publish(session.directory, event);
    this.#instances.get(session.directory)?.plugins.tell(event);
  }

  /** The conversation so far, for plugins to change before it goes to a model. */
  conversation(session) {
    return this.#store.messages(session.id);
  }

  /** Stores the turn's message with a part that has changed, and tells the streams. */
  savePart(turn, part, delta) {
    this.#store.saveMessage(turn.message);
    this.emit(turn.session, "message.part", { messageID: turn.message.info.id, part, delta });
  }

  #settle({ kind, directory, request, resolve }, reply) {
    this.#requests.delete(request.id);
    const session = { id: request.sessionID, directory };
    const details = kind === "permission" ? { requestID: request.id, reply } : { requestID: request.id };
    this.emit(session, `${kind}.replied`, details);
    resolve(reply);
  }

  #startRun(session) {
    const run = { session, turns: new Set(), last: Promise.resolve() };
    this.#runs.set(session.id, run);
    this.emit(session, "session.status", { status: { type: "busy" } });
    return run;
  }

  /** One turn from the assistant's first sign to idle. It never fails: errors end up on the message. */
  async #answer(turn, run) {
    const { session, common, signal } = turn;
    turn.message = newMessage(session, "assistant", common);
    const { info } = turn.message;
    this.#onExecution("started", session);
    this.#saveInfo(session, turn.message);
    try {
      signal.throwIfAborted();
      const answer = await perform(this, turn);
      info.tokens = { input: turn.text.length, output: answer.length };
      info.finish = "stop";
    } catch (error) {
      info.error = signal.aborted
        ? ABORTED
        : (error.body ?? { name: "UnknownError", data: { message: error.message } });
    }
    info.time.completed = tick();
    this.#saveInfo(session, turn.message);
    const outcome = signal.aborted && info.error ? "interrupted" : info.error ? "failed" : "succeeded";
    const changed = this.#store.updateSession(session.id);
    if (changed) this.emit(session, "session.changed", { session: changed });
    run.turns.delete(turn);
    if (run.turns.size === 0) {
      this.#runs.delete(session.id);
      this.emit(session, "session.status", { status: { type: "idle" } });
    }
    this.#onExecution(outcome, session);
    return turn.message;
  }

  #saveInfo(session, message) {
    this.#store.saveMessage(message);
    this.emit(session, "message.changed", { info: message.info });
  }
}

const newMessage = ({ id: sessionID }, role, common, id = newId("msg")) => ({
  info: { id, sessionID, role, time: { created: tick() }, ...common },
  parts: [],
});
