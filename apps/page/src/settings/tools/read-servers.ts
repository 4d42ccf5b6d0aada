// Reads the MCP servers of a workspace, each with one word for its state.
import type { SettingsClient } from "../../server/settings-client.ts";
import { isRecord, list, record, text, texts } from "../../server/values.ts";
import { explainServerError, isRefusal } from "./mcp-words.ts";

export interface McpServer {
  name: string;
  /** The organisation's name for this connection, or empty for other servers. */
  title: string;
  /** Address or command line of the server. */
  place: string;
  isEnabled: boolean;
  /** Set if the entry was written into a file by hand. It can be changed and removed only there. */
  isFromFile: boolean;
  /** Whether this server keeps the sign-in, and not the engine. */
  isManaged: boolean;
  /** Whether there is a sign-in that can be ended. */
  isSignedIn: boolean;
  /** Whether the engine's sign-in under this name is that of other workspaces, so that this one needs its own. */
  signsInApart: boolean;
  state: keyof typeof STATES;
  error: string;
}

export const STATES = {
  connected: "Connected",
  connecting: "Waiting for your sign-in",
  pending: "Connecting",
  disabled: "Switched off",
  denied: "Its tools are denied by a rule",
  needs_auth: "Needs a sign-in",
  reconnect_required: "Needs a new sign-in",
  needs_client_registration: "Needs a client id from its maker",
  closed: "Its sign-in can't be opened",
  failed: "Can't be reached",
} as const;

const REASONS = new Map([
  [
    "closed",
    "It lies in this computer's password store, which is closed or missing. Open it, and this server works again.",
  ],
  ["older", "Only the engine can sign in to this server. Remove it, and add it again."],
  [
    "apart",
    "Another folder has a server of this name. Here you sign in with an account for this folder alone.",
  ],
]);

/**
 * Longest wait for the engine. It says nothing while one of its own servers is starting, and the list is then shown
 * without it.
 */
const STATUS_MS = 1500;

export async function readServers(server: Pick<SettingsClient, "read">, base: string): Promise<McpServer[]> {
  const late = new Promise((done) => setTimeout(done, STATUS_MS, {}));
  const [listed, statuses] = await Promise.all([
    server.read(`${base}/mcp`),
    // Show the list even if the engine can't be asked.
    Promise.race([server.read(`${base}/opencode/mcp`).catch(() => ({})), late]),
  ]);
  const { items, others, engineSync, managedOAuthState } = record(listed);
  const isClosed = record(managedOAuthState).available === false;
  // The engine tells no status of entries that it has refused, so add them.
  const refused = list(record(engineSync).failures)
    .map(record)
    .filter(({ status }) => status === 400)
    .map(({ name }) => [text(name), { status: "failed", error: "The engine doesn't accept its settings." }]);
  const known = { ...record(statuses), ...Object.fromEntries(refused) };
  return [...list(items), ...list(others)].map((item) => readServer(record(item), known, isClosed));
}

/** Reads one server. `isClosed` means that the store of managed sign-ins can't be opened. */
function readServer(
  item: Record<string, unknown>,
  statuses: Record<string, unknown>,
  isClosed: boolean,
): McpServer {
  const name = text(item.name);
  const config = record(item.config);
  const managed = isRecord(item.managedOAuth) ? item.managedOAuth : undefined;
  const status = record(Object.hasOwn(statuses, name) ? statuses[name] : item.engine);
  const isEnabled = config.enabled !== false && managed?.enabled !== false;
  const signIn = managed && (isClosed ? "closed" : managed.status !== "connected" && text(managed.status));
  // The engine calls a server "disabled" until it has started.
  const told = status.status === "disabled" ? "pending" : text(status.status).replaceAll("-", "_");
  const failure = text(managed?.lastError) || text(status.error);
  const signsInApart = item.signsInApart === true;
  const live = signsInApart && told === "failed" && isRefusal(text(status.error)) ? "needs_auth" : told;
  const isOlder = signIn === "reconnect_required" && /\/sse\/?$/.test(text(managed?.serverUrl));
  const isFromFile = item.source !== "config.remote" && !managed;
  const word = !isEnabled ? "disabled" : item.hasNoTools ? "denied" : signIn || live;
  return {
    name,
    title: text(item.title),
    place: text(managed?.serverUrl) || text(config.url) || texts(config.command).join(" "),
    isEnabled,
    isFromFile,
    isManaged: managed !== undefined,
    isSignedIn: managed ? managed.status === "connected" : item.signedIn === true,
    signsInApart,
    state: isState(word) ? word : "pending",
    error:
      REASONS.get(isOlder ? "older" : word === "needs_auth" && signsInApart ? "apart" : word) ??
      (failure || told === "failed" ? explainServerError(failure, config.type === "local") : ""),
  };
}

function isState(word: string): word is keyof typeof STATES {
  return Object.hasOwn(STATES, word);
}
