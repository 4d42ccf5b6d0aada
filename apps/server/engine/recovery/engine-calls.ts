// Sends recovery's requests to an engine, through the server's own mounts.

import { withDeadline } from "@tidewell/base/deadline.ts";
import { serverUrl } from "@tidewell/base/http-url.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { RECOVERY_PROMPT } from "@tidewell/types/recovery-prompt.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import type { TaskRecoveryRecord } from "./journal.ts";
import { endOfTurn, isActiveIn, type RecoverySnapshot, readSnapshot } from "./snapshot.ts";

const CALL_DEADLINE_MS = 10_000;
const HISTORY_MESSAGES = 100;

export interface EngineSender {
  config: ServerConfig;
  send(request: Request): Promise<Response>;
  /** Ends all calls. */
  signal?: AbortSignal;
}

export async function observe(sender: EngineSender, record: TaskRecoveryRecord): Promise<RecoverySnapshot> {
  const session = sessionPath(record);
  const read = (path: string) => call(sender, record, path);
  if (record.engine === "v2") {
    const [info, status, history, permissions, questions] = await Promise.all([
      read(session),
      read("/session/active"),
      read(`${session}/context`),
      read(`${session}/permission`),
      read("/form/request"),
    ]);
    return readSnapshot(record, { session: info, status, history, permissions, questions });
  }
  const status = await read("/session/status");
  const isActive = isActiveIn(status, record);
  // First read only the newest message: every turn is looked at when it is over, and its other messages may hold
  // megabytes.
  const ended =
    record.userId !== null && !isActive && endOfTurn(record, await read(`${session}/message?limit=1`));
  if (ended) return ended;
  // Of a running turn, read only the newest message, as the turn is looked at again and again.
  const isKnownTurn = record.userId !== null && isActive;
  const [info, history, permissions, questions, native] = await Promise.all([
    read(session),
    read(`${session}/message?limit=${isKnownTurn ? 1 : HISTORY_MESSAGES}`),
    read("/permission"),
    read("/question"),
    // For this list the engine loads the folder a second time. No turn that it runs under "/session" is in there.
    isKnownTurn ? [] : read(`/api${session}/permission`),
  ]);
  const sessionPermissions = isRecord(native) ? native.data : native;
  if (!Array.isArray(sessionPermissions)) throw new Error("Invalid native permission snapshot");
  const answers = { session: info, status, history, permissions, questions, sessionPermissions };
  return readSnapshot(record, answers, isKnownTurn);
}

/** Makes the body of a continuation. Returns undefined if the first generation would not know the model. */
export function continuationFor(engine: EngineKind, user: JsonRecord | undefined): JsonRecord | undefined {
  if (engine === "v2") return { text: RECOVERY_PROMPT };
  const { model, agent } = user ?? {};
  if (!isRecord(model) || typeof model.providerID !== "string" || typeof model.modelID !== "string") {
    return undefined;
  }
  // The engine stores the variant inside the model, but expects it beside the model.
  const { providerID, modelID, variant = user?.variant } = model;
  return {
    parts: [{ type: "text", text: RECOVERY_PROMPT }],
    model: { providerID, modelID },
    ...(typeof agent === "string" && { agent }),
    ...(typeof variant === "string" && { variant }),
  };
}

export async function sendContinuation(
  sender: EngineSender,
  record: TaskRecoveryRecord,
  continuation: JsonRecord,
): Promise<void> {
  const action = record.engine === "v1" ? "prompt_async" : "prompt";
  await call(sender, record, `${sessionPath(record)}/${action}`, continuation);
}

export async function abortTurn(sender: EngineSender, record: TaskRecoveryRecord): Promise<void> {
  const action = record.engine === "v1" ? "abort" : "interrupt";
  await call(sender, record, `${sessionPath(record)}/${action}`, {});
}

function sessionPath({ sessionId }: TaskRecoveryRecord): string {
  return `/session/${encodeURIComponent(sessionId)}`;
}

/** Sends a request: with a body it is a write, without one a read. */
async function call(
  { config, send, signal: outer }: EngineSender,
  { workspaceId, engine }: TaskRecoveryRecord,
  path: string,
  body?: JsonRecord,
): Promise<unknown> {
  if (outer?.aborted) throw new Error("Recovery request cancelled");
  const mount = engine === "v1" ? "/opencode" : "/opencode2/api";
  const url = `${serverUrl("127.0.0.1", config.port)}/workspace/${encodeURIComponent(workspaceId)}${mount}${path}`;
  const headers = { authorization: `Bearer ${config.token}`, "content-type": "application/json" };
  const onTimeout = () => new Error("Recovery request timed out");

  return withDeadline(
    CALL_DEADLINE_MS,
    async (signal) => {
      const init = body ? { method: "POST", body: JSON.stringify(body) } : { method: "GET" };
      const response = await send(new Request(url, { ...init, headers, signal }));
      if (!response.ok || body) await response.body?.cancel();
      if (!response.ok) throw new Error(`Recovery request unavailable (${response.status})`);
      if (body) return undefined;
      const answer: unknown = await response.json();
      return engine === "v2" && isRecord(answer) ? answer.data : answer;
    },
    { signal: outer ?? null, onTimeout },
  );
}
