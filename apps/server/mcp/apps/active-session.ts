// Checks the conversation of an App. The App may act only as long as the conversation exists and is not archived.

import { canonicalPath } from "@tidewell/base/contain.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { readEngineRequest } from "../../engine/calls/path.ts";
import { assertWorkspaceOwnsProxiedSessionRead } from "../../engine/proxy/ownership.ts";
import type { EngineV2Connection } from "../../engine/v2/address.ts";
import { callEngineV2, locationDirectory } from "../../engine/v2/mount/engine.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { refusal } from "./host.ts";

export interface AppConversation {
  /** The App's conversation. An App on a dashboard has none, and is not checked. */
  sessionId: string | null | undefined;
  engine: EngineKind;
  config: ServerConfig;
  workspace: WorkspaceInfo;
  /** Returns how to reach the second-generation engine while it serves. */
  engineV2: () => EngineV2Connection | undefined;
  signal?: AbortSignal;
}

const ENGINE_V2_LIMIT_MS = 10_000;

export async function assertAppSessionActive(conversation: AppConversation): Promise<void> {
  const { sessionId, engine, config, workspace, engineV2, signal } = conversation;
  if (!sessionId) return;
  if (engine === "v1") {
    const facts = readEngineRequest("GET", `/session/${encodeURIComponent(sessionId)}`);
    return assertWorkspaceOwnsProxiedSessionRead(config, workspace, facts, true, signal);
  }
  const connection = engineV2();
  if (!connection) {
    throw refusal(
      "inactive_session",
      "The original conversation engine is unavailable. Reopen it before using App actions.",
    );
  }
  const answer = await callEngineV2(connection, `/api/session/${encodeURIComponent(sessionId)}`, {
    directory: workspace.path,
    timeoutMs: ENGINE_V2_LIMIT_MS,
    signal,
  });
  const session = answer.ok ? sessionRecord(await answer.json()) : undefined;
  if (session && (await isActive(session, sessionId, workspace.path))) return;
  throw refusal(
    "inactive_session",
    "The original conversation is archived or unavailable. Reopen it before using App actions.",
  );
}

/** Returns the session in an answer, which may be wrapped twice. */
function sessionRecord(answer: unknown): JsonRecord | undefined {
  const data = isRecord(answer) && isRecord(answer.data) ? answer.data : answer;
  const session = isRecord(data) && isRecord(data.info) ? data.info : data;
  return isRecord(session) ? session : undefined;
}

async function isActive(session: JsonRecord, sessionId: string, folder: string): Promise<boolean> {
  const directory = locationDirectory(session);
  const isArchived = isRecord(session.time) && (session.time.archived ?? null) !== null;
  if ((session.id ?? session.sessionID) !== sessionId || !directory || isArchived) return false;
  const [own, other] = await Promise.all([canonicalPath(folder), canonicalPath(directory)]);
  return own === other;
}
