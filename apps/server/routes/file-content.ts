// Lets clients read and write single files anywhere in a workspace.

import { isUtf8 } from "node:buffer";
import { basename } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { fileTooLarge } from "@tidewell/base/read-file.ts";
import * as z from "zod";
import { hasClientScope } from "../core/auth.ts";
import type { RouteContext } from "../core/route-table.ts";
import { jsonResponse } from "../platform/http/http.ts";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import { beginningOf, changedLines, isReadable } from "../workspace/changes/approval-details.ts";
import { fileRevision } from "../workspace/files/catalog.ts";
import {
  decodeBase64,
  fileNotFound,
  type InlineText,
  readInlineText,
  requireInlineSize,
  requireWholeLetters,
} from "../workspace/files/content.ts";
import { downloadResponse } from "../workspace/files/download.ts";
import type { FileSessionStore } from "../workspace/files/file-sessions.ts";
import {
  contentTypeForPath,
  isBinaryPath,
  isSupportedWorkspaceTextFilePath,
} from "../workspace/files/file-types.ts";
import { noteWriting } from "../workspace/files/left-over-files.ts";
import { isLoadedPlace } from "../workspace/files/loaded-places.ts";
import { invalidPath, resolveClientPath, resolveSafeChildPath } from "../workspace/files/paths.ts";
import {
  entryPlaces,
  kindOf,
  openWithin,
  requireRealPathWithin,
  statWithin,
} from "../workspace/files/real-place.ts";
import { checkReplaceable, replaceWithContent } from "../workspace/files/replace-file.ts";
import { clientWrite, type WriteContext } from "./client-write.ts";
import { type AddRoute, anyValue } from "./route.ts";
import { textShownTo } from "./viewer-redaction.ts";

/**
 * The members of a write. `baseUpdatedAt` is the file's time when the writer last read it; `force` ignores that time.
 */
const write = z.object({ path: anyValue, baseUpdatedAt: anyValue, force: anyValue });
/**
 * Raw writes carry any bytes as base64, and so aren't bound to the text file types that the other
 * write accepts.
 */
const bytes = write.extend({ dataBase64: anyValue });
const text = write.extend({ content: anyValue });

/**
 * Both reading routes ask `readSettingsForViewer` first, and both writing routes turn their input
 * into a buffer and end in `replace`. That constant is defined after the routes that use it, which
 * works because the handlers run only once a request arrives.
 */
export function registerFileContentRoutes(route: AddRoute, sessions: FileSessionStore): void {
  route("GET /workspace/:id/files/content", async (context) => {
    const { workspace, url } = context;
    const { path, target } = await requestedFile(workspace, url);
    const settings = await readSettingsForViewer(context, path, target);
    return jsonResponse(settings ?? (await readInlineText(workspace.path, path)));
  });

  route("GET /workspace/:id/files/stat", async ({ workspace, url }) => {
    const { path, target } = await requestedFile(workspace, url);
    const stats = await statWithin(workspace.path, target);
    // A missing file is a normal answer here, whereas the raw route answers it with an error.
    if (!stats) return jsonResponse({ ok: true, path, exists: false });
    const { size, mtimeMs: updatedAt } = stats;
    return jsonResponse({ ok: true, path, exists: true, kind: kindOf(stats), size, updatedAt });
  });

  route("GET /workspace/:id/files/raw", async (context) => {
    const { workspace, url } = context;
    const { path, target } = await requestedFile(workspace, url);
    const settings = await readSettingsForViewer(context, path, target);
    // Viewers get the redacted text from memory. This must stay ahead of opening the file, whose
    // bytes would go out with the secrets in them.
    if (settings) {
      return new Response(settings.content, { headers: { "Content-Type": contentTypeForPath(path) } });
    }
    const file = await openWithin(workspace.path, target);
    if (!file) throw fileNotFound();
    return downloadResponse(file, { path, disposition: "inline", contentType: contentTypeForPath(path) });
  });

  route("POST /workspace/:id/files/raw", { body: bytes }, async (context) => {
    const { workspace, body } = context;
    const path = await resolveClientPath(workspace.path, body.path);
    return replace(context, path, decodeBase64(requireText(body.dataBase64, "dataBase64")));
  });

  route("POST /workspace/:id/files/content", { body: text }, async (context) => {
    const { workspace, body } = context;
    const path = await resolveClientPath(workspace.path, body.path);
    if (!isSupportedWorkspaceTextFilePath(path)) {
      throw invalidPath("Only supported text artifact files can be edited inline");
    }
    const content = requireText(body.content, "content");
    await requireWholeLetters(workspace.path, path, content);
    return replace(context, path, Buffer.from(content));
  });

  const replace = async (
    context: WriteContext & { body: z.output<typeof write> },
    path: string,
    content: Buffer,
  ) => {
    const { workspace, body } = context;
    // Counts bytes, not letters: "ä" written as text takes two.
    requireInlineSize(content.length);
    const target = resolveSafeChildPath(workspace.path, path);
    const replacement = { root: workspace.path, path: target, baseUpdatedAt: seenTime(body) };
    // Check first, so that the host isn't asked about a write that would fail anyway.
    await checkReplaceable(replacement);
    // The description compares the new content with the file as it is now, so it has to be made
    // before the write.
    const details = await describeChange(workspace, path, content);
    return clientWrite(context, {
      action: "workspace.file.write",
      target,
      ask: { summary: `Write ${path}`, details, paths: () => entryPlaces(workspace.path, [target]) },
      // Runs as the last step of `clientWrite`. It uses the same `replacement` as the check above,
      // so the time that the writer last saw goes along to the actual write.
      async act() {
        // The note comes before the write, so that it exists even if the write is cut short.
        await noteWriting(context.config, workspace, target);
        const stats = await replaceWithContent(replacement, content);
        // Reached only if the replacement succeeded, so a failed write doesn't move the cursor.
        sessions.recordWorkspaceEvent(workspace.id);
        // `updatedAt` is the new file's own time. A client can send it as `baseUpdatedAt` with its
        // next write, without reading the file again.
        const facts = { bytes: content.length, updatedAt: stats.mtimeMs, revision: fileRevision(stats) };
        return { summary: `Wrote ${path}`, answer: () => ({ ok: true, path, ...facts }) };
      },
    });
  };
}

/**
 * Describes a change for the host. Any text may be a program. A file that the engine would load is shown whole, or
 * refused.
 */
async function describeChange({ path: root }: WorkspaceInfo, path: string, content: Buffer): Promise<string> {
  if (isBinaryPath(path)) return `${content.length} bytes`;
  // A file that is missing or can't be read as inline text counts as empty, so the whole content
  // then appears as new.
  const current = await readInlineText(root, path).catch(() => undefined);
  const change = changedLines(current?.content ?? "", content.toString("utf8"));
  // A short change never needs the second check. A long one is returned whole only for a loaded
  // place.
  if (isReadable(change) || (await isLoadedPlace(root, resolveSafeChildPath(root, path)))) return change;
  const size = `${content.length} bytes, too many to be shown`;
  // Content that isn't valid UTF-8 gets its size alone, as its beginning would not be legible
  // text.
  return isUtf8(content) ? `${size}. The change begins:\n${beginningOf(change)}` : size;
}

/**
 * Returns the engine's settings without secrets if a viewer reads them, even through links. Returns undefined for all
 * other files and readers.
 */
async function readSettingsForViewer(
  context: RouteContext & { workspace: WorkspaceInfo },
  path: string,
  target: string,
): Promise<InlineText | undefined> {
  if (hasClientScope(context, "collaborator")) return undefined;
  const root = context.workspace.path;
  // The name is taken from the real place, so a link `notes.txt` that leads to `opencode.json` is
  // still recognised as settings.
  const place = await requireRealPathWithin(root, target);
  // The whole name must match, in any case: `OpenCode.JSONC` does, `my-opencode.json` and
  // `opencode.json.bak` don't.
  if (!/^(?:opencode|tidewell)\.jsonc?$/i.test(basename(place))) return undefined;
  const file = await readInlineText(root, path);
  // Larger settings are refused. Returning undefined instead would make the callers send the file
  // unredacted.
  if (file.bytes > MAX_CONFIG_BYTES) throw fileTooLarge(path, MAX_CONFIG_BYTES);
  // Only the content is replaced, so `bytes` still counts the text before redaction.
  return { ...file, content: textShownTo(context, file.content) ?? "" };
}

/**
 * Gives both forms of a place: `path` goes into answers, messages and checks of the file type,
 * `target` is used to reach the file.
 */
async function requestedFile({ path: root }: WorkspaceInfo, { searchParams }: URL) {
  const path = await resolveClientPath(root, searchParams.get("path"));
  return { path, target: resolveSafeChildPath(root, path) };
}

function requireText(value: unknown, name: string): string {
  // An empty string passes, so a client can empty a file.
  if (typeof value !== "string") throw new ApiError(400, "invalid_payload", `${name} must be a string`);
  return value;
}

function seenTime({ baseUpdatedAt, force }: z.output<typeof write>): number | undefined {
  // JSON can yield an infinite number, as 1e999 does. Such a value, or a time sent as a string,
  // counts as no time at all, and the write then goes ahead without one. Only `force: true` drops
  // a valid time; "true" doesn't.
  const isTime = typeof baseUpdatedAt === "number" && Number.isFinite(baseUpdatedAt);
  return isTime && force !== true ? baseUpdatedAt : undefined;
}
