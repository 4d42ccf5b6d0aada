// The place of runs and remote sessions: a workspace of the local server, with threads like a person's own.

import type { Transport } from "@tidewell/base/transports.ts";
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { createHeadlessThreadClient, type HeadlessThreadClient } from "@tidewell/headless-threads";
import { serializedError } from "./failures.ts";
import { requestJson, runnerFetch } from "./requests.ts";

export interface LocalRuntime {
  baseUrl?: string | null;
  token?: string | null;
  /** For requests that the server accepts only from the person. */
  hostToken?: string | null;
}

export interface LocalExecutionOptions {
  getLocalRuntime: () => Promise<LocalRuntime>;
  /** Looks for the organisation's new keys. Returns false if there is no organisation. */
  renewKeys?: (() => Promise<boolean>) | undefined;
  fetchImpl?: Transport;
  /** Ends the work when aborted. */
  signal: AbortSignal;
}

export interface OpenWorkspace {
  workspaceId: string;
  client: HeadlessThreadClient;
}

export async function openWorkspace(
  { getLocalRuntime, fetchImpl = runnerFetch, signal }: LocalExecutionOptions,
  pinnedWorkspaceId?: string,
): Promise<OpenWorkspace> {
  const { baseUrl, token } = await getLocalRuntime();
  if (!baseUrl || !token) throw new Error("The desktop runtime is unavailable");
  const listed = await requestJson(fetchImpl, baseUrl, token, "/workspaces", { signal });
  const workspaceId = asText(resolveAssignmentWorkspace(listed, pinnedWorkspaceId).id);
  return { workspaceId, client: createWorkspaceSessionClient({ baseUrl, token }, workspaceId, fetchImpl) };
}

/** Returns the pinned workspace and no other. Without a pin, returns the active workspace, else the first. */
export function resolveAssignmentWorkspace(listed: unknown, pinnedWorkspaceId?: string | null): JsonRecord {
  const { items, activeId } = ensurePlainObject(listed);
  const workspaces = Array.isArray(items) ? items.filter(isRecord) : [];
  if (pinnedWorkspaceId) {
    const pinned = workspaces.find(({ id }) => id === pinnedWorkspaceId);
    if (pinned) return pinned;
    const message = "The Automation's pinned workspace is not available on this desktop";
    throw Object.assign(new Error(message), { code: "execution_runtime_unavailable" });
  }
  const chosen = workspaces.find(({ id }) => id === activeId) ?? workspaces[0];
  if (!chosen?.id) throw new Error("No local workspace is available");
  return chosen;
}

export function createWorkspaceSessionClient(
  { baseUrl, token }: { baseUrl: string; token: string },
  workspaceId: string,
  fetchImpl: Transport,
): HeadlessThreadClient {
  return createHeadlessThreadClient({
    baseUrl,
    token,
    workspaceId,
    // Switch the server's own recovery off: the control plane decides whether a run is tried again.
    fetch: (url, init) => {
      const headers = new Headers(init.headers);
      headers.set("x-tidewell-task-recovery", "off");
      return fetchImpl(url, { ...init, headers });
    },
  });
}

/** Turns a failure into an error that says where it happened. Places that the failure names itself are kept. */
export function failureAt(failure: unknown, place: { sessionId?: string; workspaceId: string }): Error {
  const error = failure instanceof Error ? failure : new Error(serializedError(failure));
  return Object.assign(error, { ...place, ...error });
}
