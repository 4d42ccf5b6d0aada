// Serves MCP Apps, which are tools that show a page. The app's own page lists and opens them, forwards their calls, and
// shows them within the sandbox page.

import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, type JsonRecord, textOrEmpty } from "@tidewell/base/values.ts";
import { requireClientScope } from "../core/auth.ts";
import { assertAppSessionActive } from "../mcp/apps/active-session.ts";
import { listAppTools } from "../mcp/apps/app-tools.ts";
import { callMcpAppTool } from "../mcp/apps/calls.ts";
import { listMcpAppCatalog } from "../mcp/apps/catalog.ts";
import type { AppHostInput, McpAppLaunchContext, OrganisationConnections } from "../mcp/apps/host.ts";
import { type LaunchInput, type McpAppDescriptor, releaseMcpAppLaunch } from "../mcp/apps/leases.ts";
import {
  resolveConnectMcpAppResource,
  resolveMcpAppResource,
  resolveSameServerMcpAppResource,
} from "../mcp/apps/resolution.ts";
import {
  buildMcpAppSandboxCsp,
  MCP_APP_SANDBOX_PROXY_CSS,
  MCP_APP_SANDBOX_PROXY_HTML,
  MCP_APP_SANDBOX_PROXY_SCRIPT,
  parseMcpAppSandboxCsp,
} from "../mcp/apps/sandbox.ts";
import {
  readTideWellConnectMcpAppHostAuthorization,
  readTideWellConnectMcpAppHostAuthorizationRevision,
} from "../organisation/cloud/connections/app-host-credential.ts";
import {
  CONNECT_MCP_APP_HOST_CAPABILITY,
  CONNECT_MCP_APP_HOST_CAPABILITY_HEADER,
  CONNECT_MCP_APP_HOST_NAME_PREFIX,
  connectMcpAppHostName,
} from "../organisation/cloud/connections/connection-index.ts";
import {
  findTideWellConnectMcpAppHostServer,
  readTideWellConnectMcpAppHostCatalog,
  refreshTideWellConnectMcpAppHostCatalog,
} from "../organisation/cloud/connections/connections.ts";
import { jsonResponse } from "../platform/http/http.ts";
import type { EngineKind } from "../platform/model/engine-kind.ts";
import { McpAppHostError } from "../platform/model/mcp-app-host-error.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { workspaceHolding } from "../platform/model/workspace-lookup.ts";
import { type AddRoute, anyFields } from "./route.ts";
import type { ServerServices } from "./services.ts";

/**
 * The one way in which this file hands the organisation's connections to the code of MCP Apps.
 * hostInput puts this object into the input of each listing, launch and call, so a change here
 * reaches them all.
 */
const CONNECTIONS: OrganisationConnections = {
  hostNamePrefix: CONNECT_MCP_APP_HOST_NAME_PREFIX,
  hostName: connectMcpAppHostName,
  // The catalog holds more than its servers, but the interface asks for the list alone.
  list: async (config, id) => (await readTideWellConnectMcpAppHostCatalog(config, id)).servers,
  find: findTideWellConnectMcpAppHostServer,
  refresh: (config, id) => refreshTideWellConnectMcpAppHostCatalog(config, id),
  // Gives the headers for one address of a connection. The result is null, not an empty object, if
  // there is no authorization, so that a caller can tell "no credential" from "no headers needed".
  async headers(config, id, url) {
    const authorization = await readTideWellConnectMcpAppHostAuthorization(config, id, url);
    // Leave before the capability header is built: it goes out together with an authorization or
    // not at all.
    if (authorization === null) return null;
    return {
      Authorization: authorization,
      [CONNECT_MCP_APP_HOST_CAPABILITY_HEADER]: CONNECT_MCP_APP_HOST_CAPABILITY,
    };
  },
  credentialRevision: readTideWellConnectMcpAppHostAuthorizationRevision,
};

/** The rule for routes that only show a page, and change nothing by themselves. */
const VIEW = { writes: false, scope: "viewer" } as const;

/**
 * Adds the routes of MCP Apps. Those for a workspace turn the request into an AppHostInput with
 * hostInput, call the code in `mcp/apps`, and pass failures through rethrowMcpAppHostError, which
 * gives them an HTTP status. Only the preview's engine connection is taken from the services, for
 * the check of a session before a call.
 */
export function registerMcpAppRoutes(
  route: AddRoute,
  { engineV2Preview }: Pick<ServerServices, "engineV2Preview">,
): void {
  route("GET /workspace/:id/mcp-apps/list", VIEW, async (context) =>
    jsonResponse({ servers: await listMcpAppCatalog(hostInput(context)).catch(rethrowMcpAppHostError) }),
  );

  route("POST /workspace/:id/mcp-apps/resolve", { ...VIEW, body: anyFields }, async (context) => {
    const { body } = context;
    // A malformed context throws here, before anything is resolved. A body without a context is
    // fine, and leaves it undefined.
    const launchInput = { ...hostInput(context), context: launchContext(body.context) };
    // The App can be null, which clients get as `app: null` in a normal answer and not as an
    // error.
    return jsonResponse({ app: await resolveLaunch(launchInput, body).catch(rethrowMcpAppHostError) });
  });

  // Don't ask the host, even on a read-only server: the user's consent to the tool comes with the call.
  route("POST /workspace/:id/mcp-apps/call", { ...VIEW, body: anyFields }, async (context) => {
    // Read the body first: whether the call carries the user's consent decides which scope it
    // needs.
    const call = readToolCall(context.body);
    // VIEW lets viewers use this route, but a call that claims consent needs the scope of a
    // collaborator. Without this line, a viewer could send `approved: true` and have it passed on
    // to callMcpAppTool.
    if (call.approved) requireClientScope(context, "collaborator");
    const { config, workspace, request } = context;
    const { sessionId, engine } = call;
    // The request's signal goes along, so that the check of the session can stop when the client
    // has gone.
    const conversation = { sessionId, engine, config, workspace, signal: request.signal };
    const result = await callMcpAppTool({
      ...hostInput(context),
      ...call,
      // Passed as a function, so that callMcpAppTool chooses the moment of the check. The
      // connection of the v2 engine is a function too, and is asked for only if the check needs
      // it.
      assertSessionActive: () =>
        assertAppSessionActive({ ...conversation, engineV2: () => engineV2Preview.connection() }),
    }).catch(rethrowMcpAppHostError);
    return jsonResponse(result);
  });

  route(
    "POST /workspace/:id/mcp-apps/release",
    { ...VIEW, body: anyFields },
    ({ config, workspace, body }) => {
      const { launchId } = body;
      // A missing launchId, or one that is no string, gives `released: false` without a lookup.
      // Releasing is no error then, so a client can send it without knowing whether the launch
      // still exists.
      const released = typeof launchId === "string" && releaseMcpAppLaunch(config, workspace.id, launchId);
      return jsonResponse({ released });
    },
  );

  // Called by the engine's plugin, which only knows the workspace's folder.
  route("GET /experimental/mcp-apps/tools", async ({ config, url }) => {
    const workspace = await workspaceHolding(config, url.searchParams.get("directory") ?? "");
    // An unknown folder is an error here, while `GET /experimental/mcp/missing` answers the same
    // case with empty lists.
    if (!workspace) throw new ApiError(404, "workspace_not_found", "Workspace not found");
    return jsonResponse(await listAppTools(hostInput({ config, workspace })));
  });

  // The page's policy comes from the query, but is parsed and built anew instead of being copied
  // into the header. The result differs by request, so it can't be a constant as the script and
  // the style sheet are.
  route("GET /mcp-apps/sandbox.html", { access: "none" }, ({ url }) =>
    asset(MCP_APP_SANDBOX_PROXY_HTML, "text/html", {
      "Content-Security-Policy": buildMcpAppSandboxCsp(parseMcpAppSandboxCsp(url.searchParams.get("csp"))),
      "Referrer-Policy": "strict-origin",
    }),
  );
  route("GET /mcp-apps/sandbox.js", { access: "none" }, () =>
    asset(MCP_APP_SANDBOX_PROXY_SCRIPT, "text/javascript"),
  );
  route("GET /mcp-apps/sandbox.css", { access: "none" }, () => asset(MCP_APP_SANDBOX_PROXY_CSS, "text/css"));
}

/**
 * Takes only the config and the workspace, not a whole route context, because the tools route
 * finds its workspace by folder and has no `:id` in its path.
 */
function hostInput({ config, workspace }: { config: ServerConfig; workspace: WorkspaceInfo }): AppHostInput {
  const { id, path } = workspace;
  return { serverConfig: config, workspaceId: id, workspaceRoot: path, connections: CONNECTIONS };
}

/**
 * Reads the session that an App is opened for. For example, `{ sessionId: null, readOnly: true }`
 * is a dashboard view and gets the engine "v1", while `{ readOnly: true }` is refused: a left out
 * sessionId is undefined, which is not null.
 */
function launchContext(value: unknown): McpAppLaunchContext | undefined {
  if (value === undefined) return undefined;
  const { sessionId, readOnly, engine = "v1" } = ensurePlainObject(value);
  // Trimming is only for the test. A sessionId with spaces around it is accepted, and handed on as
  // it was given.
  const isSession = sessionId === null || (typeof sessionId === "string" && sessionId.trim() !== "");
  if (isSession && typeof readOnly === "boolean" && isEngine(engine)) return { sessionId, readOnly, engine };
  throw new ApiError(
    400,
    "invalid_launch_context",
    "App context requires a sessionId (null for dashboard views) and readOnly flag.",
  );
}

/**
 * Opens an App. The launch names a connection of the organisation, or an App on the server of the tool that the agent
 * has called.
 */
function resolveLaunch(input: LaunchInput, body: JsonRecord): Promise<McpAppDescriptor | null> {
  const projectedToolName = textOrEmpty(body.projectedToolName).trim();
  // Without a launch object, the name of the projected tool is all there is to find the App by.
  if (!isRecord(body.launch)) return resolveMcpAppResource({ ...input, projectedToolName });
  const { connectionId, toolName, resourceUri } = body.launch;
  const launch = { toolName: textOrEmpty(toolName), resourceUri: textOrEmpty(resourceUri) };
  // Only the type of connectionId decides, so any string chooses the organisation's connections.
  // The projected tool's name is left out there, as the launch names the connection itself.
  // Without a connectionId the name is needed, since it tells which server is meant.
  return typeof connectionId === "string"
    ? resolveConnectMcpAppResource({ ...input, launch: { connectionId, ...launch } })
    : resolveSameServerMcpAppResource({ ...input, projectedToolName, launch });
}

/**
 * Checks a call's body and brings it into one shape. For example, `{ serverName: " docs ", name:
 * "search", arguments: {} }` gives the server "docs", the engine "v1", `approved: false`, and
 * undefined for launchId and sessionId.
 */
function readToolCall(body: JsonRecord) {
  const { expectedResourceDigest, launchId, sessionId, engine = "v1" } = body;
  const serverName = textOrEmpty(body.serverName).trim();
  const name = textOrEmpty(body.name).trim();
  // A digest of the wrong type is refused, while a launchId of the wrong type is dropped below as
  // if it had not been sent.
  if (expectedResourceDigest !== undefined && typeof expectedResourceDigest !== "string") {
    const message = "expectedResourceDigest must be a SHA-256 hex digest.";
    throw new ApiError(400, "invalid_resource_digest", message);
  }
  if (!isEngine(engine)) {
    throw new ApiError(400, "invalid_launch_context", "Unknown App session engine.");
  }
  // Both names are trimmed by now, so a name of spaces alone counts as missing.
  if (!serverName || !name) {
    throw new ApiError(400, "invalid_payload", "serverName and name are required");
  }
  // Only the literal `true` counts as consent, not "true" or 1. For sessionId, null and undefined
  // stay apart: null is a view without a session, and undefined means that the call has named
  // none.
  return {
    serverName,
    name,
    engine,
    expectedResourceDigest,
    resourceUri: textOrEmpty(body.resourceUri).trim(),
    arguments: ensurePlainObject(body.arguments),
    approved: body.approved === true,
    launchId: typeof launchId === "string" ? launchId : undefined,
    sessionId: typeof sessionId === "string" || sessionId === null ? sessionId : undefined,
  };
}

function isEngine(value: unknown): value is EngineKind {
  return value === "v1" || value === "v2";
}

/**
 * Codes that are neither listed here nor start with "invalid_resource" become 422.
 */
const STATUSES: Record<string, number> = {
  mcp_auth_required: 401,
  mcp_access_denied: 403,
  invalid_tool_name: 400,
  tool_not_found: 404,
  server_unavailable: 404,
  mcp_unreachable: 502,
};

/**
 * Made for `catch` on a promise: as it never returns, the awaited value keeps its type. Only a
 * McpAppHostError is translated, and any other error, such as an ApiError, passes through
 * unchanged.
 */
export function rethrowMcpAppHostError(error: unknown): never {
  if (!(error instanceof McpAppHostError)) throw error;
  const { code, message } = error;
  // The prefix is tested before the table, so a new "invalid_resource…" code gives 400 without an
  // entry. "tool_not_found" gives 404 by the table.
  const status = code.startsWith("invalid_resource") ? 400 : (STATUSES[code] ?? 422);
  throw new ApiError(status, code, message);
}

/**
 * The order of the headers matters: a caller's headers can replace the content type, but not
 * "nosniff", which comes last. With "nosniff", browsers refuse a script or style sheet of the
 * wrong type, so the type given here has to be right.
 */
function asset(text: string, type: string, headers: Record<string, string> = {}): Response {
  return new Response(text, {
    headers: {
      "Content-Type": `${type}; charset=utf-8`,
      ...headers,
      "X-Content-Type-Options": "nosniff",
    },
  });
}
