// An MCP App: the document that a server gives for one of its tools, and the requests that this document may make.
import { ask, Refusal, type ServerAddress } from "../server/request.ts";
import { isRecord, type JsonRecord, record, text } from "../server/values.ts";
import type { Consent } from "./consent.ts";

export interface McpApp {
  reference: AppReference;
  serverName: string;
  toolName: string;
  resourceUri: string;
  /** Names this opening of the App. */
  launchId: string;
  /** The permission by which the server lets the App act. It is replaced when it has run out. */
  lease: { id: string; place: AppPlace; endsAt: number };
  html: string;
  csp: unknown;
  /** Digest of the document. Present only if the tool may be called again to show what is new. */
  resourceDigest?: string;
}

export interface AppPlace {
  address: ServerAddress;
  workspaceId: string;
  /** Null outside of conversations. */
  conversationId: string | null;
}

/** Names the App by the agent's name for its tool, or as a tool of one of the organisation's connections. */
export type AppReference =
  { projectedToolName: string } | { launch: { connectionId: string; toolName: string; resourceUri: string } };

/** Functions of the page for an App. */
export interface AppHost {
  openLink(url: string): Promise<void>;
  consent: Consent;
}

interface ToolCall {
  name: unknown;
  arguments?: unknown;
  /** Set if the person has agreed to this call, or to all calls of this tool. */
  approved?: boolean;
  expectedResourceDigest?: string | undefined;
}

/**
 * Longer than the server waits for a tool. An App that is told of a failure too early would do the same thing twice.
 */
const TOOL_LIMIT_MS = 5 * 60_000;

/** How long the server lets an App act after its opening. */
const LEASE_MS = 30 * 60_000;

const post = ({ address, workspaceId }: AppPlace, action: string, body: unknown, limitMs?: number) =>
  ask(address, "POST", `/workspace/${encodeURIComponent(workspaceId)}/mcp-apps/${action}`, {
    body,
    ...(limitMs && { limitMs }),
  });

/** Opens the App of a tool. Returns undefined if the tool shows none. */
export async function openApp(place: AppPlace, reference: AppReference): Promise<McpApp | undefined> {
  const endsAt = Date.now() + LEASE_MS;
  const context = { sessionId: place.conversationId, readOnly: false };
  const { app } = record(await post(place, "resolve", { ...reference, context }));
  if (!isRecord(app)) return undefined;
  const { resourceDigest } = record(app.refresh);
  const launchId = text(app.launchId);
  return {
    reference,
    serverName: text(app.serverName),
    toolName: text(app.toolName),
    resourceUri: text(app.resourceUri),
    launchId,
    lease: { id: launchId, place, endsAt },
    html: text(app.html),
    csp: app.csp,
    ...(typeof resourceDigest === "string" && { resourceDigest }),
  };
}

export async function releaseApp({ lease }: McpApp): Promise<void> {
  await post(lease.place, "release", { launchId: lease.id });
}

export async function callTool(place: AppPlace, app: McpApp, call: ToolCall): Promise<unknown> {
  const { serverName, resourceUri, lease } = app;
  const { conversationId: sessionId } = place;
  const send = () => {
    const body = { serverName, resourceUri, launchId: app.lease.id, sessionId, ...call };
    return post(place, "call", body, TOOL_LIMIT_MS);
  };
  try {
    return await send();
  } catch (error) {
    // Another call may have renewed the lease meanwhile.
    if (!isStale(error) || (lease === app.lease && !(await renewLease(place, app)))) throw error;
    return send();
  }
}

export const isStale = (error: unknown) => error instanceof Refusal && error.code === "stale_launch_context";

/**
 * Renews a lease that has run out, or that our server has lost in a restart. Otherwise the person could not send what
 * they have written in the App. Returns false if there was another reason, or if the tool shows another App by now.
 */
async function renewLease(place: AppPlace, app: McpApp): Promise<boolean> {
  if (Date.now() < app.lease.endsAt && place === app.lease.place) return false;
  const now = await openApp(place, app.reference);
  const content = (of?: McpApp) => JSON.stringify([of?.serverName, of?.resourceUri, of?.html, of?.csp]);
  if (!now || content(now) !== content(app)) return false;
  app.lease = now.lease;
  return true;
}

/**
 * Returns the address of the App's frame. In the desktop's window, each App gets a host name of its own, and with it a
 * process of its own. So one that hangs doesn't hold up the others, and ends with its frame.
 */
export function sandboxUrl({ address }: AppPlace, { csp, launchId }: McpApp): URL {
  const query = new URLSearchParams({ csp: JSON.stringify(csp), hostOrigin: window.origin });
  const url = new URL(`${address.baseUrl}/mcp-apps/sandbox.html?${query}`);
  if (window.location.protocol === "file:" && url.hostname === "127.0.0.1")
    url.hostname = `${launchId}.localhost`;
  return url;
}

export const darkScheme = () => matchMedia("(prefers-color-scheme: dark)");
export const theme = () => (darkScheme().matches ? "dark" : "light");

const REFUSED = "The user has said no.";

/** Answers one request of an App. Fails with the text that the App is told. */
export async function answerApp(
  { method, params }: { method: string; params: JsonRecord },
  { place, app, host }: { place: AppPlace; app: McpApp; host: AppHost },
): Promise<unknown> {
  switch (method) {
    case "ui/initialize":
      return {
        protocolVersion: text(params.protocolVersion),
        hostInfo: { name: "Velmora", version: "1" },
        hostCapabilities: { openLinks: {}, serverTools: {} },
        hostContext: {
          theme: theme(),
          displayMode: "inline",
          availableDisplayModes: ["inline"],
          locale: navigator.language,
        },
      };
    case "ping":
      return {};
    case "ui/open-link":
      return openLink(text(params.url), host);
    case "tools/call":
      return useTool(params, place, app, host.consent);
    default:
      throw new Error("The app doesn't offer this.");
  }
}

/** Opens a page after a question to the person, as an address can carry away what the App has seen. */
async function openLink(given: string, host: AppHost): Promise<object> {
  if (!/^https?:\/\//i.test(given) || !URL.canParse(given)) {
    throw new Error("Only pages of the web can be opened.");
  }
  // Show the address as browsers read it: they ignore tabs and line breaks, which could split the host's name in the
  // question.
  const url = new URL(given).href;
  if (!(await host.consent.mayDo("open a page", url))) throw new Error(REFUSED);
  await host.openLink(url);
  return {};
}

async function useTool(params: JsonRecord, place: AppPlace, app: McpApp, consent: Consent): Promise<unknown> {
  const { arguments: input, _meta } = params;
  const name = text(params.name).trim();
  const call = (approved: boolean) => callTool(place, app, { name, arguments: input, approved });
  try {
    return await call(consent.isAllowed(name));
  } catch (error) {
    if (!(error instanceof Refusal && error.code === "tool_requires_approval")) throw error;
    const details = JSON.stringify(input ?? {}, null, 2);
    const isClicked = record(_meta)["tidewell/userInteraction"] === true;
    const answer = isClicked ? consent.mayDo(`use ${name}`, details) : consent.mayKeepUsing(name, details);
    if (!(await answer)) throw new Error(REFUSED);
    return call(true);
  }
}
