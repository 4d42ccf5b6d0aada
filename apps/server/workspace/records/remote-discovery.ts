// Finds the workspace on another server of this product from a person's connection details.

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

/**
 * Throws when the other server refuses the token, or the address can't be right. A server that doesn't answer is
 * accepted, as it may be switched off.
 */
export async function requireAcceptedToken(host: Omit<RemoteHost, "hostToken">): Promise<void> {
  const request = requestWorkspaceList({ ...host, hostToken: "" }, "manual");
  const response = await request.catch((error) => {
    if (isTlsFailure(error)) throw discoveryFailed(error);
  });
  await response?.body?.cancel();
  if (response?.status === 401) throw discoveryRefused(response);
}

/**
 * Returns the https address if a server redirects all plain HTTP requests there. If each request followed the redirect,
 * it would lose the login, and a write would become a read.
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
  // Don't follow redirects with the host token, as they would send it to any server.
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
  // Use the code if there is no message, as after several addresses were tried in vain.
  const told = errorMessage(reason) || errorCode(reason);
  const detail = isUntrusted(error) ? ` (untrusted certificate: ${told})` : "";
  return new ApiError(502, DISCOVERY_FAILED, `TideWell workspace discovery failed${detail}`, { error: told });
}

function isUntrusted(error: unknown): boolean {
  return causesOf(error).some((cause) => /CERT|SIGNATURE|ISSUER/.test(errorCode(cause) ?? ""));
}

/** Whether the server speaks plain HTTP, or can't prove its identity. */
function isTlsFailure(error: unknown): boolean {
  return (
    isUntrusted(error) || causesOf(error).some((cause) => /^(EPROTO|ERR_SSL)/.test(errorCode(cause) ?? ""))
  );
}

function discoveryRefused({ status, statusText }: Response): ApiError {
  const reason = `${status} ${statusText || "HTTP error"}`;
  return new ApiError(502, DISCOVERY_FAILED, `TideWell workspace discovery failed (${reason})`);
}

/** Returns the workspace in the wanted directory. Without a directory, returns the active one, else the first. */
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

/**
 * Returns the id of a remote workspace. It includes the other server's address, as folders with the same path have the
 * same id on all computers.
 */
export function tidewellRemoteWorkspaceId(hostUrl: string, workspaceId?: string): string {
  const id = nonBlank(workspaceId) ?? parseTidewellWorkspaceIdFromUrl(hostUrl);
  if (!id) return workspaceIdForRemote(hostUrl);
  return workspaceIdForTidewell(stripTidewellWorkspaceMount(hostUrl) ?? hostUrl, id);
}

const MOUNT_IN_TEXT = /\/(?:workspace|w)\/([^/?#]+)/;

/** Returns the id behind "/workspace/" or "/w/" in a person's URL. */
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

/** Returns the other server's own address, without the workspace. */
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

/** Returns the workspace's id, still encoded, and the path before its mount. */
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
