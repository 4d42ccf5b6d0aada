// Finds the conversations that wait for an answer of the person: the one whose agent asks, and those that have given it
// work.
import type { Conversation } from "../server/shapes.ts";
import type { State } from "./state.ts";

interface Request {
  conversationId: string;
}

/** A question that a tab of the built-in browser shows in its place. */
export interface BrowserQuestion extends Request {
  id: string;
  tabId: string;
}

/** Returns all that waits for the person in the conversations on this page, wherever it is answered. */
export function openRequests(state: State): (Request & { id: string })[] {
  const { permissions, questions, browser, conversationId, conversations } = state;
  const isHere = ({ conversationId: id }: Request) =>
    id === conversationId || conversations.some((one) => one.id === id);
  return [...permissions, ...questions, ...browserQuestions(browser).filter(isHere)];
}

/** Returns the questions in all tabs, also those of other workspaces. */
export function browserQuestions(browser: State["browser"]): BrowserQuestion[] {
  return (browser?.tabs ?? []).flatMap(({ tabId, ownerSessionId, browserApproval }) =>
    browserApproval ? [{ id: browserApproval.id, conversationId: ownerSessionId, tabId }] : [],
  );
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

/** Returns the ids of the other conversations that wait for the person, and of other workspaces that have any. */
export function needingElsewhere(state: State): string[] {
  const { conversations, elsewhere } = state;
  const requests = openRequests(state);
  const here = new Set(requestsHere(requests, state));
  const ids = requests
    // Skip requests of conversations that aren't listed yet: the open one may have begun them.
    .filter((one) => !here.has(one) && conversations.some(({ id }) => id === one.conversationId))
    .flatMap((one) => [...waitingFor(one, conversations)].slice(-1));
  const workspaces = [...elsewhere].flatMap(([id, activity]) => (activity === "waiting" ? [id] : []));
  return [...new Set([...ids, ...workspaces])];
}
