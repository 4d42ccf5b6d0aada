// Lists, adds, removes and switches the MCP servers of a workspace. Their sign-ins are in `mcp-sign-ins.ts`.
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import * as z from "zod";
import { requireAcceptedSettings } from "../engine/configuration/accepted-settings.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { engineMcpSyncStateInState } from "../engine/sync/mcp/mcp-evidence.ts";
import {
  hasEngineSignIn,
  isSignInOfOthers,
  readEngineSignIns,
  readSignInOwners,
} from "../engine/sync/mcp/sign-in-owners.ts";
import { haveFilesReadAgain } from "../engine/sync/reload.ts";
import { dropMcpClient, pushMcpEntry } from "../mcp/entries/engine-clients.ts";
import { endEngineSignIn } from "../mcp/entries/engine-sign-ins.ts";
import { listMcp, type McpListItem } from "../mcp/entries/listing.ts";
import { missingMcpServers } from "../mcp/entries/missing-servers.ts";
import { addMcp, removeMcp, setFileMcpEnabled, setMcpEnabled } from "../mcp/entries/workspace-mcp.ts";
import { deleteLocalManagedMcp, setLocalManagedMcpEnabled } from "../mcp/managed/connections.ts";
import { listLocalManagedMcpConnectionsSafe } from "../mcp/managed/vault.ts";
import { readDirectConnectionTitles } from "../organisation/cloud/connections/connections.ts";
import { signOutOfCloud } from "../organisation/cloud/sign-out.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { isCloudName, TIDEWELL_CLOUD_MCP_NAME } from "../platform/model/cloud-names.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { workspaceHolding } from "../platform/model/workspace-lookup.ts";
import { redactManagedRuntimeValue } from "../platform/redaction/redaction.ts";
import { readRuntimeOpencodeConfig } from "../platform/store/engine-config.ts";
import { mcpEntryOfFile } from "../platform/store/engine-config-merge.ts";
import { validateMcpConfig, validateUserMcpName } from "../workspace/resources/validators.ts";
import type { WriteContext } from "./client-write.ts";
import { changeServers, knownServer, trigger } from "./mcp-changes.ts";
import { type AddRoute, anyValue, looseText } from "./route.ts";
import { readServersInEngine } from "./servers-in-engine.ts";
import type { ServerServices } from "./services.ts";
import { shownTo } from "./viewer-redaction.ts";

type Services = Pick<ServerServices, "engineMcpState">;

/**
 * The entry may be any value here, so that the handler's own checks decide on it and give their
 * own errors.
 */
const newEntry = z.object({ name: looseText, config: anyValue });
const enabledSwitch = z.object({ enabled: z.boolean("enabled must be a boolean") });

/**
 * Adds the routes for the servers themselves. The changing ones look up or check the server first,
 * let changeServers ask the host, and touch the stored entry and the engine only within `act`.
 */
export function registerMcpRoutes(route: AddRoute, { engineMcpState }: Services): void {
  route("GET /workspace/:id/mcp", async (context) => {
    const { config, workspace } = context;
    // Both steps get the path of the value within the config, since an entry by itself doesn't
    // show where it belongs.
    const shown = (name: string, value: unknown) =>
      shownTo(context, redactManagedRuntimeValue(value, ["mcp", name]), ["mcp", name]);
    // Not awaited yet: the engine is asked while the entries, connections and titles are read, and
    // its answer is collected further down.
    const inEngine = readServersInEngine(config, workspace);
    const items = await listMcp(config, workspace.id, workspace.path);
    const managed = await listLocalManagedMcpConnectionsSafe(config, workspace.id);
    const titles = await readDirectConnectionTitles(config, workspace.id);
    // Kept by name, so that each listed server finds its connection. A server without one gets
    // `managedOAuth: null`.
    const connections = new Map(
      managed.connections.map((one) => [one.name, shownTo(context, redactManagedRuntimeValue(one))]),
    );
    const signIns = await signInsOf(config, workspace, items);
    const { entries, deniesTools } = await inEngine;
    // Names already in the list, so that a server known to both the workspace and the engine
    // appears once, under `items`.
    const listed = new Set(items.map(({ name }) => name));
    // Needed for the servers of further files, to combine the workspace's stored settings with the
    // file's entry. Only type, url and enabled are taken from the engine's entry, so its other
    // fields don't get into the answer by this way.
    const runtime = await readRuntimeOpencodeConfig(config, workspace.id);
    // Add entries from the engine's further files.
    const others = entries
      .filter(({ name }) => !listed.has(name) && !isCloudName(name))
      .map(({ name, config: { type, url, enabled } }) => ({
        name,
        config: shown(name, mcpEntryOfFile(runtime, name, { type, url, enabled })),
        ...(deniesTools(name) && { hasNoTools: true }),
      }));
    // Each item is spread first, so that the redacted `config` and `engine` replace the raw ones.
    // Spread last, it would send the raw values. Optional facts are left out when they don't
    // apply: a server with tools has no `hasNoTools` at all, not `hasNoTools: false`.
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
    // The plugin asks for whatever folder it runs in, so one outside all workspaces gets empty
    // lists and no error.
    if (!workspace) return jsonResponse({ servers: [], connections: [] });
    const missing = await missingMcpServers(config, workspace);
    // Each message asks here, and mostly nothing is missing: the engine need not say more then.
    if (missing.length === 0) return jsonResponse({ servers: [], connections: [] });
    const { deniesTools } = await readServersInEngine(config, workspace);
    // A server whose tools are denied isn't reported, as its tools would not be there even if it
    // were connected.
    const names = missing.filter((name) => !deniesTools(name));
    const titles = await readDirectConnectionTitles(config, workspace.id);
    // Splits the names into two lists without overlap. If "docs" and a cloud connection titled
    // "Mail" are missing, the answer has "docs" in `servers` and "Mail" in `connections`. A
    // connection without a title appears by its name.
    return jsonResponse({
      servers: names.filter((name) => !isCloudName(name)),
      connections: names.filter(isCloudName).map((name) => titles.get(name) ?? name),
    });
  });

  route("POST /workspace/:id/mcp", { body: newEntry }, (context) => {
    const { config, workspace, body } = context;
    const { name } = body;
    // This and the checks below run before changeServers, so the host is asked only about an entry
    // that has passed them.
    validateUserMcpName(name);
    if (!body.config) throw new ApiError(400, "invalid_payload", "MCP config is required");
    const entry = ensurePlainObject(body.config);
    validateMcpConfig(entry);
    // The check is made for whole settings, so the entry is put where it would stand in them,
    // under `mcp` and its name.
    requireAcceptedSettings({ mcp: { [name]: entry } });
    return changeServers(context, {
      action: "mcp.add",
      summary: `Add MCP ${name}`,
      server: { [name]: entry },
      async act() {
        // The action comes from addMcp instead of being fixed, so that the trigger says what has
        // really happened to the entry.
        const { action } = await addMcp(config, workspace.id, name, entry);
        await pushMcpEntry(config, engineMcpState, workspace, name);
        return { summary: `Added MCP ${name}`, trigger: trigger(name, action) };
      },
    });
  });

  route("DELETE /workspace/:id/mcp/:name", async (context) => {
    const { name } = context.params;
    // Look the server up before the change, because its entry is gone afterwards. It serves twice:
    // in the question to the host, and in removeServer for ending the sign-in.
    const server = await knownServer(context, name);
    return changeServers(context, {
      action: "mcp.remove",
      summary: `Remove MCP ${name}`,
      server,
      async act() {
        // If nothing was removed, the trigger stays undefined, and changeServers then reports no
        // reload.
        const removed = await removeServer(context, engineMcpState, name, server[name]);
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
        // The places are tried in order, and the first that knows the name ends the search:
        // managed connections, then the workspace's own entries, then the engine's files. A name
        // found in two places is therefore switched only in the first. In the last case, the
        // switch is stored for a server that the workspace itself has no entry for.
        const applied =
          (await setLocalManagedMcpEnabled(config, workspace.id, name, enabled)) ||
          (await setMcpEnabled(config, workspace.id, name, enabled)) ||
          (mayBeOfFile && (await setFileMcpEnabled(config, workspace.id, name, enabled)));
        // Only trying shows whether the name exists, so this 404 comes after the host has agreed.
        // It also keeps an unknown name from being pushed to the engine.
        if (!applied) throw new ApiError(404, "mcp_not_found", `MCP ${name} not found in workspace config`);
        await pushMcpEntry(config, engineMcpState, workspace, name);
        // The "d" completes the verb: "Enable" becomes "Enabled", and "Disable" becomes
        // "Disabled".
        return { summary: `${verb}d MCP ${name}`, trigger: trigger(name, "updated") };
      },
    });
  });
}

/**
 * Finds the servers with a sign-in that the engine keeps. If that sign-in belongs to other workspaces, the server needs
 * one of its own.
 */
async function signInsOf(config: ServerConfig, workspace: WorkspaceInfo, items: readonly McpListItem[]) {
  // Read once for all servers, and looked up by name in the loop.
  const signedInAt = await readEngineSignIns();
  const signIns = new Map<string, { signedIn: true } | { signsInApart: true }>();
  for (const { name, config: entry } of items) {
    // This test comes first, so a sign-in of other workspaces isn't shown as this one's. Otherwise
    // the name and the address both have to match: if the engine has signed in to "docs" at one
    // address and the entry now names another, the server isn't shown as signed in.
    if (await isSignInOfOthers(config, workspace, name, entry)) signIns.set(name, { signsInApart: true });
    else if (hasEngineSignIn(entry) && signedInAt.get(name) === entry.url)
      signIns.set(name, { signedIn: true });
  }
  // A server to which neither applies is missing from the map, and spreading its undefined into
  // the item adds nothing.
  return signIns;
}

/** Removes a server with its sign-in. Returns false if there is none of this name. */
async function removeServer(
  context: WriteContext,
  engineMcpState: Services["engineMcpState"],
  name: string,
  entry: unknown,
): Promise<boolean> {
  const { config, workspace } = context;
  // The cloud's own server isn't removed as an entry. Signing out takes its place, and none of the
  // steps below run.
  if (name === TIDEWELL_CLOUD_MCP_NAME) return signOutOfCloud(config, engineMcpState);
  const wasManaged = await deleteLocalManagedMcp(config, workspace.id, name);
  // The workspace's entries are tried only if no managed connection had this name, so one call
  // removes one server.
  const removed = wasManaged || (await removeMcp(config, workspace.id, name));
  if (removed) await dropMcpClient(config, engineMcpState, workspace, name);
  // A managed server's sign-in isn't the engine's, so only other servers get here, and only if an
  // owner is recorded for the name. A failure is ignored on purpose: the server is already
  // removed, and an error would tell the client otherwise.
  if (removed && !wasManaged && (await readSignInOwners(config)).has(name)) {
    await endEngineSignIn(config, engineMcpState, workspace, name, entry).catch(() => {});
  }
  // A file can have a server of the same name, which the removed one has kept out.
  const { [name]: hidden } = removed ? await knownServer(context, name) : {};
  // After the removal, knownServer gives null unless another server has the name, so the files are
  // read again only if there is one to bring back.
  if (hidden) await haveFilesReadAgain(config, workspace);
  return removed;
}
