// Clients read and write single files anywhere in a workspace.
import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import { fileRevision } from "../workspace/files/catalog.ts";
import { decodeBase64, fileNotFound, readInlineText, requireInlineSize } from "../workspace/files/content.ts";
import { downloadResponse } from "../workspace/files/download.ts";
import type { FileSessionStore } from "../workspace/files/file-sessions.ts";
import { contentTypeForPath, isSupportedWorkspaceTextFilePath } from "../workspace/files/file-types.ts";
import { invalidPath, resolveClientPath, resolveSafeChildPath } from "../workspace/files/paths.ts";
import { kindOf, openWithin, statWithin } from "../workspace/files/real-place.ts";
import { checkReplaceable, replaceWithContent } from "../workspace/files/replace-file.ts";
import { requirePlacesApproval } from "./file-approval.ts";
import { resolveWorkspace } from "./resolve.ts";
import { beginWrite, recordWrite } from "./write-pattern.ts";

const ACTION = "workspace.file.write";

export function registerFileContentRoutes(routes: Route[], sessions: FileSessionStore): void {
  addRoute(routes, "GET", "/workspace/:id/files/content", "client", async ({ config, params, url }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    return jsonResponse(await readInlineText(workspace.path, url.searchParams.get("path")));
  });

  addRoute(routes, "GET", "/workspace/:id/files/stat", "client", async (context) => {
    const { root, path, target } = await requestedFile(context);
    const stats = await statWithin(root, target);
    if (!stats) return jsonResponse({ ok: true, path, exists: false });
    const { size, mtimeMs: updatedAt } = stats;
    return jsonResponse({ ok: true, path, exists: true, kind: kindOf(stats), size, updatedAt });
  });

  addRoute(routes, "GET", "/workspace/:id/files/raw", "client", async (context) => {
    const { root, path, target } = await requestedFile(context);
    const file = await openWithin(root, target);
    if (!file) throw fileNotFound();
    return downloadResponse(file, { path, disposition: "inline", contentType: contentTypeForPath(path) });
  });

  addRoute(routes, "POST", "/workspace/:id/files/raw", "client", async (context) => {
    const workspace = await beginWrite(context);
    const body = ensurePlainObject(await readJsonBody(context.request));
    const path = await resolveClientPath(workspace.path, body.path);
    const content = decodeBase64(requireText(body, "dataBase64"));
    return write(context, { sessions, workspace, path, content, body });
  });

  addRoute(routes, "POST", "/workspace/:id/files/content", "client", async (context) => {
    const workspace = await beginWrite(context);
    const body = ensurePlainObject(await readJsonBody(context.request));
    const path = await resolveClientPath(workspace.path, body.path);
    if (!isSupportedWorkspaceTextFilePath(path)) {
      throw invalidPath("Only supported text artifact files can be edited inline");
    }
    const content = Buffer.from(requireText(body, "content"));
    return write(context, { sessions, workspace, path, content, body });
  });
}

async function requestedFile({ config, params, url }: RouteContext) {
  const { path: root } = await resolveWorkspace(config, params.id ?? "");
  const path = await resolveClientPath(root, url.searchParams.get("path"));
  return { root, path, target: resolveSafeChildPath(root, path) };
}

function requireText(body: Record<string, unknown>, name: string): string {
  const text = body[name];
  if (typeof text !== "string") throw new ApiError(400, "invalid_payload", `${name} must be a string`);
  return text;
}

interface FileWrite {
  sessions: FileSessionStore;
  workspace: WorkspaceInfo;
  path: string;
  content: Buffer;
  body: Record<string, unknown>;
}

async function write(context: RouteContext, request: FileWrite): Promise<Response> {
  const { sessions, workspace, path, content, body } = request;
  requireInlineSize(content.length);
  const target = resolveSafeChildPath(workspace.path, path);
  const replacement = { root: workspace.path, path: target, baseUpdatedAt: seenTime(body) };
  // The host is not asked about what would fail anyway.
  await checkReplaceable(replacement);
  await requirePlacesApproval(context, workspace, {
    action: ACTION,
    summary: `Write ${path}`,
    paths: [target],
  });

  const stats = await replaceWithContent(replacement, content);
  sessions.recordWorkspaceEvent(workspace.id);
  await recordWrite(context, workspace, { action: ACTION, target, summary: `Wrote ${path}` });
  return jsonResponse({
    ok: true,
    path,
    bytes: content.length,
    updatedAt: stats.mtimeMs,
    revision: fileRevision(stats),
  });
}

/** The modification time that the writer has seen, unless it is to be ignored. */
function seenTime({ baseUpdatedAt, force }: Record<string, unknown>): number | undefined {
  const isTime = typeof baseUpdatedAt === "number" && Number.isFinite(baseUpdatedAt);
  return isTime && force !== true ? baseUpdatedAt : undefined;
}
