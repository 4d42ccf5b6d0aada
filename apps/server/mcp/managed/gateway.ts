// Serves the loopback MCP endpoint, through which the engine reaches a managed connection.
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { WebStandardStreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js";
import { CancelledNotificationSchema, ErrorCode } from "@modelcontextprotocol/sdk/types.js";
import { equalSecrets } from "@tidewell/base/digests.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { EnterpriseMcpClientError } from "@tidewell/enterprise-mcp-client";
import { bearerToken, readJsonBody } from "../../platform/http/http.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { isOfferedToModel } from "../apps/tools.ts";
import { markReconnectWhenCredentialIsGone } from "./connection-status.ts";
import { gatewayToken, localManagedMcpCallbackUrl, writeManagedRuntimeEntry } from "./gateway-entry.ts";
import { enterpriseClient, enterpriseConnection, enterpriseToolClient } from "./persistence.ts";
import { RunningCalls } from "./running-calls.ts";
import { requireConnection, withVaultRead } from "./vault.ts";

/** Requests that the engine may send, with their error messages. The provider's own messages are not passed on. */
const REQUESTS = {
  "tools/list": {
    reason: "Tool discovery failed",
    signedOut: "This MCP connection needs to be reconnected in TideWell.",
    failed: "This MCP tool catalog could not be loaded. Retry the request.",
  },
  "tools/call": {
    reason: "Tool execution failed",
    signedOut: "This MCP tool could not run. Reconnect it in TideWell and retry.",
    failed: "This MCP tool could not run. Review the tool input or provider response and retry.",
  },
} as const;

const LATE =
  "This MCP tool has not answered in time. It may have done its work all the same: look at that before you run it again.";

const workOf = perConfigState(() => new RunningCalls());

/**
 * Writes the engine's entries of managed connections, and returns those that have changed. Bearers and addresses are
 * new with each start. Call this also when a workspace or the vault's key becomes available later.
 */
export async function reconcileLocalManagedMcpRuntimeEntries(
  config: ServerConfig,
): Promise<{ workspaceId: string; name: string }[]> {
  const records = await withVaultRead(config, ({ connections }) => Object.values(connections));
  const known = new Set(config.workspaces.map(({ id }) => id));
  const changed = [];
  for (const { workspaceId, name, enabled } of records) {
    if (!known.has(workspaceId)) continue;
    const written = await writeManagedRuntimeEntry(config, workspaceId, name, enabled);
    if (written.changed) changed.push({ workspaceId, name });
  }
  return changed;
}

export async function handleLocalManagedMcpGateway(
  config: ServerConfig,
  request: Request,
  workspaceId: string,
  name: string,
): Promise<Response> {
  if (!authorizeLocalManagedMcpGateway(config, request, workspaceId, name)) {
    return Response.json({ error: "unauthorized" }, { status: 401 });
  }
  const { enabled } = await withVaultRead(config, (vault) => requireConnection(vault, workspaceId, name));
  if (!enabled) return Response.json({ error: "connection_disabled" }, { status: 503 });
  // Refuse DELETE and GET: the endpoint is stateless, so there is no session to end and no stream to open.
  if (request.method !== "POST") return new Response(null, { status: 405, headers: { allow: "POST" } });

  const message = await readJsonBody(request);
  const hasProgress = progressTokenOf(ensurePlainObject(message).params) !== undefined;
  const server = createGatewayServer(config, workspaceId, name, request.signal);
  const transport = new WebStandardStreamableHTTPServerTransport({
    enableJsonResponse: !hasProgress,
    enableDnsRebindingProtection: true,
    allowedHosts: [`127.0.0.1:${config.port}`, `localhost:${config.port}`],
  });
  await server.connect(transport);
  try {
    return await transport.handleRequest(request, { parsedBody: message });
  } finally {
    // A stream ends by itself, with the result.
    if (!hasProgress) await server.close();
  }
}

/** The engine waits longer for a tool that tells how far it is. It then wants to hear that under this token. */
function progressTokenOf(params: unknown): string | number | undefined {
  const { progressToken } = ensurePlainObject(ensurePlainObject(params)._meta);
  return typeof progressToken === "string" || typeof progressToken === "number" ? progressToken : undefined;
}

export function authorizeLocalManagedMcpGateway(
  config: ServerConfig,
  request: Request,
  workspaceId: string,
  name: string,
): boolean {
  const token = bearerToken(request);
  return token !== undefined && equalSecrets(token, gatewayToken(config, workspaceId, name));
}

function createGatewayServer(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  disconnected: AbortSignal,
): Server {
  const work = workOf(config);
  const keyOf = (id: unknown) => JSON.stringify([workspaceId, name, id]);
  const server = new Server(
    { name: `tidewell-local-${name}`, version: "1.0.0" },
    { capabilities: { tools: {} } },
  );
  // Find the call by its id, as the cancellation arrives with another HTTP request.
  server.setNotificationHandler(CancelledNotificationSchema, ({ params }) => {
    work.cancel(keyOf(params.requestId));
  });
  // Handle both methods here. With a handler for a single method, the library would check the results and drop members
  // that it doesn't know.
  server.fallbackRequestHandler = async ({ id, method, params }, { sendNotification }) => {
    if (method !== "tools/list" && method !== "tools/call") {
      throw new GatewayError("Method not found", ErrorCode.MethodNotFound);
    }
    const call = work.begin(keyOf(id), disconnected);
    try {
      const operation = {
        connection: await enterpriseConnection(config, workspaceId, name),
        redirectUri: localManagedMcpCallbackUrl(config),
        signal: call.signal,
      };
      if (method === "tools/list") {
        // Leave out tools that are not for the model, as the engine offers it every listed tool.
        const tools = await enterpriseClient().listTools(operation);
        return { tools: tools.filter(isOfferedToModel) };
      }
      const { name: toolName, arguments: input } = params ?? {};
      const progressToken = progressTokenOf(params);
      const tell = (progress: JsonRecord) => {
        const told = {
          method: "notifications/progress",
          params: { progress: 0, ...progress, progressToken },
        };
        sendNotification(told).catch(() => {});
      };
      return await enterpriseToolClient().callTool({
        ...operation,
        toolName: String(toolName),
        arguments: isRecord(input) ? input : {},
        ...(progressToken !== undefined && { onProgress: tell }),
      });
    } catch (error) {
      const { reason, signedOut, failed } = REQUESTS[method];
      const isSignedOut = await markReconnectWhenCredentialIsGone(config, workspaceId, name, error, reason);
      const isLate = method === "tools/call" && hasTimedOut(error);
      const told = isSignedOut ? signedOut : isLate ? LATE : failed;
      throw new GatewayError(told, ErrorCode.InternalError);
    } finally {
      call.end();
    }
  };
  return server;
}

/** Whether the server had the request, but gave no answer in time. */
function hasTimedOut(failure: unknown): boolean {
  if (!(failure instanceof EnterpriseMcpClientError) || failure.operationPhase !== "mcp-request")
    return false;
  return errorCode(failure.cause) === "ETIMEDOUT";
}

/** An error with a plain message. The library's own class puts the code before the text. */
class GatewayError extends Error {
  readonly code: number;

  constructor(message: string, code: number) {
    super(message);
    this.code = code;
  }
}
