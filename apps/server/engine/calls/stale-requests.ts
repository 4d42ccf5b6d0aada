// Refuses permission requests and questions of turns that have ended. The engine keeps them, so the workspace would
// count as busy, and a yes would still be carried out.
import { isRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { ACTIVITY_PROBE, callEngine, type EngineAddress, type EngineCall } from "./call.ts";
import { readListing, type WaitingRequest } from "./heard-requests.ts";
import { workingSessions } from "./session-state.ts";

const REFUSALS = {
  permission: { action: "reply", body: { reply: "reject" } },
  question: { action: "reject", body: {} },
};

/** Refuses what ended turns have left in the address's folder, also in sessions that worked for another session. */
export async function withdrawStaleRequests(
  config: ServerConfig,
  address: EngineAddress,
  signal?: AbortSignal,
): Promise<void> {
  const call = { ...ACTIVITY_PROBE, signal };
  const list = async (kind: WaitingRequest["kind"]) => {
    const listed = await readListing(config, address, `/${kind}`, call).catch(() => []);
    return Array.isArray(listed) ? listed.flatMap((item) => readWaitingRequest(kind, item) ?? []) : [];
  };
  const waiting = await Promise.all([list("permission"), list("question")]);
  await withdrawIfStale(address, waiting.flat(), call);
}

/** Returns the requests that are gone now. The states of sessions are read last: a turn that asks has begun by then. */
export async function withdrawIfStale<Request extends WaitingRequest>(
  address: EngineAddress,
  requests: Request[],
  call: EngineCall,
): Promise<Request[]> {
  if (requests.length === 0) return [];
  const working = await workingSessions(address, call);
  const gone: Request[] = [];
  for (const request of requests.filter(({ sessionId }) => !working.includes(sessionId))) {
    const { action, body } = REFUSALS[request.kind];
    const path = `/${request.kind}/${encodeURIComponent(request.id)}/${action}`;
    const { ok, status } = await callEngine(address, path, { ...call, method: "POST", body });
    if (ok || status === 404) gone.push(request);
  }
  return gone;
}

export async function abortTurn(address: EngineAddress, sessionId: string, call: EngineCall): Promise<void> {
  await callEngine(address, `/session/${encodeURIComponent(sessionId)}/abort`, { ...call, method: "POST" });
}

export function readWaitingRequest(kind: WaitingRequest["kind"], item: unknown): WaitingRequest | undefined {
  if (!isRecord(item) || typeof item.id !== "string" || typeof item.sessionID !== "string") return undefined;
  return { kind, id: item.id, sessionId: item.sessionID };
}
