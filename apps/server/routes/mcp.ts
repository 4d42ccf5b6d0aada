// Serves the MCP servers of a workspace: plain entries, and managed connections with a sign-in by this server.

import { homedir } from "node:os";
import { join } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";
import type { RouteContext } from "../core/route-table.ts";
import { requireAcceptedSettings } from "../engine/configuration/accepted-settings.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { engineMcpSyncStateInState } from "../engine/sync/mcp/mcp-evidence.ts";
import { connectMcpAnew } from "../engine/sync/mcp/mcp-live-status.ts";
import { runtimeMcpEntries } from "../engine/sync/mcp/mcp-registration.ts";
import {
  hasEngineSignIn,
  isSignInOfOthers,
  readEngineSignIns,
  readSignInOwners,
} from "../engine/sync/mcp/sign-in-owners.ts";
import { haveFilesReadAgain } from "../engine/sync/reload.ts";
import { dropMcpClient, pushMcpEntry, replaceMcpClient } from "../mcp/entries/engine-clients.ts";
import { endEngineSignIn } from "../mcp/entries/engine-sign-ins.ts";
import { listMcp, shownMcpItems } from "../mcp/entries/listing.ts";
import {
  addManagedMcp,
  readManagedMcpRequest,
  requireFreeMcpName,
  signInApart,
} from "../mcp/entries/managed-add.ts";
import { missingMcpServers } from "../mcp/entries/missing-servers.ts";
import { addMcp, removeMcp, setFileMcpEnabled, setMcpEnabled } from "../mcp/entries/workspace-mcp.ts";
import { connectedPage, speakingToPeople } from "../mcp/managed/callback-page.ts";
import {
  deleteLocalManagedMcp,
  disconnectLocalManagedMcp,
  setLocalManagedMcpEnabled,
} from "../mcp/managed/connections.ts";
import { handleLocalManagedMcpGateway } from "../mcp/managed/gateway.ts";
import {
  completeLocalManagedMcpAuthorization,
  startLocalManagedMcpAuthorization,
} from "../mcp/managed/sign-in.ts";
import { getLocalManagedMcpConnection, listLocalManagedMcpConnectionsSafe } from "../mcp/managed/vault.ts";
import { readDirectConnectionTitles } from "../organisation/cloud/connections/connections.ts";
import { signOutOfCloud } from "../organisation/cloud/sign-out.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { isCloudName, TIDEWELL_CLOUD_MCP_NAME } from "../platform/model/cloud-names.ts";
import type { ReloadTrigger } from "../platform/model/types.ts";
import { workspaceHolding } from "../platform/model/workspace-lookup.ts";
import { redactManagedRuntimeValue } from "../platform/redaction/redaction.ts";
import { readRuntimeOpencodeConfig } from "../platform/store/engine-config.ts";
import { mcpEntryOfFile } from "../platform/store/engine-config-merge.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import {
  validateMcpConfig,
  validateMcpName,
  validateUserMcpName,
} from "../workspace/resources/validators.ts";
import { clientWrite, type Outcome, type WriteContext } from "./client-write.ts";
import { type AddRoute, anyFields, anyValue, looseText } from "./route.ts";
import { readServersInEngine } from "./servers-in-engine.ts";
import type { ServerServices } from "./services.ts";
import { shownTo } from "./viewer-redaction.ts";

type Services = Pick<ServerServices, "engineMcpState">;

const newEntry = z.object({ name: looseText, config: anyValue });
const enabledSwitch = z.object({ enabled: z.boolean("enabled must be a boolean") });

export function registerMcpRoutes(route: AddRoute, { engineMcpState }: Services): void {
  const push = ({ config, workspace }: Pick<WriteContext, "config" | "workspace">, name: string) =>
    pushMcpEntry(config, engineMcpState, workspace, name);
  const drop = ({ config, workspace }: WriteContext, name: string) =>
    dropMcpClient(config, engineMcpState, workspace, name);
  const remove = async (context: WriteContext, name: string, entry: unknown) => {
    const { config, workspace } = context;
    if (name === TIDEWELL_CLOUD_MCP_NAME) return signOutOfCloud(config, engineMcpState);
    const wasManaged = await deleteLocalManagedMcp(config, workspace.id, name);
    const removed = wasManaged || (await removeMcp(config, workspace.id, name));
    if (removed) await drop(context, name);
    if (removed && !wasManaged && (await readSignInOwners(config)).has(name)) {
      await endEngineSignIn(config, engineMcpState, workspace, name, entry).catch(() => {});
    }
    // A file can have a server of the same name, which the removed one has kept out.
    const { [name]: hidden } = removed ? await knownServer(context, name) : {};
    if (hidden) await haveFilesReadAgain(config, workspace);
    return removed;
  };

  route("GET /workspace/:id/mcp", async (context) => {
    const { config, workspace } = context;
    const shown = (name: string, value: unknown) =>
      shownTo(context, redactManagedRuntimeValue(value, ["mcp", name]), ["mcp", name]);
    const inEngine = readServersInEngine(config, workspace);
    const items = await listMcp(config, workspace.id, workspace.path);
    const managed = await listLocalManagedMcpConnectionsSafe(config, workspace.id);
    const signedInAt = await readEngineSignIns();
    const titles = await readDirectConnectionTitles(config, workspace.id);
    const connections = new Map(
      managed.connections.map((one) => [one.name, shownTo(context, redactManagedRuntimeValue(one))]),
    );
    const signIns = new Map<string, { signedIn: true } | { signsInApart: true }>();
    for (const { name, config: entry } of items) {
      if (await isSignInOfOthers(config, workspace, name, entry)) signIns.set(name, { signsInApart: true });
      else if (hasEngineSignIn(entry) && signedInAt.get(name) === entry.url)
        signIns.set(name, { signedIn: true });
    }
    const { entries, deniesTools } = await inEngine;
    const listed = new Set(items.map(({ name }) => name));
    const runtime = await readRuntimeOpencodeConfig(config, workspace.id);
    // Add entries from the engine's further files.
    const others = entries
      .filter(({ name }) => !listed.has(name) && !isCloudName(name))
      .map(({ name, config: { type, url, enabled } }) => ({
        name,
        config: shown(name, mcpEntryOfFile(runtime, name, { type, url, enabled })),
        ...(deniesTools(name) && { hasNoTools: true }),
      }));
    return jsonResponse({
      items: items.map((item) => ({
        ...item,
        config: shown(item.name, item.config),
        ...(item.engine && { engine: shown(item.name, item.engine) }),
        ...(deniesTools(item.name) && { hasNoTools: true }),
        ...signIns.get(item.name),
        ...(titles.has(item.name) && { title: titles.get(item.name) }),
        managedOAuth: connections.get(item.name) ?? null,
      })),
      ...(others.length > 0 && { others }),
      engineSync: engineMcpSyncStateInState(config, engineMcpState, workspace),
      managedOAuthState: { available: managed.available, recovery: managed.recovery },
    });
  });

  // Called by the engine's plugin, which only knows the workspace's folder.
  route("GET /experimental/mcp/missing", async ({ config, url }) => {
    const workspace = await workspaceHolding(config, url.searchParams.get("directory") ?? "");
    if (!workspace) return jsonResponse({ servers: [], connections: [] });
    const missing = await missingMcpServers(config, workspace);
    // Each message asks here, and mostly nothing is missing: the engine need not say more then.
    if (missing.length === 0) return jsonResponse({ servers: [], connections: [] });
    const { deniesTools } = await readServersInEngine(config, workspace);
    const names = missing.filter((name) => !deniesTools(name));
    const titles = await readDirectConnectionTitles(config, workspace.id);
    return jsonResponse({
      servers: names.filter((name) => !isCloudName(name)),
      connections: names.filter(isCloudName).map((name) => titles.get(name) ?? name),
    });
  });

  route("POST /workspace/:id/mcp/managed", { body: anyFields }, async (context) => {
    const { config, workspace, body } = context;
    const request = readManagedMcpRequest(body);
    const { name, serverUrl, oauth } = request;
    await requireFreeMcpName(config, workspace, name);
    return changeServers(context, {
      action: "mcp.add",
      summary: `Add TideWell-managed MCP ${name}`,
      server: { [name]: { url: serverUrl, signsInAt: oauth?.authorizationServerIssuer } },
      async act() {
        const start = await addManagedMcp(config, workspace, request);
        await push(context, name);
        const summary = `Added TideWell-managed MCP ${name}`;
        return { summary, trigger: trigger(name, "added"), answer: () => start, status: 201 };
      },
    });
  });

  route("GET /workspace/:id/mcp/:name/managed", async (context) => {
    const { config, workspace, params } = context;
    const connection = await getLocalManagedMcpConnection(config, workspace.id, params.name);
    return jsonResponse(shownTo(context, redactManagedRuntimeValue(connection)));
  });

  // Signs in for this workspace alone, if the engine's sign-in to the server belongs to other workspaces. Don't ask the
  // host, who has allowed the server's address already.
  route("POST /workspace/:id/mcp/:name/managed", async (context) => {
    const { config, workspace } = context;
    const name = checkedName(context.params.name);
    const { [name]: entry } = await knownServer(context, name);
    if (!isRecord(entry) || !(await isSignInOfOthers(config, workspace, name, entry))) {
      throw new ApiError(404, "mcp_not_found", `MCP ${name} needs no sign-in apart from the engine's`);
    }
    return clientWrite(context, {
      action: "mcp.auth.add",
      target: tidewellConfigPath(workspace.path),
      async act() {
        const start = await signInApart(config, workspace, name, entry);
        await push(context, name);
        const summary = `Signing in to MCP ${name} for this workspace alone`;
        return { summary, answer: () => start, status: 201 };
      },
    });
  });

  route("POST /workspace/:id/mcp/:name/managed/connect", async (context) => {
    const name = checkedName(context.params.name);
    const start = await startLocalManagedMcpAuthorization(context.config, context.workspace.id, name);
    await push(context, name);
    return jsonResponse(start);
  });

  // The provider opens this address in the user's browser, so the signed state is the only credential.
  const completeSignIn = async ({ config, url }: RouteContext) => {
    const query = url.searchParams;
    const state = query.get("state");
    const code = query.get("code");
    if (!state || !code) {
      const message = "OAuth callback is missing code or state";
      throw new ApiError(400, "managed_mcp_oauth_callback_invalid", message);
    }
    const issuer = query.get("iss") ?? undefined;
    const { connection, workspaceId } = await completeLocalManagedMcpAuthorization(
      config,
      state,
      code,
      issuer,
    );
    const workspace = config.workspaces.find(({ id }) => id === workspaceId);
    if (workspace) await push({ config, workspace }, connection.name);
    return connectedPage(connection.name);
  };
  route("GET /mcp/oauth/callback", { access: "none" }, speakingToPeople(completeSignIn));

  for (const method of ["POST", "GET", "DELETE"] as const) {
    route(`${method} /mcp/managed/:workspaceId/:name`, { access: "none" }, ({ config, params, request }) =>
      handleLocalManagedMcpGateway(config, request, params.workspaceId, params.name),
    );
  }

  route("POST /workspace/:id/mcp", { body: newEntry }, (context) => {
    const { config, workspace, body } = context;
    const { name } = body;
    validateUserMcpName(name);
    if (!body.config) throw new ApiError(400, "invalid_payload", "MCP config is required");
    const entry = ensurePlainObject(body.config);
    validateMcpConfig(entry);
    requireAcceptedSettings({ mcp: { [name]: entry } });
    return changeServers(context, {
      action: "mcp.add",
      summary: `Add MCP ${name}`,
      server: { [name]: entry },
      async act() {
        const { action } = await addMcp(config, workspace.id, name, entry);
        await push(context, name);
        return { summary: `Added MCP ${name}`, trigger: trigger(name, action) };
      },
    });
  });

  route("DELETE /workspace/:id/mcp/:name", async (context) => {
    const { name } = context.params;
    const server = await knownServer(context, name);
    return changeServers(context, {
      action: "mcp.remove",
      summary: `Remove MCP ${name}`,
      server,
      async act() {
        const removed = await remove(context, name, server[name]);
        return {
          summary: `Removed MCP ${name}`,
          trigger: removed ? trigger(name, "removed") : undefined,
        };
      },
    });
  });

  route("POST /workspace/:id/mcp/:name/enabled", { body: enabledSwitch }, async (context) => {
    const { config, workspace, params, body } = context;
    const { name } = params;
    const { enabled } = body;
    const verb = enabled ? "Enable" : "Disable";
    const server = await knownServer(context, name);
    // An engine that somebody else runs starts the servers of its files by itself.
    const mayBeOfFile = isRecord(server[name]) && enginePoolForConfig(config) !== null;
    return changeServers(context, {
      action: enabled ? "mcp.enable" : "mcp.disable",
      summary: `${verb} MCP ${name}`,
      server,
      async act() {
        const applied =
          (await setLocalManagedMcpEnabled(config, workspace.id, name, enabled)) ||
          (await setMcpEnabled(config, workspace.id, name, enabled)) ||
          (mayBeOfFile && (await setFileMcpEnabled(config, workspace.id, name, enabled)));
        if (!applied) throw new ApiError(404, "mcp_not_found", `MCP ${name} not found in workspace config`);
        await push(context, name);
        return { summary: `${verb}d MCP ${name}`, trigger: trigger(name, "updated") };
      },
    });
  });

  route("DELETE /workspace/:id/mcp/:name/auth", async (context) => {
    const { config, workspace, params } = context;
    const name = checkedName(params.name);
    const action = "mcp.auth.remove";
    if (await disconnectLocalManagedMcp(config, workspace.id, name)) {
      return clientWrite(context, {
        action,
        target: tidewellConfigPath(workspace.path),
        async act() {
          await drop(context, name);
          await push(context, name);
          return { summary: `Logged out TideWell-managed MCP ${name}` };
        },
      });
    }
    return clientWrite(context, {
      action,
      target: join(homedir(), ".config/opencode/mcp-auth.json"),
      ask: { summary: `Logout MCP ${name}`, details: { mcp: await knownServer(context, name) } },
      async act() {
        const { [name]: entry } = await knownServer(context, name);
        if (await endEngineSignIn(config, engineMcpState, workspace, name, entry)) {
          // Connect again. A server that is only disconnected would show as "disabled", and offer no sign-in.
          if (isRecord(entry) && entry.enabled !== false) await connectMcpAnew(config, workspace, name);
        } else await replaceMcpClient(config, engineMcpState, workspace, name);
        return { summary: `Logged out MCP ${name}` };
      },
    });
  });
}

interface ServerChange {
  action: string;
  summary: string;
  /** The servers by name, as shown to the host. */
  server: JsonRecord;
  /** Makes the change, and sends it to the engine, as the answer contains the servers' state there. */
  act: () => Promise<Pick<Outcome, "summary"> & Partial<Outcome> & { trigger?: ReloadTrigger }>;
}

function changeServers(context: WriteContext, { action, summary, server, act }: ServerChange) {
  const { config, workspace } = context;
  return clientWrite(context, {
    action,
    target: tidewellConfigPath(workspace.path),
    ask: { summary, details: { mcp: server } },
    async act() {
      const { trigger, ...outcome } = await act();
      const reload = trigger && { reason: "mcp" as const, trigger };
      const list = async () => ({
        items: shownMcpItems(await listMcp(config, workspace.id, workspace.path)),
      });
      return { reload, answer: list, ...outcome };
    },
  });
}

/** Returns the server with this name, so that the host sees its program or address. */
async function knownServer({ config, workspace }: WriteContext, name: string): Promise<JsonRecord> {
  const { connections } = await listLocalManagedMcpConnectionsSafe(config, workspace.id);
  const managed = connections.find((one) => one.name === name);
  if (managed) return { [name]: { url: managed.serverUrl } };
  const items = await listMcp(config, workspace.id, workspace.path);
  const listed = items.find((item) => item.name === name);
  if (listed || isCloudName(name)) return { [name]: listed?.config ?? null };
  // Look among the servers of the engine's further files as well.
  const [[, entry] = []] = await runtimeMcpEntries(config, workspace, [name]);
  return { [name]: entry ?? null };
}

function trigger(name: string, action: ReloadTrigger["action"]): ReloadTrigger {
  return { type: "mcp", name, action };
}

function checkedName(given: string): string {
  const name = given.trim();
  validateMcpName(name);
  return name;
}
