// Keeps copies of files that a person attaches in the app.
import { rename } from "node:fs/promises";
import { nonBlank } from "@tidewell/base/values.ts";
import { addCopy, changedCopies, makeCopiesFolder, removeUnsentCopy } from "../engine/calls/kept-copies.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { receiveUpload } from "../workspace/files/receive-upload.ts";
import { clientWrite } from "./client-write.ts";
import { workspaceWithInbox } from "./inbox.ts";
import { resolveInboxMaxBytes } from "./inbox-outbox-settings.ts";
import type { AddRoute } from "./route.ts";

export function registerAttachedFileRoutes(route: AddRoute): void {
  // The form's field `path` says where the file itself lies, if that is on this computer.
  route("POST /workspace/:id/attached-files", { workspace: workspaceWithInbox }, async (context) => {
    const { path: root } = context.workspace;
    const options = { folder: await makeCopiesFolder(root), maxBytes: resolveInboxMaxBytes() };
    return receiveUpload(context.request, options, async ({ temporary, path: original, fileName }) => {
      const name = nonBlank(fileName) ?? "attachment";
      const bring = (path: string) => rename(temporary, path);
      return clientWrite(context, {
        action: "workspace.files.attach",
        target: options.folder,
        async act() {
          const path = await addCopy(root, { name, original, bring });
          return { summary: `Attached ${name}`, target: path, answer: () => ({ path }) };
        },
      });
    });
  });

  // Removes a file that was attached but never sent. Any other stays.
  route("DELETE /workspace/:id/attached-files", async ({ workspace, url }) => {
    await removeUnsentCopy(workspace.path, url.searchParams.get("path") ?? "");
    return jsonResponse({ ok: true });
  });

  route("GET /workspace/:id/attached-files/changed", async ({ workspace, url }) => {
    const folders = await changedCopies(workspace.path, url.searchParams.get("conversation") ?? "");
    return jsonResponse({ folders });
  });
}
