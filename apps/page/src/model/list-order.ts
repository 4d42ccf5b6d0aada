// The order of the conversations: by when the person last wrote there. The engine's own time of a conversation changes
// with each step of the agent, and the list would never stand still.
import type { Conversation } from "../server/shapes.ts";
import { number, record } from "../server/values.ts";
import { type Memory, recallJson } from "./memory.ts";

const KEPT_AS = "written-at";
/** Older ones stand where the engine has them. */
const KEPT = 300;

export class ListOrder {
  readonly #memory: Memory;
  readonly #written: Map<string, number>;
  /** Of all others, as they were when the page first saw them. */
  readonly #seen = new Map<string, number>();

  constructor(memory: Memory) {
    this.#memory = memory;
    const kept = Object.entries(record(recallJson(memory, KEPT_AS)));
    this.#written = new Map(kept.map(([id, at]) => [id, number(at)]));
  }

  noteWritten(conversationId: string): void {
    this.#written.delete(conversationId);
    // Another computer's clock may be ahead, or this one's has been put right.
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
    // Of the same moment, always in the same order: a row that moves would close its menu.
    return [...conversations].sort(
      (one, other) => (times.get(other) ?? 0) - (times.get(one) ?? 0) || (one.id < other.id ? 1 : -1),
    );
  }
}

/**
 * Without those that the agent has begun for a part of its work: what they ask is asked in the one that they belong to.
 * The open one is always among them.
 */
export function withoutParts(conversations: readonly Conversation[], openId: string): Conversation[] {
  const ids = new Set(conversations.map(({ id }) => id));
  return conversations.filter(({ id, parentId }) => id === openId || !parentId || !ids.has(parentId));
}
