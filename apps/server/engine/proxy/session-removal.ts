// When a client deletes a conversation, what this server keeps for it goes as well. When a client copies one, the copy
// shares its attached files.
import { asText, ensurePlainObject } from "@tidewell/base/values.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { shareCopies } from "../calls/kept-copies.ts";
import type { EngineRequestFacts } from "../calls/path.ts";

/** Called before the engine deletes the conversation. The returned function is called once the conversation is gone. */
export type OnSessionRemoval = (
  workspace: WorkspaceInfo,
  engine: EngineKind,
  sessionId: string,
) => Promise<() => Promise<void>>;

/** Sends the request. If the conversation is gone already, this completes an earlier deletion that was cut off. */
export async function sendWithRemoval(
  onSessionRemoval: OnSessionRemoval | undefined,
  target: { workspace: WorkspaceInfo; engine: EngineKind; facts: EngineRequestFacts },
  send: () => Promise<Response>,
): Promise<Response> {
  const { workspace, engine, facts } = target;
  const { method, sessionId, rest } = facts;
  if (engine === "v1" && method === "POST" && sessionId && rest[0] === "fork") {
    return withSharedFiles(workspace, sessionId, await send());
  }
  if (!onSessionRemoval || method !== "DELETE" || !sessionId || rest.length > 0) return send();
  const forget = await onSessionRemoval(workspace, engine, sessionId);
  const response = await send();
  if (response.ok || response.status === 404) await forget();
  return response;
}

/** Notes that a copy of a conversation has the same attached files. */
async function withSharedFiles(
  workspace: WorkspaceInfo,
  sessionId: string,
  response: Response,
): Promise<Response> {
  if (!response.ok || workspace.workspaceType === "remote") return response;
  const share = async (copy: unknown) =>
    shareCopies(workspace.path, sessionId, asText(ensurePlainObject(copy).id));
  await response
    .clone()
    .json()
    .then(share)
    .catch(() => {});
  return response;
}
