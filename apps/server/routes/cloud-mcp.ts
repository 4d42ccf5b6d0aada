// The organisation's cloud for the agent of a workspace: how it is, its repair, and the entry that clients bring.
import { requireClientScope } from "../core/auth.ts";
import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { type ProviderModel, TIDEWELL_CLOUD_MCP_NAME } from "../organisation/cloud/contracts.ts";
import { readPostedCloudMcpConfig } from "../organisation/cloud/entry/desired-config.ts";
import { isTrustedCloudMcpEndpointForGlobalPersist } from "../organisation/cloud/entry/endpoint.ts";
import { readTidewellCloudMcpHealth } from "../organisation/cloud/health/health.ts";
import {
  reconcileTidewellCloudMcp,
  refreshTidewellCloudMcpCatalog,
  refreshTidewellCloudMcpEngine,
} from "../organisation/cloud/reconcile.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject, isRecord, type JsonRecord, nonBlank } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody, readJsonBodyIfAny } from "../platform/http/http.ts";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { ServerServices } from "./services.ts";
import { beginWrite } from "./write-pattern.ts";

const BASE = `/workspace/:id/mcp/${TIDEWELL_CLOUD_MCP_NAME}`;
const CATALOG_REFRESH_KEYS = ["mode", "workspaceId", "name", "provider", "model"];

export function registerCloudMcpRoutes(
  routes: Route[],
  { engineMcpState }: Pick<ServerServices, "engineMcpState">,
): void {
  addRoute(routes, "GET", `${BASE}/health`, "client", async (context) => {
    const { config, params, url } = context;
    const workspace = requireExactWorkspace(context, await resolveWorkspace(config, params.id ?? ""));
    const { provider, model, probe = "" } = Object.fromEntries(url.searchParams);
    const health = await readTidewellCloudMcpHealth({
      config,
      workspace,
      providerModel: providerModelFromValues({ provider, model }),
      probe: ["1", "true"].includes(probe.toLowerCase()),
    });
    return jsonResponse(health);
  });

  addRoute(routes, "POST", `${BASE}/engine-refresh`, "client", async (context) => {
    const { config, request } = context;
    const workspace = requireExactWorkspace(context, await beginWrite(context));
    const body = checkedBody(workspace, await readJsonBodyIfAny(request));
    const providerModel = providerModelFromBody(body);
    const trigger = nonBlank(body.trigger);
    return jsonResponse(
      await refreshTidewellCloudMcpEngine({ config, workspace, providerModel, engineMcpState, trigger }),
    );
  });

  addRoute(routes, "POST", `${BASE}/reconcile`, "client", async (context) => {
    const { config, request } = context;
    const workspace = requireExactWorkspace(context, await beginWrite(context));
    const body = checkedBody(workspace, await readJsonBody(request));
    if (body.mode === "refresh_catalog") {
      if (Object.keys(body).some((key) => !CATALOG_REFRESH_KEYS.includes(key))) {
        throw invalidPayload("Catalog refresh uses only the persisted Cloud configuration");
      }
      const providerModel = providerModelFromBody(body);
      return jsonResponse(
        await refreshTidewellCloudMcpCatalog({ config, workspace, providerModel, engineMcpState }),
      );
    }
    await requireScopeForEndpoint(context, body);
    const providerModel = providerModelFromBody(body);
    const target = { config, workspace, providerModel, engineMcpState };
    return jsonResponse(await reconcileTidewellCloudMcp(target, body));
  });
}

/** The resolver also knows aliases; what is stored and delivered here goes by the workspace's own id. */
function requireExactWorkspace({ params }: RouteContext, workspace: WorkspaceInfo): WorkspaceInfo {
  if (params.id?.trim() === workspace.id) return workspace;
  throw new ApiError(404, "workspace_not_found", "Workspace not found");
}

function checkedBody(workspace: WorkspaceInfo, body: unknown = {}): JsonRecord {
  if (!isRecord(body)) throw invalidPayload("JSON object body is required");
  const { workspaceId, name } = body;
  if (typeof workspaceId === "string" && workspaceId.trim() !== workspace.id) {
    throw new ApiError(400, "workspace_id_mismatch", "workspaceId must match the route workspace");
  }
  if (typeof name === "string" && name.trim() !== TIDEWELL_CLOUD_MCP_NAME) {
    const message = `Only ${TIDEWELL_CLOUD_MCP_NAME} can be reconciled by this endpoint`;
    throw new ApiError(400, "invalid_mcp_name", message);
  }
  return body;
}

/** The entry serves all workspaces: only an owner may aim it at an address that the server does not trust. */
async function requireScopeForEndpoint(context: RouteContext, body: JsonRecord): Promise<void> {
  const { url } = readPostedCloudMcpConfig(body);
  const isTrusted = await isTrustedCloudMcpEndpointForGlobalPersist(typeof url === "string" ? url : "");
  if (!isTrusted) requireClientScope(context, "owner");
}

function providerModelFromBody(body: JsonRecord): ProviderModel | undefined {
  return providerModelFromValues(body) ?? providerModelFromValues(ensurePlainObject(body.context));
}

function providerModelFromValues(values: JsonRecord): ProviderModel | undefined {
  const provider = nonBlank(values.provider);
  const model = nonBlank(values.model);
  if (provider && model) return { provider, model };
  if (provider || model) throw invalidPayload("provider and model must be supplied together");
  return undefined;
}

function invalidPayload(message: string): ApiError {
  return new ApiError(400, "invalid_payload", message);
}
