// A conversation that a client deletes: what the server keeps for it has to go as well.
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { readEnginePath } from "../calls/path.ts";

/** Asked before the engine deletes. What it answers is called once the conversation is gone. */
export type OnSessionRemoval = (
  workspace: WorkspaceInfo,
  engine: EngineKind,
  sessionId: string,
) => Promise<() => Promise<void>>;

/** Sends the request. One for a conversation that is gone already ends what an earlier one has begun. */
export async function sendWithRemoval(
  onSessionRemoval: OnSessionRemoval | undefined,
  target: { workspace: WorkspaceInfo; engine: EngineKind; method: string; proxyPath: string },
  send: () => Promise<Response>,
): Promise<Response> {
  const { workspace, engine, method, proxyPath } = target;
  const { sessionId, rest } = readEnginePath(proxyPath);
  if (!onSessionRemoval || method !== "DELETE" || !sessionId || rest.length > 0) return send();
  const forget = await onSessionRemoval(workspace, engine, sessionId);
  const response = await send();
  if (response.ok || response.status === 404) await forget();
  return response;
}
