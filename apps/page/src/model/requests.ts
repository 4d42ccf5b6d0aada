// Finds the conversations that wait for an answer of the person: the one whose agent asks, and those that have given it
// work.
import type { Conversation } from "../server/shapes.ts";

interface Request {
  conversationId: string;
}

export function waitingFor({ conversationId }: Request, conversations: readonly Conversation[]): Set<string> {
  const waiting = new Set<string>();
  const add = (id: string | undefined) => {
    if (!id || waiting.has(id)) return;
    waiting.add(id);
    add(conversations.find((one) => one.id === id)?.parentId);
  };
  add(conversationId);
  return waiting;
}

/** Returns the requests for which the open conversation waits. */
export function requestsHere<R extends Request>(
  requests: readonly R[],
  { conversationId, conversations }: { conversationId: string; conversations: readonly Conversation[] },
): R[] {
  return requests.filter((request) => waitingFor(request, conversations).has(conversationId));
}
