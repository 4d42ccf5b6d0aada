// Entries of workspaces on other computers, under the ids that the local server gives them.

import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { CARRIED_FIELDS, workspaceIdForRemote } from "@tidewell/server/platform/model/workspace-records.ts";
import {
  parseTidewellWorkspaceIdFromUrl,
  stripTidewellWorkspaceMount,
  tidewellRemoteWorkspaceId,
} from "@tidewell/server/workspace/records/remote-discovery.ts";
import type { DesktopWorkspace } from "@tidewell/types";

/** Fields that are worked out from the given ones. */
const ADDRESS_FIELDS = new Set(["baseUrl", "tidewellHostUrl", "tidewellWorkspaceId"]);
/** Fields that are stored as given. A token for the other server's host is never among them. */
const GIVEN_FIELDS = CARRIED_FIELDS.filter((field) => !ADDRESS_FIELDS.has(field));

export function createRemoteEntry(input: JsonRecord): DesktopWorkspace {
  const entry = describe(input);
  return { ...entry, id: remoteId(entry) };
}

/**
 * Changes an entry. Fields that the input does not name stay, and blank ones are removed. The id stays, whatever the
 * address becomes.
 */
export function updateRemoteEntry(known: DesktopWorkspace, input: JsonRecord): DesktopWorkspace {
  if (known.workspaceType !== "remote") throw new Error("The workspace is not a remote one");
  const { baseUrl, tidewellHostUrl, ...rest } = known;
  const hasMoved = nonBlank(input.baseUrl) ?? nonBlank(input.tidewellHostUrl);
  const address = hasMoved ? {} : { baseUrl, tidewellHostUrl };
  return { ...describe({ ...rest, ...address, ...input }), id: known.id };
}

export function remoteId({
  baseUrl = "",
  tidewellHostUrl,
  directory,
  remoteType,
  tidewellWorkspaceId,
}: DesktopWorkspace): string {
  return remoteType === "opencode"
    ? workspaceIdForRemote(baseUrl, nonBlank(directory))
    : tidewellRemoteWorkspaceId(tidewellHostUrl ?? baseUrl, nonBlank(tidewellWorkspaceId));
}

function describe(input: JsonRecord): DesktopWorkspace {
  const given = nonBlank(input.tidewellHostUrl) ?? nonBlank(input.baseUrl);
  if (!given) throw new Error("baseUrl is required");
  if (!/^https?:\/\//i.test(given)) throw new Error("baseUrl must start with http:// or https://");
  const carried = GIVEN_FIELDS.flatMap((field) => {
    const text = nonBlank(input[field]);
    return text ? [[field, text]] : [];
  });
  const name = nonBlank(input.displayName) ?? nonBlank(input.tidewellWorkspaceName) ?? "Remote workspace";
  const common: DesktopWorkspace = {
    ...Object.fromEntries(carried),
    id: "",
    name,
    path: nonBlank(input.directory) ?? "",
    preset: "remote",
    workspaceType: "remote",
  };
  if (input.remoteType === "opencode") {
    return { ...common, remoteType: "opencode", baseUrl: nonBlank(input.baseUrl) ?? given };
  }
  const hostUrl = stripTidewellWorkspaceMount(given) ?? given;
  const workspaceId =
    nonBlank(input.tidewellWorkspaceId) ??
    parseTidewellWorkspaceIdFromUrl(given) ??
    parseTidewellWorkspaceIdFromUrl(nonBlank(input.baseUrl));
  return {
    ...common,
    remoteType: "tidewell",
    baseUrl: hostUrl,
    tidewellHostUrl: hostUrl,
    ...(workspaceId && { tidewellWorkspaceId: workspaceId }),
  };
}
