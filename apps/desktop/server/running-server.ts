// Calls the server that runs in this process, by the server's own routes.
import { resolve } from "node:path";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { ensurePlainObject, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { EmbeddedServerHandle } from "@tidewell/server/embedded.ts";
import { pathAsNamed, workspaceIdForPath } from "@tidewell/server/platform/model/workspace-records.ts";
import { prepareWorkspaceFolder } from "@tidewell/server/workspace/records/folder.ts";

const ANSWER_MS = 30_000;
const HEALTH_MS = 3000;

export async function callServer(
  { url, config }: EmbeddedServerHandle,
  method: string,
  path: string,
  body?: unknown,
): Promise<JsonRecord> {
  const response = await fetch(`${url}${path}`, {
    method,
    headers: {
      Authorization: `Bearer ${config.token}`,
      "X-TideWell-Host-Token": config.hostToken,
      ...(body !== undefined && { "Content-Type": "application/json" }),
    },
    body: JSON.stringify(body),
    signal: deadlineSignal(ANSWER_MS),
  });
  const answer = ensurePlainObject(await response.json().catch(() => undefined));
  if (response.ok) return answer;
  const failure = new Error(nonBlank(answer.message) ?? `The local server answered ${response.status}.`);
  throw Object.assign(failure, { code: nonBlank(answer.code) });
}

/** Tells whether the server answers, and whether its engine lives if the server runs one. */
export async function isHealthy({ url, managedOpencode }: EmbeddedServerHandle): Promise<boolean> {
  if (managedOpencode && !managedOpencode.isAlive()) return false;
  const health = fetch(`${url}/health`, { signal: deadlineSignal(HEALTH_MS) });
  return health.then(
    ({ ok }) => ok,
    () => false,
  );
}

/** Has all folders served, and makes the first one the active workspace. */
export async function serveWorkspaces(
  server: EmbeddedServerHandle,
  [root = "", ...others]: string[],
): Promise<void> {
  for (const folderPath of others) {
    if (workspaceIdOf(server, folderPath)) continue;
    // Prepare the folder first. It may lie on a drive that is not plugged in, and the server would take the empty
    // folder for a new workspace. A failure is only logged, as the active workspace doesn't depend on this one.
    const folder = { id: workspaceIdForPath(folderPath), path: folderPath };
    const serve = () => callServer(server, "POST", "/workspaces/local", { folderPath });
    await prepareWorkspaceFolder(server.config, folder)
      .then(serve)
      .catch((error) => console.warn(`[runtime] ${folderPath} is not served`, error));
  }
  const id = workspaceIdOf(server, root);
  if (id)
    await callServer(server, "POST", `/workspaces/${encodeURIComponent(id)}/activate`, { persist: true });
  else await callServer(server, "POST", "/workspaces/local", { folderPath: root });
}

export function workspaceIdOf(server: EmbeddedServerHandle, path: string): string | undefined {
  const folder = resolve(path);
  return localWorkspaces(server).find((workspace) => pathAsNamed(workspace) === folder)?.id;
}

/** Returns the folders of all workspaces, the active one first. */
export function servedPaths(server: EmbeddedServerHandle): string[] {
  return localWorkspaces(server).map(pathAsNamed);
}

export function localWorkspaces({ config }: EmbeddedServerHandle) {
  return config.workspaces.filter(({ workspaceType }) => workspaceType !== "remote");
}

/**
 * Issues a bearer token with the host's rights for the app's page, and revokes that of the last run. Returns null if
 * the server cannot issue any.
 */
export async function issueOwnerToken(server: EmbeddedServerHandle, label: string): Promise<string | null> {
  try {
    const { items } = await callServer(server, "GET", "/tokens");
    for (const item of Array.isArray(items) ? items : []) {
      const known = ensurePlainObject(item);
      if (known.label === label) await callServer(server, "DELETE", `/tokens/${known.id}`);
    }
    const { token } = await callServer(server, "POST", "/tokens", { scope: "owner", label });
    return nonBlank(token) ?? null;
  } catch (error) {
    console.warn("[runtime] no owner token", error);
    return null;
  }
}
