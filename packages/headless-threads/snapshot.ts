// The state of a thread at one moment, read from the engine's answers.
import {
  ensurePlainObject,
  listOrEmpty as list,
  ownEntry,
  textOrEmpty as text,
} from "@tidewell/base/values.ts";

export interface ThreadSnapshot {
  /** The thread's record, as the engine gave it. */
  thread: Record<string, unknown>;
  /** The type is "idle" while no turn runs. */
  status: { type: string };
  /** Messages, oldest first. */
  messages: ThreadMessage[];
  todos: unknown[];
}

export interface ThreadMessage {
  id: string;
  role: string;
  /** True if the message has begun and not ended. Only an assistant's message ever ends. */
  isUnfinished: boolean;
  /** The reason why the model has ended the message. "tool-calls" means that another step should follow. */
  finish: string;
  usage: { inputTokens?: number; outputTokens?: number };
  /** The error as the engine gave it. */
  error?: unknown;
  parts: ThreadPart[];
}

export interface ThreadPart {
  type: string;
  text?: string;
  /** State of a tool's part, "completed" once it is done. */
  toolStatus?: string;
  /** Error of a tool's part that has failed or was refused. */
  toolError?: string;
}

/** Reads the four answers: the thread, its messages, its todos, and the status of all threads. */
export function readSnapshot(
  threadId: string,
  [thread, messages, todos, statuses]: readonly unknown[],
): ThreadSnapshot {
  const status = ownEntry(ensurePlainObject(statuses), threadId);
  return {
    thread: ensurePlainObject(thread),
    // The engine lists only busy threads.
    status: { type: text(ensurePlainObject(status).type) || "idle" },
    messages: list(messages).map(readMessage),
    todos: list(todos),
  };
}

function readMessage(message: unknown): ThreadMessage {
  const { info, parts } = ensurePlainObject(message);
  const { id, role, time, tokens, error, finish } = ensurePlainObject(info);
  const { created, completed } = ensurePlainObject(time);
  const { input, output } = ensurePlainObject(tokens);
  return {
    id: text(id),
    role: text(role),
    isUnfinished: role === "assistant" && Boolean(created) && !completed,
    finish: text(finish),
    usage: { inputTokens: finite(input), outputTokens: finite(output) },
    error: error ?? undefined,
    parts: list(parts).map(readPart),
  };
}

function readPart(part: unknown): ThreadPart {
  const { type, text: content, state } = ensurePlainObject(part);
  const { status, error } = ensurePlainObject(state);
  if (type === "tool") return { type, toolStatus: text(status), toolError: text(error) || undefined };
  return { type: text(type), text: type === "text" ? text(content) : undefined };
}

function finite(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}
