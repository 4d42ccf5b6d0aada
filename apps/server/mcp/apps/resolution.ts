// Opens an App: finds its server and the tool that shows it, as the server defines both now, and reads the page. No
// tool is called.
import { McpAppHostError } from "../../platform/model/mcp-app-host-error.ts";
import type { McpListItem } from "../entries/listing.ts";
import { diagnoseMcpToolDenies } from "../entries/tool-denies.ts";
import { projectedMcpToolName, projectedNamePiece } from "../entries/tool-names.ts";
import { OversizedAnswerError, type RemoteClient, remoteUrl, withRemoteClient } from "./connection.ts";
import { findHtmlResource, type HtmlResource, resourcePresentationMeta, tooLarge } from "./document.ts";
import { type NamedServer, refusal } from "./host.ts";
import { bindLaunch, type LaunchInput, launchFingerprint, type McpAppDescriptor } from "./leases.ts";
import { configuredServers, privateConnectMcpConfig } from "./servers.ts";
import { invalidResourceUri, listTools, type McpTool, toolUiResourceUri, toolVisibility } from "./tools.ts";

export interface LaunchReference {
  toolName: string;
  resourceUri: string;
}

/**
 * The tool stays beside the descriptor because `bindLaunch` needs the whole definition, while the
 * descriptor holds only its name.
 */
interface Found {
  descriptor: McpAppDescriptor;
  tool: McpTool;
}

/**
 * The fingerprint is taken from the input and the server's configuration before the server is
 * contacted.
 */
interface Match extends Found {
  fingerprint: string;
}

const PROJECTED_NAME = /^[A-Za-z0-9_-]{1,256}$/;
const CONNECTION_ID = /^[A-Za-z0-9_-]{1,160}$/;
/**
 * Looser than the engine's ids, as this is the server's own name. "files/read.v2" passes here but
 * not in PROJECTED_NAME.
 */
const TOOL_NAME = /^\S{1,256}$/;
const MAX_URI_CHARS = 2048;

/**
 * Opens an App by the id under which the engine offers its tool. Returns null if no configured server has an App for
 * this id.
 */
export async function resolveMcpAppResource(
  input: LaunchInput & { projectedToolName: string },
): Promise<McpAppDescriptor | null> {
  const { projectedToolName } = input;
  // Comes first, so that a malformed id is refused before any server is contacted.
  assertProjectedName(projectedToolName);
  const matches: Match[] = [];
  /**
   * True if another server has a tool of the same id without an App. The App must then not open, as the result may come
   * from that tool.
   */
  let isPlain = false;
  let firstFailure: McpAppHostError | undefined;
  for (const server of await candidates(input, projectedToolName)) {
    // Stands outside the `try`, so a failure here ends the whole search and isn't put aside like
    // that of an unreachable server.
    const fingerprint = await launchFingerprint(input, server.serverName, server.config);
    try {
      const found = await withRemoteClient(server.config, (client) =>
        findProjected(client, server.serverName, input),
      );
      // The search goes on after a plain tool. Two Apps are therefore still reported as ambiguous,
      // even if a third server has the tool without one.
      if (found === "plain") isPlain = true;
      else if (found) matches.push({ ...found, fingerprint });
    } catch (failure) {
      // Both the original and the wrapped failure are needed. A failure that is no McpAppHostError
      // gets a general code and is only remembered, while a refusal such as a denied tool ends the
      // search at once.
      const error = hostError(failure);
      // Go on if this server can't be reached, as another one may have the tool.
      if (failure instanceof McpAppHostError && error.code !== "mcp_unreachable") throw error;
      firstFailure ??= error;
    }
  }
  const ambiguous = "More than one configured MCP App matches this projected tool name.";
  const match = onlyMatch(matches, ambiguous);
  // One match is enough, even if another server failed. The first failure is thrown only if no App
  // was found, so that null means that each candidate was asked and none had an App.
  if (match) return isPlain ? null : bind(input, match);
  if (firstFailure) throw firstFailure;
  return null;
}

/** Opens an App of the organisation's connections. The details of the launch must match the server's present ones. */
export async function resolveConnectMcpAppResource(
  input: LaunchInput & { launch: LaunchReference & { connectionId: string } },
): Promise<McpAppDescriptor> {
  // Splits off the connection's id, which selects the server. The rest is the reference that the
  // server's tools must confirm.
  const { connectionId, ...launch } = input.launch;
  if (!CONNECTION_ID.test(connectionId)) {
    throw refusal("invalid_launch_reference", "The MCP App connection reference is invalid.");
  }
  assertReference(launch);
  // An unknown connection and one without a remote URL get the same refusal.
  const server = await privateConnectMcpConfig(input, { connectionId });
  if (!server || !remoteUrl(server.config)) {
    throw refusal(
      "server_unavailable",
      "The originating Connect MCP server is not available to this workspace.",
    );
  }
  const { serverName, config } = server;
  const fingerprint = await launchFingerprint(input, serverName, config);
  const found = await withRemoteClient(config, async (client) =>
    openLaunch(client, await listTools(client), { ...input, serverName, launch, words: CONNECTION }),
  );
  return bind(input, { ...found, fingerprint });
}

/** Opens an App that a tool of a configured server names. The App must belong to the same server. */
export async function resolveSameServerMcpAppResource(
  input: LaunchInput & { projectedToolName: string; launch: LaunchReference },
): Promise<McpAppDescriptor> {
  const { projectedToolName, launch } = input;
  assertProjectedName(projectedToolName);
  assertReference(launch);
  const matches: Match[] = [];
  // Unlike in `resolveMcpAppResource`, no failure is put aside: if one candidate can't be read,
  // the call fails.
  for (const { serverName, config } of await candidates(input, projectedToolName)) {
    const fingerprint = await launchFingerprint(input, serverName, config);
    const found = await withRemoteClient(config, async (client) => {
      const tools = await listTools(client);
      // The tool that produced the launch decides which server is meant. The App's tool is then
      // looked up in the same list, so a launch can't reach an App of another server.
      const gateway = projectedTool(tools, serverName, projectedToolName);
      // Without the gateway tool the search moves on to the next server. With it, a launch that
      // doesn't fit makes `openLaunch` throw, and no further server is tried.
      if (!gateway || !toolVisibility(gateway, "model")) return undefined;
      return openLaunch(client, tools, { ...input, serverName, launch, words: SAME_SERVER });
    });
    if (found) matches.push({ ...found, fingerprint });
  }
  const ambiguous = "More than one configured MCP server matches this capability gateway launch.";
  const match = onlyMatch(matches, ambiguous);
  if (match) return bind(input, match);
  throw refusal("server_unavailable", "The MCP server that produced this App launch is unavailable.");
}

/** Returns the configured servers whose name may be the beginning of the tool's id. */
async function candidates(input: LaunchInput, projectedToolName: string): Promise<NamedServer[]> {
  // The beginning alone doesn't settle the server: the pieces "a" and "a_b" both fit the id
  // "a_b_c". The callers therefore compare the full ids of the listed tools. Servers without a
  // remote URL are left out.
  const isCandidate = ({ name, config }: McpListItem) =>
    remoteUrl(config) !== undefined && projectedToolName.startsWith(`${projectedNamePiece(name)}_`);
  const servers = await configuredServers(input);
  return servers.filter(isCandidate).map(({ name, config }) => ({ serverName: name, config }));
}

/**
 * Undefined means that the server offers the model no tool of this id, and "plain" that it has the
 * tool but no App for it. The caller must tell them apart, since only a plain tool keeps another
 * server's App from opening.
 */
async function findProjected(
  client: RemoteClient,
  serverName: string,
  { workspaceRoot, projectedToolName }: LaunchInput & { projectedToolName: string },
): Promise<Found | "plain" | undefined> {
  const tool = projectedTool(await listTools(client), serverName, projectedToolName);
  if (!tool || !toolVisibility(tool, "model")) return undefined;
  const resourceUri = toolUiResourceUri(tool);
  if (resourceUri === undefined) return "plain";
  // The policy is checked before the page is read, so nothing is loaded for a denied tool.
  await assertNotDenied({ workspaceRoot, serverName }, tool);
  return describe(client, { serverName, tool, resourceUri, unreadable: UNREADABLE });
}

const UNREADABLE =
  "The current MCP App tool definition advertises a resource that resources/read could not load.";
/**
 * The words that differ between the two kinds of launch. `kind` is put into the refusals, as in
 * "The originating MCP App tool is no longer advertised."
 */
const CONNECTION = { kind: "originating", unreadable: UNREADABLE };
const SAME_SERVER = {
  kind: "same-server",
  unreadable: "The MCP App resource could not be loaded from its same-server provider.",
};

interface OpenedLaunch {
  workspaceRoot: string;
  serverName: string;
  launch: LaunchReference;
  words: typeof CONNECTION;
}

/**
 * Checks a launch against the listed tools, then reads the page. Each check has its own refusal
 * code, so the order decides what is reported if several fail: missing, not visible, other
 * resource, denied.
 */
async function openLaunch(
  client: RemoteClient,
  tools: McpTool[],
  { workspaceRoot, serverName, launch, words }: OpenedLaunch,
): Promise<Found> {
  const { kind, unreadable } = words;
  const tool = tools.find(({ name }) => name === launch.toolName);
  if (!tool) throw refusal("tool_not_found", `The ${kind} MCP App tool is no longer advertised.`);
  // Asks for visibility to apps, not to the model, since the launch names this tool and the model
  // hasn't called it by its id.
  if (!toolVisibility(tool, "app")) {
    throw refusal("tool_not_visible", `The ${kind} MCP App tool is not visible to apps.`);
  }
  const resourceUri = toolUiResourceUri(tool);
  // Also refuses a tool that has no App any more, as undefined never equals the reference's text.
  // After this, the address is known to be a string.
  if (resourceUri !== launch.resourceUri) {
    const message = `The ${kind} MCP App tool now advertises a different resource.`;
    throw refusal("tool_resource_mismatch", message);
  }
  await assertNotDenied({ workspaceRoot, serverName }, tool);
  return describe(client, { serverName, tool, resourceUri, unreadable });
}

interface LaunchTool {
  serverName: string;
  tool: McpTool;
  resourceUri: string;
  unreadable: string;
}

async function describe(
  client: RemoteClient,
  { serverName, tool, resourceUri, unreadable }: LaunchTool,
): Promise<Found> {
  const { html, meta } = await readHtmlResource(client, resourceUri, unreadable);
  const { csp, prefersBorder } = resourcePresentationMeta(meta);
  const descriptor = { serverName, toolName: tool.name, resourceUri, html, csp, prefersBorder };
  return { descriptor, tool };
}

export async function readHtmlResource(
  client: RemoteClient,
  uri: string,
  unreadable: string,
): Promise<HtmlResource> {
  // The `catch` covers the request alone. Refusals from `findHtmlResource` below keep their own
  // code and message.
  const answer = await client.request("resources/read", { uri }).catch((error) => {
    throw error instanceof OversizedAnswerError ? tooLarge() : refusal("resource_read_failed", unreadable);
  });
  return findHtmlResource(uri, answer);
}

export async function assertNotDenied(
  { workspaceRoot, serverName }: { workspaceRoot: string; serverName: string },
  { name }: McpTool,
  message = "This MCP App tool is denied by the workspace tool policy.",
): Promise<void> {
  // The policy is asked about the engine's id, not the server's own name for the tool.
  const id = projectedMcpToolName(serverName, name);
  const denies = await diagnoseMcpToolDenies(workspaceRoot, serverName, [id]);
  if (denies.length > 0) throw refusal("tool_denied", message);
}

/**
 * Projects each listed name and compares the results, as an id can't be split back into server and
 * tool with certainty. If two tools give the same id, the first one listed is taken.
 */
function projectedTool(tools: McpTool[], serverName: string, projectedToolName: string) {
  return tools.find(({ name }) => projectedMcpToolName(serverName, name) === projectedToolName);
}

/**
 * Returns undefined for an empty list, and leaves it to the caller whether that is an error.
 */
function onlyMatch(matches: Match[], ambiguous: string): Match | undefined {
  if (matches.length > 1) throw refusal("ambiguous_tool", ambiguous);
  return matches[0];
}

function bind(input: LaunchInput, { descriptor, fingerprint, tool }: Match): McpAppDescriptor {
  return bindLaunch(input, descriptor, fingerprint, tool);
}

/**
 * Keeps a host error as it is, so that its code survives. Anything else gets a general message
 * without the original text.
 */
function hostError(failure: unknown): McpAppHostError {
  if (failure instanceof McpAppHostError) return failure;
  return refusal("mcp_app_resolution_failed", "The MCP App resource could not be resolved.");
}

function assertProjectedName(name: string): void {
  if (!PROJECTED_NAME.test(name)) throw refusal("invalid_tool_name", "Projected MCP tool name is invalid.");
}

function assertReference({ toolName, resourceUri }: LaunchReference): void {
  if (!TOOL_NAME.test(toolName)) {
    throw refusal("invalid_launch_reference", "The MCP App tool reference is invalid.");
  }
  if (!resourceUri.startsWith("ui://") || resourceUri.length > MAX_URI_CHARS) throw invalidResourceUri();
}
