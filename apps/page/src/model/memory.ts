// What the page knows again after a reload: where the person was, and what they were writing.

export interface Memory {
  recall(name: string): string;
  /** An empty text forgets. */
  keep(name: string, value: string): void;
}

const PREFIX = "velmora:";

export function createMemory(storage: Storage): Memory {
  return {
    recall: (name) => storage.getItem(PREFIX + name) ?? "",
    keep(name, value) {
      try {
        if (value) storage.setItem(PREFIX + name, value);
        else storage.removeItem(PREFIX + name);
      } catch {
        // A full storage costs a memory, not the prompt that is being written.
      }
    },
  };
}

/** Each conversation has a draft of its own, and so has the one that has not begun. */
export function draftOf(workspaceId: string, conversationId: string): string {
  return `draft:${workspaceId}:${conversationId}`;
}
