// Shows clients that a turn was cut off and does not go on. The engine has no state for that: it shows such a turn as
// still running, or doesn't know its prompt at all. So an end is added to the engine's answer.
import { isRecord, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { DirectResponse } from "../../platform/http/direct-response.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { recordKey, type TaskRecoveryRecord } from "./journal.ts";
import { isCompleted } from "./snapshot.ts";

type LostTurn = TaskRecoveryRecord & { phase: "interrupted" | "undelivered" };

/** The most turns to keep. The oldest are forgotten first. */
const MAX_LOST_TURNS = 200;

/** The parameter by which a request asks for earlier messages. */
const EARLIER: Record<EngineKind, string> = { v1: "before", v2: "cursor" };

const ERRORS = {
  interrupted: {
    name: "TaskInterruptedError",
    message: "The task was interrupted before it was finished. Send a message to go on with it.",
  },
  undelivered: {
    name: "PromptLostError",
    message: "The last message did not reach the agent. Send it again.",
  },
};

export class LostTurns {
  /** The lost turns by session. Each is kept until the session's next turn. */
  readonly #turns = new Map<string, LostTurn>();

  get records(): TaskRecoveryRecord[] {
    return [...this.#turns.values()];
  }

  /** Adds a turn. Returns false if the turn is not lost. */
  add(record: TaskRecoveryRecord): boolean {
    if (!isLost(record)) return false;
    const [oldest] = this.#turns.keys();
    if (oldest !== undefined && this.#turns.size >= MAX_LOST_TURNS) this.#turns.delete(oldest);
    this.#turns.set(recordKey(record), record);
    return true;
  }

  forget(key: string): void {
    this.#turns.delete(key);
  }

  /** Answers a request. If it reads the newest messages of a session with a lost turn, the end is added. */
  async answer(
    { id: workspaceId }: WorkspaceInfo,
    engine: EngineKind,
    facts: EngineRequestFacts,
    request: Request,
    send: () => Promise<Response>,
  ): Promise<Response> {
    const sessionId = this.#turns.size > 0 ? readSessionHistory(request, engine, facts) : undefined;
    const lost = sessionId && this.#turns.get(recordKey({ workspaceId, engine, sessionId }));
    return lost ? withEnd(await send(), lost) : send();
  }
}

function isLost(record: TaskRecoveryRecord): record is LostTurn {
  return record.phase === "interrupted" || record.phase === "undelivered";
}

/** Returns the session whose newest messages the request reads. */
function readSessionHistory(
  { url }: Request,
  engine: EngineKind,
  { method, sessionId, rest }: EngineRequestFacts,
): string | undefined {
  if (method !== "GET") return undefined;
  const isHistory = rest.length === 1 && (rest[0] === "message" || rest[0] === "context");
  return isHistory && !new URL(url).searchParams.has(EARLIER[engine]) ? sessionId : undefined;
}

async function withEnd(response: Response, lost: LostTurn): Promise<Response> {
  if (!response.ok) return response;
  const text = await response.text();
  const answer = parseJsonOrNothing(text);
  const history = lost.engine === "v2" && isRecord(answer) ? answer.data : answer;
  const ended = Array.isArray(history) ? endLastTurn(history, lost) : undefined;
  const body =
    ended === undefined ? text : JSON.stringify(isRecord(answer) ? { ...answer, data: ended } : ended);
  const headers = new Headers(response.headers);
  headers.delete("content-length");
  return new DirectResponse(body, { status: response.status, headers });
}

function endLastTurn(history: readonly unknown[], lost: LostTurn): unknown[] {
  const { engine, phase, sessionId, at = 0 } = lost;
  const { name, message } = ERRORS[phase];
  const error = { name, data: { message } };
  const last = history.at(-1);
  const info = isRecord(last) ? (engine === "v2" ? last : last.info) : undefined;
  if (phase === "interrupted" && isRecord(last) && isRecord(info) && isCutAnswer(info)) {
    const time = { ...(isRecord(info.time) && info.time), completed: at };
    const parts = engine === "v2" ? "content" : "parts";
    const ended = { ...last, ...(engine === "v2" ? { time, error } : { info: { ...info, time, error } }) };
    return [...history.slice(0, -1), { ...ended, [parts]: endedParts(last[parts], message) }];
  }
  const id = `${isRecord(info) ? info.id : "msg"}_end`;
  const time = { created: at, completed: at };
  const end =
    engine === "v2"
      ? { id, type: "assistant", content: [], time, error }
      : { info: { id, sessionID: sessionId, role: "assistant", time, error }, parts: [] };
  return [...history, end];
}

/** Whether an answer was cut off. This includes answers that the engine closed as aborted when it was ended. */
function isCutAnswer(info: JsonRecord): boolean {
  if ((info.role ?? info.type) !== "assistant") return false;
  return isRecord(info.error) ? info.error.name === "MessageAbortedError" : !isCompleted(info);
}

/** Marks running tools as failed. */
function endedParts(parts: unknown, error: string): unknown {
  if (!Array.isArray(parts)) return parts;
  return parts.map((part: unknown) => {
    const state = isRecord(part) && isRecord(part.state) ? part.state : undefined;
    const isOpen = state?.status === "running" || state?.status === "pending";
    return isRecord(part) && isOpen ? { ...part, state: { ...state, status: "error", error } } : part;
  });
}
