// The four operations on an MCP server behind OAuth.
import { isRecord } from "@tidewell/base/values.ts";
import { beginAuthorization, finishAuthorization } from "./authorization.ts";
import { noteMissingScope, storedAuthorizationServer } from "./discovery.ts";
import { EnterpriseMcpAnswerError, FAILURES, ScopeNeededError, SignInNeededError } from "./errors.ts";
import { type Operation, runOperation } from "./operation.ts";
import { renewCredential } from "./renewal.ts";
import { McpSession } from "./session.ts";
import type { EnterpriseMcpClient, EnterpriseMcpClientOptions, EnterpriseMcpCredential } from "./types.ts";

/** Limit for a list, which might otherwise never end. */
const MAX_TOOL_PAGES = 100;

/**
 * Listing and calling start as "handshake" too: `inSession` switches the failure kind to `request`
 * once the handshake is over.
 */
export function createEnterpriseMcpClient(options: EnterpriseMcpClientOptions): EnterpriseMcpClient {
  return {
    connect: (call) =>
      runOperation(options, call, "handshake", async (operation) => {
        if (await isStillSignedIn(operation)) return { status: "connected" };
        const authorizeUrl = await beginAuthorization(operation, call.authorizationId);
        return { status: "needs_auth", authorizeUrl };
      }),

    completeAuthorization: (call) =>
      runOperation(options, call, "callback", (operation) => finishAuthorization(operation, call)),

    listTools: (call) =>
      runOperation(options, call, "handshake", (operation) => inSession(operation, listAllTools)),

    callTool: (call) =>
      runOperation(options, call, "handshake", (operation) =>
        inSession(operation, (session) =>
          session.request("tools/call", { name: call.toolName, arguments: call.arguments }, call.onProgress),
        ),
      ),
  };
}

/**
 * Tries the stored credential on the server instead of judging it by its age. False leads
 * `connect` to a new sign-in; an error thrown here makes `connect` fail.
 */
async function isStillSignedIn(operation: Operation): Promise<boolean> {
  if (!(await operation.store.credentials.load(operation.context))) return false;
  // A credential that lacks a scope can still pass the handshake, so without this check `connect`
  // would answer "connected" and the user could never grant the scope.
  if ((await storedAuthorizationServer(operation))?.missingScope) return false;
  try {
    await inSession(operation, async () => {});
    return true;
  } catch (error) {
    // The caller wants a connection, so offer a new sign-in, even if the renewal fails only for the moment.
    if (operation.failedToRenew || error instanceof SignInNeededError) return false;
    // A sign-in with another account may help.
    if (error instanceof EnterpriseMcpAnswerError && error.httpStatus === 403) return false;
    // What is left, such as a status 500 without a failed renewal, is nothing a sign-in would
    // cure.
    throw error;
  }
}

/** Runs `work` between a handshake and a goodbye, with the stored credential or a renewed one. */
async function inSession<T>(operation: Operation, work: (session: McpSession) => Promise<T>): Promise<T> {
  const stored = await operation.store.credentials.load(operation.context);
  if (!stored) throw new SignInNeededError("the connection is not signed in.");
  const session = new McpSession(operation, accessWith(operation, stored));
  try {
    await session.handshake();
    // Set only after the handshake, so that an earlier error still counts as a failed connection,
    // and a later one as a failed request.
    operation.phase = "mcp-request";
    operation.failure = FAILURES.request;
    return await work(session);
  } catch (error) {
    // Stored before the error goes on, so that the next `connect` finds the scope and asks for it.
    if (error instanceof ScopeNeededError) await noteMissingScope(operation, error.scope);
    throw error;
  } finally {
    session.close();
  }
}

function accessWith(operation: Operation, stored: EnterpriseMcpCredential) {
  // Holds the newest credential, so that a second renewal starts from the first one's result and
  // not from the stored one it replaced.
  let current = stored;
  return {
    accessToken: stored.tokens.access_token,
    renew: async () => {
      // Set before the attempt and cleared only after success: if the renewal throws, the flag
      // stays true for `isStillSignedIn` to read.
      operation.failedToRenew = true;
      current = await renewCredential(operation, current);
      operation.failedToRenew = false;
      return current.tokens.access_token;
    },
  };
}

async function listAllTools(session: McpSession): Promise<Record<string, unknown>[]> {
  const tools: Record<string, unknown>[] = [];
  let cursor: string | undefined;
  for (let page = 0; page < MAX_TOOL_PAGES; page++) {
    const { tools: more, nextCursor } = await session.request("tools/list", cursor ? { cursor } : {});
    if (!Array.isArray(more)) throw new EnterpriseMcpAnswerError("the MCP server's tool list is no list.");
    tools.push(...more.filter(isRecord));
    // A missing, empty or non-text cursor marks the last page. With the cursors "a", "b" and then
    // none, three requests are sent: without a cursor, with "a" and with "b".
    if (typeof nextCursor !== "string" || nextCursor === "") return tools;
    cursor = nextCursor;
  }
  // Reached when page 100 still names a next one. The tools gathered so far are dropped, so a
  // caller never takes a partial list for the whole.
  throw new EnterpriseMcpAnswerError("the MCP server's tool list does not end.");
}
