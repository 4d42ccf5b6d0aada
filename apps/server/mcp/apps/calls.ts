// Sends a tool call from an App's page to the server of that page, and to no other. Clients depend on the order of the
// checks.

import { ErrorCode, McpError } from "@modelcontextprotocol/sdk/types.js";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { McpAppHostError } from "../../platform/model/mcp-app-host-error.ts";
import { OversizedAnswerError, type RemoteClient, withRemoteClient } from "./connection.ts";
import { providerErrorExcerpt } from "./connection-failure.ts";
import { resourcePresentationMeta } from "./document.ts";
import { type AppHostInput, refusal } from "./host.ts";
import {
  launchFingerprint,
  liveLaunches,
  type McpAppLaunchLease,
  mcpAppResourceDigest,
  releaseMcpAppLaunch,
} from "./leases.ts";
import { assertNotDenied, readHtmlResource } from "./resolution.ts";
import { configuredServers, privateConnectMcpConfig } from "./servers.ts";
import { listTools, type McpTool, toolRequiresApproval, toolUiResourceUri, toolVisibility } from "./tools.ts";

/**
 * `launchId` picks the lease, and the fields that describe the launch must then equal the lease's
 * own. `name` and `arguments` are free, but the tool must pass the checks against the server's
 * present list.
 */
export interface McpAppToolCallRequest extends AppHostInput {
  launchId?: string;
  /** The conversation; null for a dashboard view. A call without this member matches no lease. */
  sessionId?: string | null;
  /**
   * Counts as "v1" when left out, so a call for a launch of the second engine must name it.
   */
  engine?: EngineKind;
  serverName: string;
  /**
   * May differ from the tool that opened the page, except in a refresh.
   */
  name: string;
  resourceUri: string;
  arguments?: JsonRecord;
  /** True if the user has agreed to exactly this call. */
  approved?: boolean;
  /** Makes the call a refresh. It happens only if the page is still the one that was opened. */
  expectedResourceDigest?: string;
  /** Throws when the App may no longer act in the conversation. */
  assertSessionActive?: () => Promise<void>;
}

/** A request with the lease that it names. */
interface LeasedCall {
  request: McpAppToolCallRequest;
  launchId: string;
  lease: McpAppLaunchLease;
}

/**
 * Measured on the result's JSON text in UTF-8, not in characters: 600,000 letters "é" take
 * 1,200,000 bytes and exceed the 1,048,576 allowed.
 */
const MAX_RESULT_BYTES = 1024 * 1024;
const LATE =
  "The MCP tool has not answered in time. It may have done its work all the same: look before you repeat it.";

/** Calls the tool. Returns the server's result unchanged. */
export async function callMcpAppTool(request: McpAppToolCallRequest): Promise<JsonRecord> {
  // Needs no server, so a call with a dead lease is refused before anything is sent. It also comes
  // before the digest check: if both are wrong, the caller sees the lease's refusal.
  const call = leasedCall(request);
  const { expectedResourceDigest } = request;
  // Upper case is accepted here because `checkPage` lowers it before comparing. A malformed digest
  // leaves the lease in force, unlike one that doesn't match.
  if (expectedResourceDigest !== undefined && !/^[0-9a-f]{64}$/i.test(expectedResourceDigest)) {
    throw refusal("invalid_resource_digest", "expectedResourceDigest must be a SHA-256 hex digest.");
  }
  const config = await currentConfig(call);
  return withRemoteClient(config, async (client) => {
    const tools = await listTools(client);
    const launchTool = requireLaunchTool(call, tools);
    await checkPage(client, call, launchTool);
    // Denying the launch tool stops every call from its page, even a call of another tool that is
    // itself allowed.
    await assertNotDenied(
      request,
      launchTool,
      "The originating App tool is denied. Reopen it after reviewing the workspace tool policy.",
    );
    const tool = requireRequestedTool(request, tools);
    await assertNotDenied(request, tool, "This same-server MCP tool is denied by the workspace tool policy.");
    // Stands before the approval check, so nobody is asked to approve a call for a conversation
    // that has ended.
    await assertConversationActive(call);
    if (toolRequiresApproval(tool) && request.approved !== true) {
      throw refusal(
        "tool_requires_approval",
        "This MCP App tool requires user approval before TideWell can call it.",
      );
    }
    // Check again after the waits above. There must be no wait between `assertLive` and the call.
    await currentConfig(call);
    // `currentConfig` ends with the same check, but awaiting it gives other code a turn before
    // this line runs.
    assertLive(call);
    return dispatch(client, request);
  });
}

function leasedCall(request: McpAppToolCallRequest): LeasedCall {
  const { launchId, serverConfig } = request;
  if (!launchId) {
    throw refusal(
      "missing_launch_context",
      "This App has no live launch context. Update TideWell and reopen the App before using its actions.",
    );
  }
  const lease = liveLaunches(serverConfig).get(launchId);
  if (!lease) throw staleLaunch();
  // Keeps the lease object itself, which lets later checks notice if the id has since been given
  // to another lease.
  const call = { request, launchId, lease };
  assertLive(call);
  return call;
}

/**
 * Compares the stored lease by identity, then the request's fields with it. It must stay
 * synchronous, as `callMcpAppTool` relies on nothing happening between this check and the sending.
 */
function assertLive({ request, launchId, lease }: LeasedCall): void {
  const { engine = "v1" } = request;
  const isLive =
    liveLaunches(request.serverConfig).get(launchId) === lease &&
    request.workspaceId === lease.workspaceId &&
    request.workspaceRoot === lease.workspaceRoot &&
    request.sessionId === lease.sessionId &&
    request.serverName === lease.serverName &&
    engine === lease.engine &&
    request.resourceUri === lease.resourceUri;
  if (!isLive) throw staleLaunch();
}

/**
 * Returns the server's present entry. An entry that was changed since the launch ends the lease, even if it was changed
 * back.
 */
async function currentConfig(call: LeasedCall): Promise<unknown> {
  const { request, lease } = call;
  const config = await findConfig(request);
  if ((await launchFingerprint(request, request.serverName, config)) !== lease.fingerprint) {
    // Without this, restoring the old entry would make the fingerprint match again and revive the
    // launch.
    release(call);
    throw staleLaunch();
  }
  // The lease may have ended during the two waits above.
  assertLive(call);
  return config;
}

async function findConfig(request: McpAppToolCallRequest): Promise<JsonRecord> {
  const { serverName, connections } = request;
  const server = serverName.startsWith(connections.hostNamePrefix)
    ? await privateConnectMcpConfig(request, { serverName })
    : (await configuredServers(request)).find(({ name }) => name === serverName);
  const config = server?.config;
  // An entry without `enabled` counts as enabled. A missing or disabled server is refused without
  // releasing the lease, so the same launch can work again once the unchanged entry is back.
  if (isRecord(config) && config.enabled !== false) return config;
  throw refusal(
    "server_unavailable",
    "The originating MCP server is not available to this workspace. Reopen the App after restoring the connection.",
  );
}

/** Finds the tool that showed the page. It must still exist and show the page, whichever tool is called now. */
function requireLaunchTool({ lease }: LeasedCall, tools: McpTool[]): McpTool {
  const tool = tools.find(({ name }) => name === lease.toolName);
  if (tool && toolVisibility(tool, "app") && toolUiResourceUri(tool) === lease.resourceUri) return tool;
  throw staleLaunch();
}

/**
 * An ordinary call needs only that the page can still be read, and its content may have changed. A
 * refresh also needs the content to be the same as at launch.
 */
async function checkPage(client: RemoteClient, call: LeasedCall, launchTool: McpTool): Promise<void> {
  const { request, lease } = call;
  const { expectedResourceDigest: expected } = request;
  const read = () =>
    readHtmlResource(
      client,
      lease.resourceUri,
      "The original App resource is no longer available. Reopen the App before using its actions.",
    );
  if (expected === undefined) {
    await read();
    return;
  }
  // Stays outside the `try`, so a refresh of the wrong kind is refused but keeps its lease. Any
  // failure inside, even a failed read, ends it.
  assertMayRefresh(call, launchTool);
  try {
    const { html, meta } = await read();
    const digest = mcpAppResourceDigest({ html, ...resourcePresentationMeta(meta) });
    // The caller's digest, the launch's and the present page's must all agree. If the page went
    // from A to B, sending A fails on the second comparison and sending B on the first.
    if (expected.toLowerCase() !== lease.resourceDigest || digest !== lease.resourceDigest) {
      throw refusal(
        "mcp_app_resource_changed",
        "The App resource changed. TideWell stopped the refresh before calling the tool. Reload the App before refreshing again.",
      );
    }
  } catch (error) {
    release(call);
    throw error;
  }
}

function assertMayRefresh({ request, lease }: LeasedCall, launchTool: McpTool): void {
  // Since `name` must be the launch tool's, checking that tool for approval also covers the tool
  // to be called. A request marked as approved is refused too, so approval can't open this path.
  const mayRefresh =
    lease.resourceDigest !== undefined &&
    lease.sessionId === null &&
    request.name === lease.toolName &&
    request.approved !== true &&
    !toolRequiresApproval(launchTool);
  if (mayRefresh) return;
  throw refusal(
    "mcp_app_refresh_denied",
    "Guarded refresh requires the original read-only dashboard tool without approval.",
  );
}

function requireRequestedTool({ name, resourceUri }: McpAppToolCallRequest, tools: McpTool[]): McpTool {
  const tool = tools.find((each) => each.name === name);
  if (!tool) throw refusal("tool_not_found", "The requested same-server MCP tool was not found.");
  if (!toolVisibility(tool, "app")) {
    throw refusal("tool_not_visible", "The requested MCP tool is not visible to apps.");
  }
  const bound = toolUiResourceUri(tool);
  if (bound !== undefined && bound !== resourceUri) {
    throw refusal(
      "tool_resource_mismatch",
      "The requested MCP tool is bound to a different MCP App resource.",
    );
  }
  return tool;
}

async function assertConversationActive({ request, lease }: LeasedCall): Promise<void> {
  // A conversation's lease is refused if the caller gives no way to check it. A dashboard's lease
  // passes without one, but a given check still runs.
  if (lease.sessionId !== null && !request.assertSessionActive) {
    throw refusal(
      "inactive_session",
      "The original conversation cannot be verified. Reopen it before using App actions.",
    );
  }
  await request.assertSessionActive?.();
}

async function dispatch(client: RemoteClient, request: McpAppToolCallRequest): Promise<JsonRecord> {
  const { name, arguments: input = {} } = request;
  const result = await client.request("tools/call", { name, arguments: input }).catch((error) => {
    if (error instanceof OversizedAnswerError) throw resultTooLarge();
    const isLate = error instanceof McpError && error.code === ErrorCode.RequestTimeout;
    // A timeout doesn't show whether the tool ran, so it gets the text that warns against
    // repeating. If no excerpt can be had from another error, the general text is used.
    const reason = isLate ? LATE : providerErrorExcerpt(error);
    throw refusal("tool_call_failed", reason ?? "The MCP App tool call failed.");
  });
  // The tool has already run by now, so only its result is withheld. Answers that the client
  // itself finds too large end in the same refusal above.
  if (Buffer.byteLength(JSON.stringify(result)) > MAX_RESULT_BYTES) throw resultTooLarge();
  return result;
}

function release({ request, launchId }: LeasedCall): void {
  releaseMcpAppLaunch(request.serverConfig, request.workspaceId, launchId);
}

/**
 * Unknown, ended and mismatched launches all get this one answer, so a caller can't tell which
 * check failed. It only builds the error, and the callers throw it.
 */
function staleLaunch(): McpAppHostError {
  return refusal(
    "stale_launch_context",
    "This App launch has expired, closed, or changed. Reopen the App in its original conversation before trying again.",
  );
}

function resultTooLarge(): McpAppHostError {
  return refusal("result_too_large", "The MCP App tool result exceeds the 1 MiB host limit.");
}
