// Keeps what was on the page when it was left, so that people can read it while the engine is still starting. All of it
// is read anew afterwards.
import type { Conversation, Message, Workspace } from "../server/shapes.ts";
import { LAST_STATE, type Memory, recallJson } from "./memory.ts";
import type { State, Store } from "./state.ts";

/** Number of messages to keep. Each step of the agent is one. */
const MESSAGES = 40;
const CONVERSATIONS = 40;
/** Limit for the stored text. Storage is small, and reading it delays the first picture. */
const MAX_LENGTH = 200_000;
const PAUSE_MS = 3_000;

/** Digest of the page's script. A state that another build has kept isn't shown, as this one may fail to draw it. */
const BUILD = document.documentElement.dataset.build ?? "";

interface LastState {
  build: string;
  workspaces: readonly Workspace[];
  workspaceId: string;
  conversations: readonly Conversation[];
  conversationId: string;
  messages: readonly Message[];
  hasEarlier: boolean;
}

export function showLastState(store: Store, memory: Memory): void {
  const last = recallJson<LastState>(memory, LAST_STATE);
  if (last?.build === BUILD) {
    const { build: _, ...state } = last;
    const conversationId = memory.recall(`conversation:${state.workspaceId}`);
    // Leave out the messages if they belong to another conversation than the one that was open last: a page that was
    // just left may not have written its state yet.
    const isOlder = conversationId !== state.conversationId;
    const messages = isOlder ? [] : state.messages;
    store.set({ ...state, conversationId, messages, hasEarlier: messages.length > 0 && state.hasEarlier });
  }
  let timer: ReturnType<typeof setTimeout> | undefined;
  const keep = () => {
    clearTimeout(timer);
    timer = undefined;
    const state = store.get();
    if (state.phase.name === "ready") memory.keep(LAST_STATE, serialized(state));
    if (state.phase.name === "no-folder") memory.keep(LAST_STATE, "");
  };
  store.subscribe(() => {
    timer ??= setTimeout(keep, PAUSE_MS);
  });
  window.addEventListener("pagehide", keep);
}

/** Writes the state with as many of the newest messages as there is room for. */
function serialized(now: State): string {
  const { workspaces, workspaceId, conversations, conversationId, hasEarlier } = now;
  const newest = [...conversations].sort((one, other) => other.updated - one.updated).slice(0, CONVERSATIONS);
  for (let count = MESSAGES; ; count = Math.floor(count / 2)) {
    const messages = now.messages.slice(Math.max(0, now.messages.length - count));
    const state: LastState = {
      build: BUILD,
      workspaces,
      workspaceId,
      conversations: newest,
      conversationId,
      messages: messages.map(withoutPictures),
      hasEarlier: hasEarlier || messages.length < now.messages.length,
    };
    const text = JSON.stringify(state);
    if (text.length <= MAX_LENGTH || count === 0) return text;
  }
}

function withoutPictures(message: Message): Message {
  if (!message.parts.some(({ kind }) => kind === "file")) return message;
  const parts = message.parts.map((part) => {
    if (part.kind !== "file") return part;
    const { picture: _, ...file } = part;
    return file;
  });
  return { ...message, parts };
}
