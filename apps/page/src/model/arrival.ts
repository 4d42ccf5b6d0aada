// Whether the engine has a prompt. It accepts one before it has looked at it, and may drop it afterwards.
import type { EngineClient } from "../server/client.ts";
import { ANSWER_LIMIT_MS } from "../server/request.ts";
import type { Failure, Message } from "../server/shapes.ts";
import type { EngineFailures } from "./engine-failures.ts";
import { failureText } from "./failure-words.ts";
import { promptsAfter } from "./transcript.ts";

const FIRST_PAUSE_MS = 20;
const LONGEST_PAUSE_MS = 1_000;
/** Few at first, as each may hold whole pictures. */
const FIRST_MESSAGES = 2;
const MOST_MESSAGES = 32;
/** The server may just be starting again, or still be handing it over. */
const IN_DOUBT_MS = 5_000;
/** A failure may belong to the prompt before it. */
const AFTER_FAILURE_MS = 1_000;
/** A file that can't be read is told as a failure too, but its prompt goes on. Those that end one have a stack, or these words. */
const ENDS_PROMPT = /\n\s+at |^(Model|Command|Agent) not found/;

export interface Expected {
  conversationId: string;
  text: string;
  /** Messages that were there before it. */
  after: readonly string[];
}

/** The engine has said that it will not take the prompt. */
export class Dropped extends Error {}

/** Answers the id of the message that has come of the prompt, and fails if none does. */
export async function handOver(
  { engine, failures }: { engine: Pick<EngineClient, "messages">; failures: Pick<EngineFailures, "listen"> },
  expected: Expected,
  post: () => Promise<void>,
): Promise<string> {
  let heard: { failure: Failure; at: number } | undefined;
  const stopListening = failures.listen((conversationId, failure) => {
    if (conversationId === expected.conversationId && ENDS_PROMPT.test(failure.message))
      heard = { failure, at: performance.now() };
  });
  try {
    await post();
    const accepted = performance.now();
    const deadline = () =>
      heard ? Math.max(heard.at, accepted) + AFTER_FAILURE_MS : accepted + ANSWER_LIMIT_MS;
    // Not by its text, which a command or a plugin changes.
    const id = await lookFor(engine, expected, () => true, deadline);
    if (id) return id;
    throw heard
      ? new Dropped(failureText(heard.failure))
      : new Error("The engine hasn't taken your message.");
  } finally {
    stopListening();
  }
}

/** For a prompt of which it is not known that it was accepted. */
export async function hasArrived(
  engine: Pick<EngineClient, "messages">,
  expected: Expected,
): Promise<boolean> {
  const end = performance.now() + IN_DOUBT_MS;
  // A command's text is another one by now.
  const isCommand = expected.text.startsWith("/");
  const isIt = ({ parts }: Message) =>
    isCommand || parts.some((part) => part.kind === "text" && part.text === expected.text);
  return (await lookFor(engine, expected, isIt, () => end)) !== undefined;
}

async function lookFor(
  engine: Pick<EngineClient, "messages">,
  { conversationId, after }: Expected,
  isIt: (message: Message) => boolean,
  deadline: () => number,
): Promise<string | undefined> {
  for (let growth = 1; ; growth *= 2) {
    await pause(Math.min(FIRST_PAUSE_MS * growth, LONGEST_PAUSE_MS));
    const isLast = performance.now() >= deadline();
    const limit = Math.min(FIRST_MESSAGES * growth, MOST_MESSAGES);
    const messages = await engine.messages(conversationId, limit).catch(() => []);
    const found = promptsAfter(messages, after).find(isIt);
    if (found || isLast) return found?.id;
  }
}

export const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
