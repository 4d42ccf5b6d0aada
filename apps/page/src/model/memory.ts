// Remembers through a reload where the person was, and what they were writing.
import { parseJsonOrNothing } from "../server/values.ts";

export interface Memory {
  recall(name: string): string;
  /** Stores a text. An empty one deletes the entry. */
  keep(name: string, value: string): void;
}

const PREFIX = "velmora:";
/** Name of the entry with the page as it was when it was left. */
export const LAST_STATE = "last-state";

export type KeptValues = Pick<Storage, "getItem" | "setItem" | "removeItem">;

export function createMemory(storage: KeptValues): Memory {
  /** Texts for which the storage has no room. They last as long as the page. */
  const large = new Map<string, string>();
  const recall = (name: string) => large.get(name) ?? storage.getItem(PREFIX + name) ?? "";
  return {
    recall,
    keep(name, value) {
      if (recall(name) === value) return;
      large.delete(name);
      try {
        if (value) storage.setItem(PREFIX + name, value);
        else storage.removeItem(PREFIX + name);
      } catch {
        large.set(name, value);
      }
    },
  };
}

/**
 * Reads an entry that was kept as JSON. Returns undefined for a damaged one, so that the page can start all the same.
 */
export function recallJson<T>(memory: Memory, name: string): T | undefined {
  const kept = memory.recall(name);
  // Don't parse an empty text, as most entries are: it would fail, and the browser reports each failure to the desktop
  // process, which takes time.
  return kept ? (parseJsonOrNothing(kept) as T | undefined) : undefined;
}

/** Names the draft of a conversation. A conversation that has not begun has one as well. */
export function draftOf(workspaceId: string, conversationId: string): string {
  return `draft:${workspaceId}:${conversationId}`;
}

/** Names the entry with the model that answers this draft. */
export function modelOf(draft: string): string {
  return `model:${draft}`;
}

/** Name of the entry with the latest choice of a model on this computer. New conversations begin with it. */
export const LAST_MODEL = "model";

/** Returns the message in a draft. The first of several lines keeps its indentation, as it may be code. */
export function messageIn(draft: string): string {
  const text = draft.trim();
  const isCommand = /^\/\w/.test(text);
  return text.includes("\n") && !isCommand ? draft.replace(/^\s*\n/, "").trimEnd() : text;
}

/** Puts a text above what is in the draft. */
export function addToDraft(memory: Memory, draft: string, text: string): void {
  memory.keep(draft, [text, memory.recall(draft)].filter(Boolean).join("\n\n"));
}

/** Removes a text from the draft, wherever it stands among what was written before and since. */
export function removeFromDraft(memory: Memory, draft: string, text: string): void {
  const written = `\n\n${memory.recall(draft)}\n\n`;
  memory.keep(draft, written.replace(`\n\n${text}\n\n`, () => "\n\n").slice(2, -2));
}

/** Names the entry with the person's unfinished answers to the agent's questions in a conversation. */
export function answersOf(conversationId: string): string {
  return `answer:${conversationId}`;
}

/** Deletes all about the draft of a deleted conversation. */
export function forgetDraft(memory: Memory, draft: string): void {
  memory.keep(draft, "");
  memory.keep(modelOf(draft), "");
}

/** Moves a draft to another conversation, with its model. */
export function moveDraft(memory: Memory, from: string, to: string): void {
  addToDraft(memory, to, memory.recall(from));
  memory.keep(from, "");
  memory.keep(modelOf(to), memory.recall(modelOf(from)));
  memory.keep(modelOf(from), "");
}
