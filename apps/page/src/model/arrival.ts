// Finds out whether the engine has stored a message. The engine accepts a message before it has looked at it, and may
// drop it afterwards. The page gives each message its id, and recognises it by that id.
import type { EngineClient } from "../server/client.ts";
import type { EngineEvent } from "../server/events.ts";
import { Refusal } from "../server/request.ts";
import type { Failure, Message } from "../server/shapes.ts";
import { droppedText } from "./failure-words.ts";

/**
 * Pauses between looks at the conversation. Events usually tell sooner, and the looks are for an event that got lost.
 */
const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 5_000;
/**
 * Longest wait for a message. Photographs and long documents can keep the engine busy for minutes before it stores
 * their message.
 */
const LONGEST_MS = 600_000;
/**
 * Wait after another engine has taken over, or the connection was lost: the engine that was to store the message may
 * have ended.
 */
const AFTER_NEW_ENGINE_MS = 60_000;
/**
 * Wait for a message that may not have been accepted. The server may just be restarting, or still handing the message
 * over.
 */
const IN_DOUBT_MS = 5_000;
/** Wait after a reported failure, which may be about a message from another window. */
const AFTER_FAILURE_MS = 1_000;
/**
 * Matches failures in the step in which the engine makes the message. An unreadable file is a failure too, but its
 * message goes on.
 */
const MAKING = /\bcreateUserMessage\b/;
/** Matches failures for want of something that a command needs before its message is made. */
const BEFORE_COMMAND = /^(Model|Command|Agent) not found/;

/** Type of the event after which a feed has no more. */
export const LAST_EVENT = "feed.ended";

export interface SentMessage {
  id: string;
  conversationId: string;
  text: string;
}

export interface Feed {
  engine: EngineClient;
  /** Calls the listener with each event. Returns the function that stops this. */
  listen(listener: (event: EngineEvent) => void): () => void;
}

/** Thrown when the engine has said that it will not take the message. */
export class Dropped extends Error {}

/**
 * Sends a message. Returns the time, by the engine's clock, at which the engine has stored it. Fails if that won't
 * happen.
 */
export async function handOver(feed: Feed, message: SentMessage, post: () => Promise<void>): Promise<number> {
  let stopListening = () => {};
  // Call `post` only after the lines below have added the listener.
  const posting = Promise.resolve().then(post);
  const told = new Promise<number>((resolve, reject) => {
    // Until the engine has accepted the message, nothing can drop it. It may be waiting for the person's word on the
    // folder, for as long as that takes.
    const failIn = (ms: number, error: Error) => {
      const fail = () => setTimeout(() => reject(error), ms);
      posting.then(fail, () => error instanceof Dropped && reject(error));
    };
    stopListening = feed.listen(({ type, conversationId, stored, failure }) => {
      if (type === "server.connected" || type === LAST_EVENT) failIn(AFTER_NEW_ENGINE_MS, notTaken());
      if (stored?.id === message.id) resolve(stored.created);
      if (failure && conversationId === message.conversationId && endsMessage(message, failure))
        failIn(AFTER_FAILURE_MS, new Dropped(droppedText(message.text, failure)));
    });
  });
  told.catch(() => {});
  const over = new AbortController();
  try {
    await posting.catch(async (error) => {
      // The engine refuses a command without a reason, and may have stored its message before. Events tell both.
      const isUnexplained = isCommand(message) && error instanceof Refusal && !error.code;
      const isStored = isUnexplained && (await Promise.race([told, pause(AFTER_FAILURE_MS)]));
      if (!isStored) throw error;
    });
    const found = find(feed.engine, message, LONGEST_MS, over.signal).then((stored) => {
      if (!stored) throw notTaken();
      return stored.created ?? 0;
    });
    return await Promise.race([told, found]);
  } finally {
    stopListening();
    over.abort();
  }
}

/** Finds out whether a message has arrived that may not have been accepted. */
export async function hasArrived(engine: EngineClient, message: SentMessage): Promise<boolean> {
  return (await find(engine, message, IN_DOUBT_MS)) !== undefined;
}

const notTaken = () => new Error("The engine hasn't taken your message.");

const isCommand = ({ text }: SentMessage) => text.startsWith("/");

function endsMessage(sent: SentMessage, { message }: Failure): boolean {
  return MAKING.test(message) || (isCommand(sent) && BEFORE_COMMAND.test(message));
}

async function find(
  engine: EngineClient,
  { conversationId, id }: SentMessage,
  limitMs: number,
  signal?: AbortSignal,
): Promise<Message | undefined> {
  const end = performance.now() + limitMs;
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
    await pause(pauseMs);
    if (signal?.aborted) return undefined;
    const isLast = performance.now() >= end;
    const found = await engine.message(conversationId, id).catch(() => undefined);
    // The engine stores a message before its words, and may have ended in between.
    if (found?.parts.length) return found;
    if (isLast) return undefined;
  }
}

export const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
