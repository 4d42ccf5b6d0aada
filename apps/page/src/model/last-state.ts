// What was on the page when it was left, to be read while the engine is still starting. All of it is read anew then.
import type { Conversation, Message, Workspace } from "../server/shapes.ts";
import { LAST_STATE, type Memory, recallJson } from "./memory.ts";
import type { State, Store } from "./state.ts";

const MESSAGES = 12;
const CONVERSATIONS = 40;
/** Storage is small, and reading it delays the first picture. */
const MAX_LENGTH = 200_000;
const PAUSE_MS = 1_000;

interface LastState {
  version: 2;
  workspaces: readonly Workspace[];
  workspaceId: string;
  conversations: readonly Conversation[];
  conversationId: string;
  messages: readonly Message[];
  hasEarlier: boolean;
}

export function showLastState(store: Store, memory: Memory): void {
  const last = recallJson<LastState>(memory, LAST_STATE);
  if (last?.version === 2) {
    const { version: _, ...state } = last;
    const conversationId = memory.recall(`conversation:${state.workspaceId}`);
    // A page that is left writes its last words too late for the one that follows at once.
    const isOlder = conversationId !== state.conversationId;
    const messages = isOlder ? [] : state.messages;
    store.set({ ...state, conversationId, messages, hasEarlier: messages.length > 0 && state.hasEarlier });
  }
  let timer: ReturnType<typeof setTimeout> | undefined;
  const keep = () => {
    clearTimeout(timer);
    timer = undefined;
    const state = store.get();
    if (state.phase.name === "ready") memory.keep(LAST_STATE, print(state));
    if (state.phase.name === "no-folder") memory.keep(LAST_STATE, "");
  };
  store.subscribe(() => {
    timer ??= setTimeout(keep, PAUSE_MS);
  });
  window.addEventListener("pagehide", keep);
}

function print(now: State): string {
  const { workspaces, workspaceId, conversations, conversationId, messages, hasEarlier } = now;
  const newest = [...conversations].sort((one, other) => other.updated - one.updated).slice(0, CONVERSATIONS);
  const state: LastState = {
    version: 2,
    workspaces,
    workspaceId,
    conversations: newest,
    conversationId,
    messages: messages.slice(-MESSAGES),
    hasEarlier: hasEarlier || messages.length > MESSAGES,
  };
  const text = JSON.stringify(state);
  return text.length > MAX_LENGTH ? JSON.stringify({ ...state, messages: [] }) : text;
}
