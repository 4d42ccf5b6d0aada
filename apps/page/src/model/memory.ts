// What the page knows again after a reload: where the person was, and what they were writing.

export interface Memory {
  recall(name: string): string;
  /** An empty text forgets. */
  keep(name: string, value: string): void;
}

const PREFIX = "velmora:";
/** What was on the page when it was left. */
export const LAST_STATE = "last-state";

export type KeptValues = Pick<Storage, "getItem" | "setItem" | "removeItem">;

export function createMemory(storage: KeptValues): Memory {
  /** What the storage has no room for lasts as long as the page. */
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

/** What was kept as JSON. A damaged value costs itself, and not the start of the page. */
export function recallJson<T>(memory: Memory, name: string): T | undefined {
  try {
    return JSON.parse(memory.recall(name));
  } catch {
    return undefined;
  }
}

/** Each conversation has a draft of its own, and so has the one that has not begun. */
export function draftOf(workspaceId: string, conversationId: string): string {
  return `draft:${workspaceId}:${conversationId}`;
}

/** Which model answers it. */
export function modelOf(draft: string): string {
  return `model:${draft}`;
}

/** What a new conversation takes: the last choice, wherever it was made. */
export const LAST_MODEL = "model";

/** Above what is there. */
export function addToDraft(memory: Memory, draft: string, text: string): void {
  memory.keep(draft, [text, memory.recall(draft)].filter(Boolean).join("\n\n"));
}

/** Wherever it stands among what was written before and since. */
export function removeFromDraft(memory: Memory, draft: string, text: string): void {
  const written = `\n\n${memory.recall(draft)}\n\n`;
  memory.keep(draft, written.replace(`\n\n${text}\n\n`, () => "\n\n").slice(2, -2));
}

/** What the person has begun to answer to the agent's questions there. */
export function answersOf(conversationId: string): string {
  return `answer:${conversationId}`;
}

/** The conversation is deleted. */
export function forgetDraft(memory: Memory, draft: string): void {
  memory.keep(draft, "");
  memory.keep(modelOf(draft), "");
}

/** What is being written goes on in another conversation, with its model. */
export function moveDraft(memory: Memory, from: string, to: string): void {
  addToDraft(memory, to, memory.recall(from));
  memory.keep(from, "");
  memory.keep(modelOf(to), memory.recall(modelOf(from)));
  memory.keep(modelOf(from), "");
}
