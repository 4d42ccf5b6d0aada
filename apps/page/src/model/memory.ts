// What the page knows again after a reload: where the person was, and what they were writing.
import { createBackup } from "./backup.ts";

export interface Memory {
  recall(name: string): string;
  /** An empty text forgets. */
  keep(name: string, value: string): void;
}

const PREFIX = "velmora:";
/** What was on the page when it was left. */
export const LAST_STATE = "last-state";

/** `onRestored` hears that the storage was older than its backup, and has become as that is. Without it there is none. */
export function createMemory(storage: Storage, onRestored?: () => void): Memory {
  /** What the storage has no room for lasts as long as the page. */
  const large = new Map<string, string>();
  const noteChange = onRestored && createBackup(storage, () => namesIn(storage), onRestored);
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
      if (name !== LAST_STATE) noteChange?.();
    },
  };
}

/** The last state is left out: large, written often, and read anew in any case. */
function namesIn(storage: Storage): string[] {
  return Object.keys(storage).filter((key) => key.startsWith(PREFIX) && key !== PREFIX + LAST_STATE);
}

/** Each conversation has a draft of its own, and so has the one that has not begun. */
export function draftOf(workspaceId: string, conversationId: string): string {
  return `draft:${workspaceId}:${conversationId}`;
}

/** Which model answers it. */
export function modelOf(draft: string): string {
  return `model:${draft}`;
}

/** What a conversation without a choice of its own takes: that of the last one in which there was any. */
export const LAST_MODEL = "model";

/** Above what is there. */
export function addToDraft(memory: Memory, draft: string, text: string): void {
  memory.keep(draft, [text, memory.recall(draft)].filter(Boolean).join("\n\n"));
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
  // Written down even if it is the default, which a choice in a later conversation would change.
  memory.keep(modelOf(to), memory.recall(modelOf(from)) || memory.recall(LAST_MODEL) || "[]");
  memory.keep(modelOf(from), "");
}
