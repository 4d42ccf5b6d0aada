// Serves the organisation's cloud for the agent of a workspace: its health, its repair, and the entry that clients
// send.

import { ApiError } from "@tidewell/base/errors.ts";
import { LOOPBACK_HOSTS, parseUrl } from "@tidewell/base/http-url.ts";
import { ensurePlainObject, isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { requireClientScope } from "../core/auth.ts";
import type { RouteContext } from "../core/route-table.ts";
import {
  type CloudMcpDesiredConfig,
  type SelectedModel,
  TIDEWELL_CLOUD_MCP_NAME,
} from "../organisation/cloud/contracts.ts";
import { readPostedCloudMcpConfig } from "../organisation/cloud/entry/desired-config.ts";
import { readPersistedDesiredConfig } from "../organisation/cloud/entry/desired-state.ts";
import { isTrustedCloudMcpEndpointForGlobalPersist } from "../organisation/cloud/entry/endpoint.ts";
import { readTidewellCloudMcpHealth } from "../organisation/cloud/health/health.ts";
import {
  reconcileTidewellCloudMcp,
  refreshTidewellCloudMcpCatalog,
  refreshTidewellCloudMcpEngine,
} from "../organisation/cloud/reconcile.ts";
import { jsonResponse, readJsonBody, readJsonBodyIfAny } from "../platform/http/http.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { resolveWorkspaceForInspection } from "../platform/model/workspace-lookup.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { clientWrite, type WriteContext } from "./client-write.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

/**
 * Registers three routes under the path of one MCP name: a health read, an engine refresh, and a
 * reconcile that either refreshes the catalog or takes a posted entry. All three resolve the
 * workspace through exactWorkspace, and the POST bodies pass checkedBody before other helpers read
 * them. A posted entry is parsed, then checked for scope, then compared with the stored address,
 * which decides whether the reconcile runs at once or as the act of clientWrite. Both POST routes
 * hand the same engineMcpState to the functions that do the work.
 */
const BASE = `/workspace/:id/mcp/${TIDEWELL_CLOUD_MCP_NAME}` as const;
/**
 * The list lacks "context", so a catalog refresh takes provider and model from the top level of
 * its body only.
 */
const CATALOG_REFRESH_KEYS = ["mode", "workspaceId", "name", "provider", "model"];

export function registerCloudMcpRoutes(
  route: AddRoute,
  { engineMcpState }: Pick<ServerServices, "engineMcpState">,
): void {
  route(`GET ${BASE}/health`, { workspace: exactWorkspace }, async ({ config, workspace, url }) => {
    // The default gives toLowerCase a string when the query has no probe. Of a repeated parameter
    // the last one counts, so ?probe=1&probe=0 doesn't probe.
    const { provider, model, probe = "" } = Object.fromEntries(url.searchParams);
    const health = await readTidewellCloudMcpHealth({
      config,
      workspace,
      providerModel: providerModelFromValues({ provider, model }),
      probe: ["1", "true"].includes(probe.toLowerCase()),
    });
    return jsonResponse(health);
  });

  route(`POST ${BASE}/engine-refresh`, { workspace: exactWorkspace }, async (context) => {
    const { config, workspace, request } = context;
    const body = checkedBody(workspace, await readJsonBodyIfAny(request));
    const providerModel = providerModelFromBody(body);
    const trigger = nonBlank(body.trigger);
    return jsonResponse(
      await refreshTidewellCloudMcpEngine({ config, workspace, providerModel, engineMcpState, trigger }),
    );
  });

  route(`POST ${BASE}/reconcile`, { workspace: exactWorkspace }, async (context) => {
    const { config, workspace, request } = context;
    const body = checkedBody(workspace, await readJsonBody(request));
    // This branch must come before the entry is read, as a refresh carries none. It also skips the
    // scope check and clientWrite below.
    if (body.mode === "refresh_catalog") {
      // A body with mode, provider and model passes, while one that adds url gets a 400, so a
      // caller can't believe that a posted entry was used.
      if (Object.keys(body).some((key) => !CATALOG_REFRESH_KEYS.includes(key))) {
        throw invalidPayload("Catalog refresh uses only the persisted Cloud configuration");
      }
      const providerModel = providerModelFromBody(body);
      return jsonResponse(
        await refreshTidewellCloudMcpCatalog({ config, workspace, providerModel, engineMcpState }),
      );
    }
    const entry = readPostedCloudMcpConfig(body);
    await requireScopeForEndpoint(context, entry);
    // Read this outside the closure, so that a provider without a model is refused before the host
    // is asked.
    const providerModel = providerModelFromBody(body);
    // Nothing runs until this is called. Both paths below call it once, and its health is the
    // answer in either case.
    const reconcile = () =>
      reconcileTidewellCloudMcp({ config, workspace, providerModel, engineMcpState }, body);
    // An address on another host, or one that is already stored, is reconciled without a question.
    if (!(await movesToThisComputer(context, entry))) return jsonResponse(await reconcile());

    const details = { mcp: { [TIDEWELL_CLOUD_MCP_NAME]: entry } };
    return clientWrite(context, {
      action: "mcp.add",
      target: tidewellConfigPath(workspace.path),
      ask: { summary: `Add MCP ${TIDEWELL_CLOUD_MCP_NAME}`, details },
      async act() {
        const health = await reconcile();
        return { summary: `Aimed the organisation's cloud at ${entry.url}`, answer: () => health };
      },
    });
  });
}

/** Finds a workspace by its own id. The resolver also accepts aliases, but data of the cloud is stored under the id. */
async function exactWorkspace(config: ServerConfig, id: string): Promise<WorkspaceInfo> {
  // A remote workspace is taken as found. Any other goes through resolveWorkspace as well, and
  // it's that result whose id is compared.
  const found = await resolveWorkspaceForInspection(config, id);
  const workspace = found.workspaceType === "remote" ? found : await resolveWorkspace(config, id);
  // Only the given id is trimmed, so " ws1 " finds "ws1". An alias gets the same 404 as an unknown
  // workspace, although the resolver found it.
  if (id.trim() === workspace.id) return workspace;
  throw new ApiError(404, "workspace_not_found", "Workspace not found");
}

/**
 * Returns the body once its names agree with the route. The default stands in for undefined only,
 * so a request without a body counts as an empty object.
 */
function checkedBody(workspace: WorkspaceInfo, body: unknown = {}): JsonRecord {
  if (!isRecord(body)) throw invalidPayload("JSON object body is required");
  const { workspaceId, name } = body;
  // The route already names the workspace, so the body may leave workspaceId out.
  if (typeof workspaceId === "string" && workspaceId.trim() !== workspace.id) {
    throw new ApiError(400, "workspace_id_mismatch", "workspaceId must match the route workspace");
  }
  if (typeof name === "string" && name.trim() !== TIDEWELL_CLOUD_MCP_NAME) {
    const message = `Only ${TIDEWELL_CLOUD_MCP_NAME} can be reconciled by this endpoint`;
    throw new ApiError(400, "invalid_mcp_name", message);
  }
  return body;
}

/**
 * Checks the caller's scope. The entry serves all workspaces, so only an owner may set an address that the server does
 * not trust.
 */
async function requireScopeForEndpoint(
  context: Pick<RouteContext, "actor">,
  { url }: CloudMcpDesiredConfig,
): Promise<void> {
  const isTrusted = await isTrustedCloudMcpEndpointForGlobalPersist(typeof url === "string" ? url : "");
  if (!isTrusted) requireClientScope(context, "owner");
}

/** Whether the new address is on this computer. Any program may listen there, and would get the member's credential. */
async function movesToThisComputer(
  { config, workspace }: WriteContext,
  { url }: CloudMcpDesiredConfig,
): Promise<boolean> {
  // Only the host name decides here, whatever the port or path.
  if (!LOOPBACK_HOSTS.has(parseUrl(url)?.hostname ?? "")) return false;
  const stored = await readPersistedDesiredConfig(config, workspace.id);
  // The whole url is compared, so going from port 4000 to 5000 on the same host counts as a move.
  // With nothing stored, the first local address counts as one too.
  return stored?.url !== url;
}

function providerModelFromBody(body: JsonRecord): SelectedModel | undefined {
  // The top level wins over context. If it holds only one of the two values, the first call throws
  // and context isn't tried.
  return providerModelFromValues(body) ?? providerModelFromValues(ensurePlainObject(body.context));
}

/**
 * Returns the pair when both values are given and undefined when neither is.
 */
function providerModelFromValues(values: JsonRecord): SelectedModel | undefined {
  const provider = nonBlank(values.provider);
  const model = nonBlank(values.model);
  if (provider && model) return { provider, model };
  // The line above has dealt with a full pair, so exactly one value is present here.
  if (provider || model) throw invalidPayload("provider and model must be supplied together");
  return undefined;
}

function invalidPayload(message: string): ApiError {
  return new ApiError(400, "invalid_payload", message);
}
