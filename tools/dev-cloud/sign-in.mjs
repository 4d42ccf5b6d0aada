// Signs a running server in or out, as the app's page would: hands over the organisation's session and cloud entry, or
// removes them. Routes that the server lacks are named and skipped.
import { setTimeout } from "node:timers/promises";

const ATTEMPTS = 5;

export async function signIn(server, cloud) {
  const { session, cloud: entry } = await read(`${cloud}/handover`);
  const workspaces = await listWorkspaces(server);
  await tell(server, "PUT", "/orvik-session", session);
  for (const id of workspaces) {
    const addition = tell(server, "POST", `/workspace/${id}/mcp/tidewell-cloud/reconcile`, entry);
    await Promise.all([addition, allow(server, id, "Add MCP tidewell-cloud", addition)]);
  }
}

export async function signOut(server) {
  for (const id of await listWorkspaces(server)) {
    const removal = tell(server, "DELETE", `/workspace/${id}/mcp/tidewell-cloud`);
    await Promise.all([removal, allow(server, id, "Remove MCP tidewell-cloud", removal)]);
  }
  await tell(server, "DELETE", "/orvik-session");
}

/** Approves the change, which may wait for the host. The person who signs in or out here has the host's token. */
async function allow(server, workspaceId, summary, change) {
  let isOver = false;
  const over = change.finally(() => {
    isOver = true;
  });
  while (!isOver) {
    await Promise.race([over, setTimeout(100)]);
    if (isOver) return;
    const waiting = await read(new URL("/approvals", server), credentials()).catch(() => undefined);
    const request = waiting?.items.find(
      (item) => item.workspaceId === workspaceId && item.summary === summary,
    );
    if (request) await tell(server, "POST", `/approvals/${request.id}`, { reply: "allow" });
  }
}

async function listWorkspaces(server) {
  const { items } = await read(new URL("/workspaces", server), credentials());
  return items.map(({ id }) => id);
}

/** @returns {Promise<{ session: unknown, cloud: unknown, items: { id: string, workspaceId?: string, summary?: string }[] }>} as much of it as the place has */
async function read(url, headers) {
  const response = await fetch(url, { headers }).catch(() => undefined);
  if (response?.status === 401)
    throw new Error("Set TIDEWELL_TOKEN and TIDEWELL_HOST_TOKEN to the tokens that the server has printed.");
  if (!response?.ok)
    throw new Error(`${url} ${response ? `answers ${response.status}` : "cannot be reached"}`);
  return JSON.parse(await response.text());
}

/**
 * Sends one step. A failure doesn't stop the further steps. If the server says that it may pass, the step is tried
 * again: the engine may just be restarting with the keys of the new session.
 */
async function tell(server, method, path, body, attempts = ATTEMPTS) {
  const headers = { ...credentials(), ...(body && { "content-type": "application/json" }) };
  const response = await fetch(new URL(path, server), { method, headers, body: JSON.stringify(body) });
  const text = await response.text();
  if (response.status === 404) return console.log(`skipped, not offered: ${method} ${path}`);
  // A health report has the status 200 even if it reports a failure.
  const reported = text.startsWith("{") ? JSON.parse(text).firstFailure : undefined;
  if (reported?.retryable && attempts > 1) return tell(server, method, path, body, attempts - 1);
  const failure = response.ok ? reported?.message : `${response.status} ${text}`;
  if (failure) process.exitCode = 1;
  console.log(failure ? `failed: ${method} ${path}: ${failure}` : `done: ${method} ${path}`);
}

function credentials() {
  const { TIDEWELL_TOKEN: token = "", TIDEWELL_HOST_TOKEN: hostToken = "" } = process.env;
  return { authorization: `Bearer ${token}`, "x-tidewell-host-token": hostToken };
}
