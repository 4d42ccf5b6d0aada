// Serves file browsers: a list of a workspace's files, and changes that the host approves together.
import { resolve } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, nonBlank } from "@tidewell/base/values.ts";
import * as z from "zod";
import { hasClientScope } from "../core/auth.ts";
import type { RouteContext } from "../core/route-table.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import {
  listWorkspaceCatalogEntries,
  parseCatalogLimit,
  readCatalogPage,
} from "../workspace/files/catalog.ts";
import {
  type FileSession,
  type FileSessionStore,
  parseFileSessionTtlMs,
  serializeFileSession,
} from "../workspace/files/file-sessions.ts";
import { KeptListings } from "../workspace/files/kept-listings.ts";
import { assertNothingUnread } from "../workspace/files/loaded-places.ts";
import {
  type FileOperation,
  type OperationResult,
  parseFileOperations,
  pathsOf,
  runFileOperation,
} from "../workspace/files/operations.ts";
import { resolveClientPath } from "../workspace/files/paths.ts";
import { entryPlaces } from "../workspace/files/real-place.ts";
import { withOwnWork } from "../workspace/trust/own-work.ts";
import { requireApproval } from "./client-write.ts";
import { type AddRoute, anyValue } from "./route.ts";

export function registerFileSessionRoutes(route: AddRoute, sessions: FileSessionStore): void {
  const listings = new KeptListings<FileSession>();

  const wanted = z.object({ ttlSeconds: anyValue, write: anyValue });
  // Opening a session changes no file, so it isn't declared as a write. Whether the session may
  // write is settled once, here: the client must not have declined it, the server must not be
  // read-only, and the token needs the collaborator scope.
  route("POST /workspace/:id/files/sessions", { writes: false, body: wanted }, (context) => {
    const { config, workspace, actor, body } = context;
    const session = sessions.create({
      workspaceId: workspace.id,
      actorTokenHash: actor?.tokenHash ?? "",
      canWrite: body.write !== false && !config.readOnly && hasClientScope(context, "collaborator"),
      ttlMs: parseFileSessionTtlMs(body.ttlSeconds),
    });
    return jsonResponse({ session: serializeFileSession(session) });
  });

  route("DELETE /files/sessions/:sessionId", { writes: false }, (context) => {
    const { session } = resolveFileSession(context, sessions);
    sessions.close(session.id);
    // The kept listing belongs to the session and has to go with it.
    listings.drop(session);
    return jsonResponse({ ok: true });
  });

  route("GET /files/sessions/:sessionId/catalog/snapshot", async (context) => {
    const { session, workspace } = resolveFileSession(context, sessions);
    const query = context.url.searchParams;
    // A blank prefix means the whole workspace and never reaches the path check.
    const prefix =
      nonBlank(query.get("prefix")) && (await resolveClientPath(workspace.path, query.get("prefix")));
    const after = query.get("after") || undefined;
    const limit = parseCatalogLimit(query.get("limit"));
    // The two switches have opposite defaults: folders are listed unless the value is exactly
    // "false", and heavy directories are left out only if it is exactly "true".
    const includeDirs = query.get("includeDirs") !== "false";
    const excludeHeavyDirectories = query.get("excludeHeavyDirectories") === "true";

    // Read the cursor before listing. A change recorded meanwhile then leaves the client with an
    // older cursor, so it can notice the change; read afterwards, the cursor would hide it.
    const cursor = sessions.cursor(workspace.id);
    const filter = { prefix, includeDirs, excludeHeavyDirectories };
    // Holds the cursor beside the filter, so that a listing from before a recorded change, or for
    // another filter, can be told apart.
    const state = { cursor, ...filter };
    // Only a request for a later page looks for a kept listing. The first page lists the workspace
    // anew.
    const listing =
      (after !== undefined && listings.get(session, state)) ||
      (await listWorkspaceCatalogEntries(workspace.path, filter, context.request.signal));
    // With files a, b and c and a limit of 2, the first page holds a and b, is truncated and names
    // b as `nextAfter`. The request with `after=b` then gets c.
    const { total, truncated, items } = await readCatalogPage(workspace.path, listing.found, {
      after,
      limit,
    });
    // A listing is worth its memory only while another page is to come.
    if (truncated) listings.keep(session, state, listing);
    else listings.drop(session);
    return jsonResponse({
      sessionId: context.params.sessionId,
      workspaceId: workspace.id,
      generatedAt: Date.now(),
      cursor,
      total,
      incomplete: listing.skipped.length > 0,
      skippedDirectories: listing.skipped,
      truncated,
      ...(truncated && { nextAfter: items.at(-1)?.path }),
      items,
    });
  });

  // The results of the operations are only in the answer, not in the audit log.
  route("POST /files/sessions/:sessionId/ops", async (context) => {
    const { session, workspace } = resolveFileSession(context, sessions);
    if (!session.canWrite) throw new ApiError(403, "forbidden", "File session is read-only");
    const body = ensurePlainObject(await readJsonBody(context.request));
    // The whole list is parsed before the host is asked and before the first operation runs.
    const operations = await parseFileOperations(workspace.path, body.operations);
    const paths = pathsOf(operations);
    if (paths.length > 0) {
      if (context.config.approval.mode === "manual") await assertNothingUnread(workspace.path, operations);
      // One approval covers the whole list, with one line for each operation in the details.
      await requireApproval({ ...context, workspace }, "workspace.files.session.ops", {
        summary: `Apply ${operations.length} file operation(s) via file session`,
        details: operations.map(describeOperation).join("\n"),
        paths: () => entryPlaces(workspace.path, paths),
      });
    }
    const items: OperationResult[] = [];
    const run = async () => {
      // The operations run one after another, so a later one can build on an earlier one. A result
      // that isn't ok neither stops the rest nor undoes what is done, and `items` keeps the order
      // of the request.
      for (const operation of operations) {
        const result = await runFileOperation(workspace.path, operation);
        if (result.ok) sessions.recordWorkspaceEvent(workspace.id);
        items.push(result);
      }
    };
    await withOwnWork(context.config.folderGuard, workspace.path, run, () => paths);
    return jsonResponse({ items, cursor: sessions.cursor(workspace.id) });
  });
}

/**
 * An operation from a.md to b.md reads as its type and "a.md → b.md". Places that it doesn't have
 * vanish, because `flatMap` flattens the empty array.
 */
function describeOperation({ type, recursive, path, from, to }: FileOperation): string {
  const places = [path, from, to].flatMap((place) => place?.path ?? []);
  return `${type} ${places.join(" → ")}${recursive ? " with everything in it" : ""}`;
}

/** Returns the caller's own session, and its workspace with the present configuration. */
function resolveFileSession(
  { config, params, actor }: Pick<RouteContext, "config" | "actor"> & { params: { sessionId: string } },
  sessions: FileSessionStore,
): { session: FileSession; workspace: WorkspaceInfo } {
  const session = sessions.get(params.sessionId);
  if (!session) throw new ApiError(404, "file_session_not_found", "File session not found");
  // A caller without a token hash is refused even if the session has none either, so two missing
  // hashes never count as a match.
  if (!actor?.tokenHash || actor.tokenHash !== session.actorTokenHash) {
    throw new ApiError(403, "forbidden", "File session does not belong to this token");
  }
  // The workspace may have left the configuration since the session was opened, so it is looked up
  // for each request.
  const workspace = config.workspaces.find(({ id }) => id === session.workspaceId);
  if (!workspace) {
    throw new ApiError(404, "workspace_not_found", "Workspace not found for this file session");
  }
  return { session, workspace: { ...workspace, path: resolve(workspace.path) } };
}
