// Clients put files into a workspace's inbox for the agent, and fetch them again.
import { dirname } from "node:path";
import { requireClientScope } from "../core/auth.ts";
import { addRoute, type Route } from "../core/route-table.ts";
import { ApiError } from "../platform/base/errors.ts";
import { nonBlank } from "../platform/base/util.ts";
import { ensureWritable, jsonResponse } from "../platform/http/http.ts";
import { listInbox, openInboxItem, requireGenuineBox, resolveInboxDir } from "../workspace/files/boxes.ts";
import { downloadResponse } from "../workspace/files/download.ts";
import { resolveClientPath, resolveSafeChildPath } from "../workspace/files/paths.ts";
import { receiveUpload } from "../workspace/files/receive-upload.ts";
import { replaceWithFile } from "../workspace/files/replace-file.ts";
import { resolveInboxEnabled, resolveInboxMaxBytes } from "./capabilities.ts";
import { resolveWorkspace } from "./resolve.ts";
import { recordWrite } from "./write-pattern.ts";

export function registerInboxRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/workspace/:id/inbox", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    return jsonResponse({ items: resolveInboxEnabled() ? await listInbox(workspace.path) : [] });
  });

  addRoute(routes, "GET", "/workspace/:id/inbox/:inboxId", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    requireInbox();
    const { path, file } = await openInboxItem(workspace.path, params.inboxId ?? "");
    if (!file) throw new ApiError(404, "inbox_item_not_found", "Inbox item not found");
    return downloadResponse(file, { path, disposition: "attachment" });
  });

  // The host is not asked: a file in the inbox changes nothing until somebody uses it.
  addRoute(routes, "POST", "/workspace/:id/inbox", "client", async (context) => {
    const { config, params, request, url } = context;
    ensureWritable(config);
    requireClientScope(context, "collaborator");
    requireInbox();
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const inbox = resolveInboxDir(workspace.path);
    await requireGenuineBox(workspace.path, "inbox");

    const options = { folder: dirname(inbox), maxBytes: resolveInboxMaxBytes() };
    return receiveUpload(request, options, async ({ temporary, bytes, ...form }) => {
      const wanted = [url.searchParams.get("path"), form.path].find(nonBlank) ?? form.fileName;
      const path = await resolveClientPath(inbox, wanted);
      const target = resolveSafeChildPath(inbox, path);
      await requireGenuineBox(workspace.path, "inbox");
      await replaceWithFile({ root: inbox, path: target }, temporary);
      const summary = `Uploaded ${path} to inbox`;
      await recordWrite(context, workspace, { action: "workspace.inbox.upload", target, summary });
      return jsonResponse({ ok: true, path, bytes });
    });
  });
}

function requireInbox(): void {
  if (!resolveInboxEnabled()) throw new ApiError(404, "inbox_disabled", "Workspace inbox is disabled");
}
