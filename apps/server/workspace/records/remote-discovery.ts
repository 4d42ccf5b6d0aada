// Finds the workspace on another server of this product that a person's connection details mean.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { ApiError, errorCode, errorMessage } from "@tidewell/base/errors.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { externalFetch } from "@tidewell/base/transports.ts";
import {
  isRecord,
  type JsonRecord,
  nonBlank,
  parseJson,
  withoutTrailingSlashes,
} from "@tidewell/base/values.ts";
import { causesOf } from "../../platform/http/network-failure.ts";
import { workspaceIdForRemote, workspaceIdForTidewell } from "../../platform/model/workspace-records.ts";

const DISCOVERY_FAILED = "tidewell_workspace_discovery_failed";
const DISCOVERY_LIMIT_MS = 8_000;
const MAX_LIST_BYTES = 4 * 1024 * 1024;

export interface RemoteHost {
  hostUrl: string;
  token: string;
  hostToken: string;
}

export async function discoverTidewellWorkspace(
  host: RemoteHost & { directory?: string | undefined },
): Promise<JsonRecord | null> {
  return selectTidewellWorkspaceForConnection(await fetchTidewellWorkspaceList(host), host.directory);
}

export async function fetchTidewellWorkspaceList(host: RemoteHost): Promise<unknown> {
  try {
    const response = await requestWorkspaceList(host);
    if (response.ok) {
      const body = await readBoundedBody(response.body, MAX_LIST_BYTES);
      if (!body) throw new Error(`The answer holds more than ${MAX_LIST_BYTES} bytes`);
      return parseJson(body.toString("utf8"));
    }
    await response.body?.cancel();
    throw discoveryRefused(response);
  } catch (error) {
    throw error instanceof ApiError ? error : discoveryFailed(error);
  }
}

/** Fails when the other server says no, or the address can't be right: it may also be switched off at the moment. */
export async function requireAcceptedToken(host: Omit<RemoteHost, "hostToken">): Promise<void> {
  const request = requestWorkspaceList({ ...host, hostToken: "" }, "manual");
  const response = await request.catch((error) => {
    if (isTlsFailure(error)) throw discoveryFailed(error);
  });
  await response?.body?.cancel();
  if (response?.status === 401) throw discoveryRefused(response);
}

/**
 * The address to which a server leads that answers plain HTTP by sending everybody to https. Followed with each request,
 * such a redirect would lose the login, and turn a write into a read.
 */
export async function withoutRedirect(hostUrl: string): Promise<string> {
  const url = parseUrl(hostUrl);
  if (url?.protocol !== "http:") return hostUrl;
  const request = requestWorkspaceList({ hostUrl, token: "", hostToken: "" }, "manual");
  const response = await request.catch(() => undefined);
  await response?.body?.cancel();
  const location = response?.headers.get("location");
  const target = location && URL.canParse(location, hostUrl) ? new URL(location, hostUrl) : url;
  if (target.protocol !== "https:" || target.hostname !== url.hostname) return hostUrl;
  return withoutTrailingSlashes(new URL(url.pathname, target.origin).href);
}

function requestWorkspaceList(
  { hostUrl, token, hostToken }: RemoteHost,
  // A redirection would take the host token along to whatever server it names.
  redirect: "manual" | "follow" = hostToken ? "manual" : "follow",
): Promise<Response> {
  return externalFetch(`${withoutTrailingSlashes(hostUrl)}/workspaces`, {
    headers: {
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(hostToken && { "X-TideWell-Host-Token": hostToken }),
    },
    signal: deadlineSignal(DISCOVERY_LIMIT_MS),
    redirect,
  });
}

function discoveryFailed(error: unknown): ApiError {
  const reason = causesOf(error).at(-1);
  // Of several addresses that were tried in vain there is only a code.
  const told = errorMessage(reason) || errorCode(reason);
  const detail = isUntrusted(error) ? ` (untrusted certificate: ${told})` : "";
  return new ApiError(502, DISCOVERY_FAILED, `TideWell workspace discovery failed${detail}`, { error: told });
}

function isUntrusted(error: unknown): boolean {
  return causesOf(error).some((cause) => /CERT|SIGNATURE|ISSUER/.test(errorCode(cause) ?? ""));
}

/** The one who answers speaks plain HTTP, or can't prove who it is. */
function isTlsFailure(error: unknown): boolean {
  return (
    isUntrusted(error) || causesOf(error).some((cause) => /^(EPROTO|ERR_SSL)/.test(errorCode(cause) ?? ""))
  );
}

function discoveryRefused({ status, statusText }: Response): ApiError {
  const reason = `${status} ${statusText || "HTTP error"}`;
  return new ApiError(502, DISCOVERY_FAILED, `TideWell workspace discovery failed (${reason})`);
}

/** The one in the wanted directory; without a directory the active one, else the first. */
export function selectTidewellWorkspaceForConnection(answer: unknown, directory?: string): JsonRecord | null {
  if (!isRecord(answer)) return null;
  const list = Array.isArray(answer.items) ? answer.items : answer.workspaces;
  const candidates = (Array.isArray(list) ? list : []).filter(isRecord);
  const wanted = comparablePath(directory);
  if (wanted) {
    const directoriesOf = ({ directory, path, opencode }: JsonRecord) => [
      directory,
      path,
      isRecord(opencode) ? opencode.directory : undefined,
    ];
    return (
      candidates.find((item) => directoriesOf(item).some((text) => comparablePath(text) === wanted)) ?? null
    );
  }
  const activeId = nonBlank(answer.activeId);
  const active = activeId && candidates.find(({ id }) => nonBlank(id) === activeId);
  return active || candidates[0] || null;
}

export function tidewellWorkspaceDisplayName(workspace: JsonRecord): string | undefined {
  const { displayName, tidewellWorkspaceName, name, id } = workspace;
  return nonBlank(displayName) ?? nonBlank(tidewellWorkspaceName) ?? nonBlank(name) ?? nonBlank(id);
}

/** Folders of the same path have one id on all computers, so it takes the other server's address as well. */
export function tidewellRemoteWorkspaceId(hostUrl: string, workspaceId?: string): string {
  const id = nonBlank(workspaceId) ?? parseTidewellWorkspaceIdFromUrl(hostUrl);
  if (!id) return workspaceIdForRemote(hostUrl);
  return workspaceIdForTidewell(stripTidewellWorkspaceMount(hostUrl) ?? hostUrl, id);
}

const MOUNT_IN_TEXT = /\/(?:workspace|w)\/([^/?#]+)/;

/** The id behind "/workspace/" or "/w/" in a person's URL. */
export function parseTidewellWorkspaceIdFromUrl(input?: string | null): string | null {
  const text = input?.trim();
  if (!text) return null;
  const url = parseUrl(text);
  if (url) {
    const { id } = mountOf(url);
    if (id === undefined) return null;
    const decoded = decode(id);
    if (decoded !== undefined) return decoded;
  }
  const id = MOUNT_IN_TEXT.exec(text)?.[1];
  return id === undefined ? null : (decode(id) ?? id);
}

/** The other server's own address, without the workspace. */
export function stripTidewellWorkspaceMount(input?: string | null): string | null {
  const text = input?.trim();
  if (!text) return null;
  const url = parseUrl(text);
  if (url) {
    const { before, id } = mountOf(url);
    if (id !== undefined) url.pathname = before;
    return withoutTrailingSlashes(url.href);
  }
  const mount = MOUNT_IN_TEXT.exec(text);
  return withoutTrailingSlashes(mount ? text.slice(0, mount.index) : text) || text;
}

/** The workspace's id, as it stands there, and the path before its mount. */
function mountOf({ pathname }: URL): { before: string; id: string | undefined } {
  const segments = pathname.split("/").filter(Boolean);
  const at = segments.indexOf(segments.includes("workspace") ? "workspace" : "w");
  if (at < 0) return { before: pathname, id: undefined };
  return { before: `/${segments.slice(0, at).join("/")}`, id: segments[at + 1] };
}

function comparablePath(value: unknown): string {
  return typeof value === "string" ? withoutTrailingSlashes(value.trim().replaceAll("\\", "/")) : "";
}

function decode(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}
