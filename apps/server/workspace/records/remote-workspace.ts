// Makes the record of a workspace on another server or engine from a person's input.
import { ApiError } from "@tidewell/base/errors.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { workspaceIdForRemote } from "../../platform/model/workspace-records.ts";
import {
  discoverTidewellWorkspace,
  parseTidewellWorkspaceIdFromUrl,
  requireAcceptedToken,
  stripTidewellWorkspaceMount,
  tidewellRemoteWorkspaceId,
  tidewellWorkspaceDisplayName,
  withoutRedirect,
} from "./remote-discovery.ts";

export async function describeRemoteWorkspace(body: JsonRecord): Promise<WorkspaceInfo> {
  const baseUrl = nonBlank(body.baseUrl);
  if (!baseUrl) throw new ApiError(400, "invalid_payload", "baseUrl is required");
  if (!/^https?:\/\//i.test(baseUrl)) {
    throw new ApiError(400, "invalid_payload", "baseUrl must start with http:// or https://");
  }
  const directory = nonBlank(body.directory);
  const displayName = nonBlank(body.displayName);
  const common = {
    preset: "remote",
    workspaceType: "remote" as const,
    path: directory ?? "",
    directory,
    displayName,
    tidewellToken: nonBlank(body.tidewellToken),
    sandboxBackend: nonBlank(body.sandboxBackend),
    sandboxRunId: nonBlank(body.sandboxRunId),
    sandboxContainerName: nonBlank(body.sandboxContainerName),
  };
  if (body.remoteType === "opencode") {
    const id = workspaceIdForRemote(baseUrl, directory);
    return { id, name: displayName ?? "Remote workspace", remoteType: "opencode", baseUrl, ...common };
  }
  const remote = await identifyTidewellWorkspace(body, baseUrl, directory);
  return {
    id: tidewellRemoteWorkspaceId(remote.hostUrl, remote.workspaceId),
    name: displayName ?? remote.name ?? "Remote workspace",
    remoteType: "tidewell",
    baseUrl: remote.hostUrl,
    tidewellHostUrl: remote.hostUrl,
    tidewellWorkspaceId: remote.workspaceId,
    tidewellWorkspaceName: remote.name,
    ...common,
  };
}

/** Keeps the id of a workspace that is added again, for example with a new token, as clients know this id. */
export function withKnownId(workspace: WorkspaceInfo, known: readonly WorkspaceInfo[]): WorkspaceInfo {
  const id = known.find((other) => tidewellIdOf(other) === workspace.id)?.id;
  return id ? { ...workspace, id } : workspace;
}

function tidewellIdOf({
  remoteType,
  baseUrl = "",
  tidewellHostUrl = baseUrl,
  tidewellWorkspaceId,
}: WorkspaceInfo) {
  return remoteType === "tidewell" && tidewellRemoteWorkspaceId(tidewellHostUrl, tidewellWorkspaceId);
}

/** Finds the workspace's id: in the body, else in the URLs, else by asking the other server. */
async function identifyTidewellWorkspace(body: JsonRecord, baseUrl: string, directory?: string) {
  const givenHostUrl = nonBlank(body.tidewellHostUrl);
  const hostUrl = await withoutRedirect(stripTidewellWorkspaceMount(givenHostUrl ?? baseUrl) ?? baseUrl);
  const name = nonBlank(body.tidewellWorkspaceName);
  const workspaceId =
    nonBlank(body.tidewellWorkspaceId) ??
    parseTidewellWorkspaceIdFromUrl(givenHostUrl) ??
    parseTidewellWorkspaceIdFromUrl(baseUrl);
  const token = nonBlank(body.tidewellToken) ?? "";
  if (workspaceId) {
    // Check the token first, as a wrong one would replace the token that works.
    await requireAcceptedToken({ hostUrl, token });
    return { hostUrl, workspaceId, name };
  }

  // Use the host token for this question only. It is never stored.
  const hostToken = nonBlank(body.tidewellHostToken) ?? "";
  const found = await discoverTidewellWorkspace({ hostUrl, token, hostToken, directory });
  const foundId = nonBlank(found?.id);
  if (!found || !foundId) {
    const message = directory
      ? `TideWell server has no workspace matching ${directory}.`
      : "TideWell server returned no workspaces.";
    throw new ApiError(400, "tidewell_workspace_not_found", message);
  }
  return { hostUrl, workspaceId: foundId, name: tidewellWorkspaceDisplayName(found) };
}
