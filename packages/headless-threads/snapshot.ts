// What a thread looks like at one moment, read from the engine's answers.
import { ensurePlainObject, listOrEmpty as list, textOrEmpty as text } from "@tidewell/base/values.ts";

export interface ThreadSnapshot {
  /** The engine's own record of the thread. */
  thread: Record<string, unknown>;
  /** "idle" while no turn runs. */
  status: { type: string };
  /** Oldest first. */
  messages: ThreadMessage[];
  todos: unknown[];
}

export interface ThreadMessage {
  id: string;
  role: string;
  /** Has begun and not ended. Only an assistant's message ever ends. */
  isUnfinished: boolean;
  /** Why the model ended it; "tool-calls" for a step that is meant to be followed by another. */
  finish: string;
  usage: { inputTokens?: number; outputTokens?: number };
  /** As the engine gave it. */
  error?: unknown;
  parts: ThreadPart[];
}

export interface ThreadPart {
  type: string;
  text?: string;
  /** Of a tool's part: "completed" once it is done. */
  toolStatus?: string;
  /** Of a tool's part that has failed or was refused. */
  toolError?: string;
}

/** The answers of the thread itself, its messages, its todos, and the status of all threads. */
export function readSnapshot(
  threadId: string,
  [thread, messages, todos, statuses]: readonly unknown[],
): ThreadSnapshot {
  const status = own(ensurePlainObject(statuses), threadId);
  return {
    thread: ensurePlainObject(thread),
    // The engine names only those that are busy.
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

/** An id comes from outside, and may be a name that every object has. */
function own(entries: Record<string, unknown>, name: string): unknown {
  return Object.hasOwn(entries, name) ? entries[name] : undefined;
}
