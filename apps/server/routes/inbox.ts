// Lets clients put files for the agent into a workspace's inbox, and read them again.
import { dirname } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { makeFolderOutsideGit } from "@tidewell/base/repository.ts";
import { nonBlank } from "@tidewell/base/values.ts";
import { jsonResponse } from "../platform/http/http.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { listInbox, openInboxItem, requireGenuineBox, resolveInboxDir } from "../workspace/files/boxes.ts";
import { downloadResponse } from "../workspace/files/download.ts";
import { resolveClientPath, resolveSafeChildPath } from "../workspace/files/paths.ts";
import { receiveUpload } from "../workspace/files/receive-upload.ts";
import { replaceWithFile } from "../workspace/files/replace-file.ts";
import { clientWrite } from "./client-write.ts";
import { resolveInboxEnabled, resolveInboxMaxBytes } from "./inbox-outbox-settings.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { AddRoute } from "./route.ts";

export function registerInboxRoutes(route: AddRoute): void {
  // With the inbox switched off, the list is simply empty, while reading or uploading an item
  // answers 404.
  route("GET /workspace/:id/inbox", async ({ workspace }) =>
    jsonResponse({ items: resolveInboxEnabled() ? await listInbox(workspace.path) : [] }),
  );

  route("GET /workspace/:id/inbox/:inboxId", async ({ workspace, params }) => {
    requireInbox();
    const { path, file } = await openInboxItem(workspace.path, params.inboxId);
    if (!file) throw new ApiError(404, "inbox_item_not_found", "Inbox item not found");
    return downloadResponse(file, { path, disposition: "attachment" });
  });

  // Don't ask the host: a file in the inbox has no effect until somebody uses it.
  route("POST /workspace/:id/inbox", { workspace: workspaceWithInbox }, async (context) => {
    const { workspace, request, url } = context;
    const inbox = resolveInboxDir(workspace.path);
    await requireGenuineBox(workspace.path, "inbox");
    // Makes the folder around the inbox, not the inbox itself. The upload is received there, so an
    // unfinished file doesn't lie among the inbox's items.
    await makeFolderOutsideGit(dirname(inbox));

    const options = { folder: dirname(inbox), maxBytes: resolveInboxMaxBytes() };
    return receiveUpload(request, options, async ({ temporary, bytes, ...form }) => {
      // The path in the address comes first, then the one in the form, then the file's own name.
      // Blank ones are skipped: with "?path=" and a form path of "docs/a.txt", the file goes to
      // docs/a.txt.
      const wanted = [url.searchParams.get("path"), form.path].find(nonBlank) ?? form.fileName;
      const path = await resolveClientPath(inbox, wanted);
      const target = resolveSafeChildPath(inbox, path);
      return clientWrite(context, {
        action: "workspace.inbox.upload",
        target,
        async act() {
          // Checked again, because the inbox may have been exchanged for something else while the
          // upload was coming in.
          await requireGenuineBox(workspace.path, "inbox");
          await replaceWithFile({ root: inbox, path: target }, temporary);
          return { summary: `Uploaded ${path} to inbox`, answer: () => ({ ok: true, path, bytes }) };
        },
      });
    });
  });
}

/** Finds the workspace, unless this server takes no files. */
export async function workspaceWithInbox(config: ServerConfig, id: string) {
  // Comes before the search, so a server without an inbox gives the same answer for known and
  // unknown workspaces.
  requireInbox();
  return resolveWorkspace(config, id);
}

function requireInbox(): void {
  // The setting is read at each call and not kept from the registration of the routes.
  if (!resolveInboxEnabled()) throw new ApiError(404, "inbox_disabled", "Workspace inbox is disabled");
}
