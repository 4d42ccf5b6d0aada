// The waiting permissions and questions of an instance. Only an answer ends the wait. Neither an abort nor the deletion
// of the session does, and a late yes still takes effect.
import { EngineError, notFound } from "./errors.mjs";
import { decide } from "./rules.mjs";
import { newId } from "./store.mjs";

const REJECTED = "The user rejected permission to use this specific tool call";
const NOT_FOUND = { permission: "PermissionNotFoundError", question: "QuestionNotFoundError" };

/** Thrown when the person says no, which ends the turn. */
export class Rejection extends Error {}

export class Requests {
  #waiting = new Map();
  /** Rules from answers with "always". They hold for every session of the directory. */
  #remembered = [];
  #emit;

  constructor(emit) {
    this.#emit = emit;
  }

  /** Returns the waiting requests. `kind` is "permission" or "question". */
  list(kind) {
    return [...this.#waiting.values()].filter((entry) => entry.kind === kind).map(({ request }) => request);
  }

  /** Returns the list as the engine answers it: if a single call has left out an argument, the whole list fails. */
  answerList(kind) {
    const requests = this.list(kind);
    if (requests.some(({ metadata = {} }) => Object.values(metadata).includes(undefined)))
      throw new EngineError(400, { name: "BadRequest", data: { message: "Expected JSON value" } });
    return requests;
  }

  /** Settles when the rules or the person allow the call. Throws when they don't. */
  async permit(rules, details) {
    const actions = this.#actions(rules, details);
    if (actions.includes("deny"))
      throw new Error("The user has specified a rule which prevents you from using this specific tool call.");
    if (actions.includes("ask")) await this.raise("permission", details).answered;
  }

  raise(kind, details) {
    const request = { id: newId(kind === "permission" ? "per" : "que"), ...details };
    const answered = new Promise((resolve, reject) => {
      this.#waiting.set(request.id, { kind, request, resolve, reject });
    });
    answered.catch(() => {});
    this.#emit(`${kind}.asked`, request);
    return { id: request.id, answered };
  }

  /**
   * Answers a permission. A no also holds for everything else that the session waits for, an "always" for all that it
   * covers.
   */
  replyToPermission(id, { reply, message }) {
    const { sessionID, permission, always } = this.#find("permission", id).request;
    if (reply === "always")
      this.#remembered.push(...always.map((pattern) => ({ permission, pattern, action: "allow" })));
    const follows = (other) =>
      other.sessionID === sessionID &&
      (reply === "reject" || (reply === "always" && !this.#actions([], other).includes("ask")));
    for (const request of this.list("permission").filter((one) => one.id === id || follows(one))) {
      const { resolve, reject } = this.#take(request, "permission.replied", { reply });
      if (reply !== "reject") resolve();
      else if (message) reject(new Error(`${REJECTED} with the following feedback: ${message}`));
      else reject(new Rejection(`${REJECTED}.`));
    }
  }

  answerQuestion(id, answers) {
    this.#take(this.#find("question", id).request, "question.replied", { answers }).resolve(answers);
  }

  rejectQuestion(id) {
    const { reject } = this.#take(this.#find("question", id).request, "question.rejected");
    reject(new Rejection("The user dismissed this question"));
  }

  #actions(rules, { permission, patterns }) {
    return patterns.map((pattern) => decide([...rules, ...this.#remembered], permission, pattern));
  }

  #find(kind, id) {
    const entry = this.#waiting.get(id);
    if (entry?.kind !== kind) throw notFound(NOT_FOUND[kind], `Request not found: ${id}`);
    return entry;
  }

  #take({ id, sessionID }, event, details) {
    const entry = this.#waiting.get(id);
    this.#waiting.delete(id);
    this.#emit(event, { sessionID, requestID: id, ...details });
    return entry;
  }
}
