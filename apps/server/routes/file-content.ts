// Clients read and write single files anywhere in a workspace.

import { ApiError } from "@tidewell/base/errors.ts";
import { z } from "zod";
import { jsonResponse } from "../platform/http/http.ts";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import { changedLines } from "../workspace/changes/approval-details.ts";
import { fileRevision } from "../workspace/files/catalog.ts";
import { decodeBase64, fileNotFound, readInlineText, requireInlineSize } from "../workspace/files/content.ts";
import { downloadResponse } from "../workspace/files/download.ts";
import type { FileSessionStore } from "../workspace/files/file-sessions.ts";
import { contentTypeForPath, isSupportedWorkspaceTextFilePath } from "../workspace/files/file-types.ts";
import { invalidPath, resolveClientPath, resolveSafeChildPath } from "../workspace/files/paths.ts";
import { entryPlaces, kindOf, openWithin, statWithin } from "../workspace/files/real-place.ts";
import { checkReplaceable, replaceWithContent } from "../workspace/files/replace-file.ts";
import { clientWrite, type WriteContext } from "./client-write.ts";
import { type AddRoute, anyValue } from "./route.ts";

/** The time is the file's when the writer last saw it; `force` has it ignored. */
const write = z.object({ path: anyValue, baseUpdatedAt: anyValue, force: anyValue });
const bytes = write.extend({ dataBase64: anyValue });
const text = write.extend({ content: anyValue });

export function registerFileContentRoutes(route: AddRoute, sessions: FileSessionStore): void {
  route("GET /workspace/:id/files/content", async ({ workspace, url }) =>
    jsonResponse(await readInlineText(workspace.path, url.searchParams.get("path"))),
  );

  route("GET /workspace/:id/files/stat", async ({ workspace, url }) => {
    const { path, target } = await requestedFile(workspace, url);
    const stats = await statWithin(workspace.path, target);
    if (!stats) return jsonResponse({ ok: true, path, exists: false });
    const { size, mtimeMs: updatedAt } = stats;
    return jsonResponse({ ok: true, path, exists: true, kind: kindOf(stats), size, updatedAt });
  });

  route("GET /workspace/:id/files/raw", async ({ workspace, url }) => {
    const { path, target } = await requestedFile(workspace, url);
    const file = await openWithin(workspace.path, target);
    if (!file) throw fileNotFound();
    return downloadResponse(file, { path, disposition: "inline", contentType: contentTypeForPath(path) });
  });

  route("POST /workspace/:id/files/raw", { body: bytes }, async (context) => {
    const { workspace, body } = context;
    const path = await resolveClientPath(workspace.path, body.path);
    const content = decodeBase64(requireText(body.dataBase64, "dataBase64"));
    return replace(context, { path, content, details: `${content.length} bytes` });
  });

  route("POST /workspace/:id/files/content", { body: text }, async (context) => {
    const { workspace, body } = context;
    const path = await resolveClientPath(workspace.path, body.path);
    if (!isSupportedWorkspaceTextFilePath(path)) {
      throw invalidPath("Only supported text artifact files can be edited inline");
    }
    const content = requireText(body.content, "content");
    const current = await readInlineText(workspace.path, path).catch(() => undefined);
    const details = changedLines(current?.content ?? "", content);
    return replace(context, { path, content: Buffer.from(content), details });
  });

  const replace = async (
    context: WriteContext & { body: z.output<typeof write> },
    { path, content, details }: { path: string; content: Buffer; details: string },
  ) => {
    const { workspace, body } = context;
    requireInlineSize(content.length);
    const target = resolveSafeChildPath(workspace.path, path);
    const replacement = { root: workspace.path, path: target, baseUpdatedAt: seenTime(body) };
    // The host is not asked about what would fail anyway.
    await checkReplaceable(replacement);
    return clientWrite(context, {
      action: "workspace.file.write",
      target,
      ask: { summary: `Write ${path}`, details, paths: () => entryPlaces(workspace.path, [target]) },
      async act() {
        const stats = await replaceWithContent(replacement, content);
        sessions.recordWorkspaceEvent(workspace.id);
        const facts = { bytes: content.length, updatedAt: stats.mtimeMs, revision: fileRevision(stats) };
        return { summary: `Wrote ${path}`, answer: () => ({ ok: true, path, ...facts }) };
      },
    });
  };
}

async function requestedFile({ path: root }: WorkspaceInfo, { searchParams }: URL) {
  const path = await resolveClientPath(root, searchParams.get("path"));
  return { path, target: resolveSafeChildPath(root, path) };
}

function requireText(value: unknown, name: string): string {
  if (typeof value !== "string") throw new ApiError(400, "invalid_payload", `${name} must be a string`);
  return value;
}

function seenTime({ baseUpdatedAt, force }: z.output<typeof write>): number | undefined {
  const isTime = typeof baseUpdatedAt === "number" && Number.isFinite(baseUpdatedAt);
  return isTime && force !== true ? baseUpdatedAt : undefined;
}
