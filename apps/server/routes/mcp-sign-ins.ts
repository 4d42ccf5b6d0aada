// Serves the sign-ins to MCP servers: those that this server manages, and those that the engine keeps itself.
import { homedir } from "node:os";
import { join } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";
import type { RouteContext } from "../core/route-table.ts";
import { connectMcpAnew } from "../engine/sync/mcp/mcp-live-status.ts";
import { isSignInOfOthers } from "../engine/sync/mcp/sign-in-owners.ts";
import { dropMcpClient, pushMcpEntry, replaceMcpClient } from "../mcp/entries/engine-clients.ts";
import { endEngineSignIn } from "../mcp/entries/engine-sign-ins.ts";
import {
  addManagedMcp,
  readManagedMcpRequest,
  requireFreeMcpName,
  signInApart,
} from "../mcp/entries/managed-add.ts";
import { connectedPage, speakingToPeople } from "../mcp/managed/callback-page.ts";
import { disconnectLocalManagedMcp } from "../mcp/managed/connections.ts";
import { handleLocalManagedMcpGateway } from "../mcp/managed/gateway.ts";
import {
  completeLocalManagedMcpAuthorization,
  startLocalManagedMcpAuthorization,
} from "../mcp/managed/sign-in.ts";
import { getLocalManagedMcpConnection } from "../mcp/managed/vault.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { redactManagedRuntimeValue } from "../platform/redaction/redaction.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { validateMcpName } from "../workspace/resources/validators.ts";
import { clientWrite, type WriteContext } from "./client-write.ts";
import { changeServers, knownServer, trigger } from "./mcp-changes.ts";
import { type AddRoute, anyFields } from "./route.ts";
import type { ServerServices } from "./services.ts";
import { shownTo } from "./viewer-redaction.ts";

type Services = Pick<ServerServices, "engineMcpState">;

/**
 * Adds the sign-in routes. Most follow one pattern: change the stored connection first, then push
 * it, so that the engine works with the new state.
 */
export function registerMcpSignInRoutes(route: AddRoute, { engineMcpState }: Services): void {
  // Needs only a config and a workspace, because the OAuth callback has no workspace in its path
  // and finds one by itself.
  const push = ({ config, workspace }: Pick<WriteContext, "config" | "workspace">, name: string) =>
    pushMcpEntry(config, engineMcpState, workspace, name);

  route("POST /workspace/:id/mcp/managed", { body: anyFields }, async (context) => {
    const { config, workspace, body } = context;
    const request = readManagedMcpRequest(body);
    const { name, serverUrl, oauth } = request;
    // Both the reading of the request and this check come before changeServers, so the host isn't
    // asked about a server that can't be added anyway.
    await requireFreeMcpName(config, workspace, name);
    return changeServers(context, {
      action: "mcp.add",
      summary: `Add TideWell-managed MCP ${name}`,
      server: { [name]: { url: serverUrl, signsInAt: oauth?.authorizationServerIssuer } },
      async act() {
        const start = await addManagedMcp(config, workspace, request);
        // Pushing passes on only the name, so the connection has to be stored by then.
        await push(context, name);
        const summary = `Added TideWell-managed MCP ${name}`;
        // The answer given here replaces the list of servers that changeServers would send, as its
        // outcome is spread last. The client gets the start of the sign-in with status 201.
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
    // The result has the name as its key, and null as the value if no such server is known.
    const { [name]: entry } = await knownServer(context, name);
    // The 404 covers two cases: no server of this name, and a server whose sign-in in the engine
    // doesn't belong to other workspaces. Without this test, a server that needs no connection of
    // its own would get one.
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
    // Start first and push afterwards, so that the engine gets the connection as the start has
    // left it. An error in the start leaves the engine as it was.
    const start = await startLocalManagedMcpAuthorization(context.config, context.workspace.id, name);
    await push(context, name);
    return jsonResponse(start);
  });

  // The provider opens this address in the user's browser, so the signed state is the only credential.
  const completeSignIn = async ({ config, url }: RouteContext) => {
    const query = url.searchParams;
    const state = query.get("state");
    const code = query.get("code");
    // A provider also comes back here if the user declines. Such an answer carries an `error`
    // instead of a code, and so ends in this 400.
    if (!state || !code) {
      const message = "OAuth callback is missing code or state";
      throw new ApiError(400, "managed_mcp_oauth_callback_invalid", message);
    }
    // `iss` names the authorization server that has answered. Not all providers send it, so its
    // absence is passed on as undefined and is no error here.
    const issuer = query.get("iss") ?? undefined;
    const { connection, workspaceId } = await completeLocalManagedMcpAuthorization(
      config,
      state,
      code,
      issuer,
    );
    // The workspace follows from the completed sign-in, not from the address. If it is no longer
    // in the config, the push is left out and the user still sees the page for a finished sign-in.
    const workspace = config.workspaces.find(({ id }) => id === workspaceId);
    if (workspace) await push({ config, workspace }, connection.name);
    return connectedPage(connection.name);
  };
  route("GET /mcp/oauth/callback", { access: "none" }, speakingToPeople(completeSignIn));

  // MCP over HTTP uses all three methods on one address: POST for messages, GET for the server's
  // stream, and DELETE to end a session. `as const` keeps the methods as literal types for the
  // route's pattern.
  for (const method of ["POST", "GET", "DELETE"] as const) {
    route(`${method} /mcp/managed/:workspaceId/:name`, { access: "none" }, ({ config, params, request }) =>
      handleLocalManagedMcpGateway(config, request, params.workspaceId, params.name),
    );
  }

  route("DELETE /workspace/:id/mcp/:name/auth", async (context) => {
    const { config, workspace, params } = context;
    const name = checkedName(params.name);
    const action = "mcp.auth.remove";
    // The result tells the two kinds of servers apart. With true, this server kept the sign-in,
    // and only the engine's client has to be renewed. With false, the sign-in is the engine's own,
    // and the second half of the handler ends it.
    if (await disconnectLocalManagedMcp(config, workspace.id, name)) {
      return clientWrite(context, {
        action,
        target: tidewellConfigPath(workspace.path),
        async act() {
          // Drop the old client before the push, so that the engine doesn't go on with one from
          // before the logout.
          await dropMcpClient(config, engineMcpState, workspace, name);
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
        // Read the entry again instead of using the one shown in the question, as it may have
        // changed while the host was deciding.
        const { [name]: entry } = await knownServer(context, name);
        // If the engine's sign-in wasn't ended, the client is replaced instead. If it was, a
        // server with `enabled: false` stays unconnected, so that a logout doesn't switch it on.
        if (await endEngineSignIn(config, engineMcpState, workspace, name, entry)) {
          // Connect again. A server that is only disconnected would show as "disabled", and offer no sign-in.
          if (isRecord(entry) && entry.enabled !== false) await connectMcpAnew(config, workspace, name);
        } else await replaceMcpClient(config, engineMcpState, workspace, name);
        return { summary: `Logged out MCP ${name}` };
      },
    });
  });
}

/**
 * Returns the trimmed name, which callers have to use from then on: " docs " is checked, looked up
 * and pushed as "docs". The validator's result isn't used, so it can refuse a name only by
 * throwing.
 */
function checkedName(given: string): string {
  const name = given.trim();
  validateMcpName(name);
  return name;
}
