// Orders the conversations by when the person last wrote in them. The engine's own time changes with each step of the
// agent, so a list ordered by that would never stand still.
import type { Conversation } from "../server/shapes.ts";
import { number, record } from "../server/values.ts";
import { type Memory, recallJson } from "./memory.ts";

const KEPT_AS = "written-at";
/** Number of conversations whose time is kept. Older ones stand where the engine has them. */
const KEPT = 300;

export class ListOrder {
  readonly #memory: Memory;
  readonly #written: Map<string, number>;
  /** Times of all other conversations, as they were when the page first saw them. */
  readonly #seen = new Map<string, number>();

  constructor(memory: Memory) {
    this.#memory = memory;
    const kept = Object.entries(record(recallJson(memory, KEPT_AS)));
    this.#written = new Map(kept.map(([id, at]) => [id, number(at)]));
  }

  noteWritten(conversationId: string): void {
    this.#written.delete(conversationId);
    // Stay above the latest known time: another computer's clock may be ahead, or this one may have been set back.
    const latest = Math.max(0, ...this.#written.values(), ...this.#seen.values());
    this.#written.set(conversationId, Math.max(Date.now(), latest + 1));
    this.#memory.keep(KEPT_AS, JSON.stringify(Object.fromEntries([...this.#written].slice(-KEPT))));
  }

  latestFirst(conversations: readonly Conversation[]): Conversation[] {
    const timeOf = ({ id, updated }: Conversation) => {
      const known = this.#written.get(id) ?? this.#seen.get(id);
      if (known === undefined) this.#seen.set(id, updated);
      return known ?? updated;
    };
    const times = new Map(conversations.map((one) => [one, timeOf(one)]));
    // Compare the ids of conversations with equal times, so that their order never changes: a row that moves would
    // close its menu.
    return [...conversations].sort(
      (one, other) => (times.get(other) ?? 0) - (times.get(one) ?? 0) || (one.id < other.id ? 1 : -1),
    );
  }
}

/**
 * Leaves out conversations that the agent has begun for a part of its work: their questions are asked in the
 * conversation that they belong to. The open conversation always stays.
 */
export function withoutSubtasks(conversations: readonly Conversation[], openId: string): Conversation[] {
  const ids = new Set(conversations.map(({ id }) => id));
  return conversations.filter(({ id, parentId }) => id === openId || !parentId || !ids.has(parentId));
}
