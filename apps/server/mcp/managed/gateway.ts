// Serves the loopback MCP endpoint, through which the engine reaches a managed connection.
import { Server } from "@modelcontextprotocol/sdk/server/index.js";
import { WebStandardStreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js";
import { CancelledNotificationSchema, ErrorCode } from "@modelcontextprotocol/sdk/types.js";
import { equalSecrets } from "@tidewell/base/digests.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { bearerToken } from "../../platform/http/http.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { isOfferedToModel } from "../apps/tools.ts";
import { markReconnectWhenCredentialIsGone } from "./connection-status.ts";
import { gatewayToken, localManagedMcpCallbackUrl, writeManagedRuntimeEntry } from "./gateway-entry.ts";
import { enterpriseClient, enterpriseConnection } from "./persistence.ts";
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

  const server = createGatewayServer(config, workspaceId, name, request.signal);
  const transport = new WebStandardStreamableHTTPServerTransport({
    enableJsonResponse: true,
    enableDnsRebindingProtection: true,
    allowedHosts: [`127.0.0.1:${config.port}`, `localhost:${config.port}`],
  });
  await server.connect(transport);
  try {
    return await transport.handleRequest(request);
  } finally {
    await server.close();
  }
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
  server.fallbackRequestHandler = async ({ id, method, params }) => {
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
      return await enterpriseClient().callTool({
        ...operation,
        toolName: String(toolName),
        arguments: isRecord(input) ? input : {},
      });
    } catch (error) {
      const { reason, signedOut, failed } = REQUESTS[method];
      const isSignedOut = await markReconnectWhenCredentialIsGone(config, workspaceId, name, error, reason);
      throw new GatewayError(isSignedOut ? signedOut : failed, ErrorCode.InternalError);
    } finally {
      call.end();
    }
  };
  return server;
}

/** An error with a plain message. The library's own class puts the code before the text. */
class GatewayError extends Error {
  readonly code: number;

  constructor(message: string, code: number) {
    super(message);
    this.code = code;
  }
}
