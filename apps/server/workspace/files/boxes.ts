// The two folders through which files pass between clients and the agent: the inbox and the outbox.
import { type FileHandle, lstat } from "node:fs/promises";
import { join } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { withStats } from "./file-stats.ts";
import { joinAllowed, resolveClientPath, resolveSafeChildPath, traversal } from "./paths.ts";
import { openWithin } from "./real-place.ts";
import { type Found, walkFolder } from "./walk.ts";

const BOXES_FOLDER = join(".opencode", "tidewell");

export type BoxName = "inbox" | "outbox";

export interface BoxItem {
  id: string;
  /** Path below the box. */
  path: string;
  size: number;
  updatedAt: number;
}

export function resolveInboxDir(workspaceRoot: string): string {
  return join(workspaceRoot, BOXES_FOLDER, "inbox");
}

/** Throws if a link leads the box elsewhere. A missing box is fine. */
export async function requireGenuineBox(workspaceRoot: string, box: BoxName): Promise<void> {
  let path = workspaceRoot;
  for (const name of [".opencode", "tidewell", box]) {
    path = join(path, name);
    const info = await lstat(path).catch(ifMissing);
    if (!info) return;
    if (!info.isDirectory()) throw traversal(path);
  }
}

export function listInbox(workspaceRoot: string): Promise<(BoxItem & { name: string })[]> {
  return listBox(workspaceRoot, "inbox").then((items) =>
    items.map((item) => ({ ...item, name: item.path.slice(item.path.lastIndexOf("/") + 1) })),
  );
}

export function listArtifacts(workspaceRoot: string): Promise<BoxItem[]> {
  return listBox(workspaceRoot, "outbox");
}

/** Returns the id of a file in a box. The id contains the path, so it stays the same without being stored. */
export function encodeArtifactId(path: string): string {
  return Buffer.from(path).toString("base64url");
}

export interface BoxFile {
  path: string;
  /** The open file, which the caller must close. Undefined if there is none. */
  file: FileHandle | undefined;
}

export async function openArtifact(workspaceRoot: string, id: string): Promise<BoxFile> {
  if (id.trim() === "") throw new ApiError(400, "invalid_artifact", "Artifact id is required");
  const invalid = new ApiError(400, "invalid_artifact", "Artifact id is invalid");
  return openBoxFile(workspaceRoot, "outbox", id, invalid);
}

export function openInboxItem(workspaceRoot: string, id: string): Promise<BoxFile> {
  const invalid = new ApiError(400, "invalid_inbox_item", "Inbox item id is invalid");
  return openBoxFile(workspaceRoot, "inbox", id, invalid);
}

async function openBoxFile(
  workspaceRoot: string,
  box: BoxName,
  id: string,
  invalid: ApiError,
): Promise<BoxFile> {
  const folder = join(workspaceRoot, BOXES_FOLDER, box);
  const path = await decodeId(folder, id).catch((error) => {
    throw error instanceof ApiError ? invalid : error;
  });
  await requireGenuineBox(workspaceRoot, box);
  return { path, file: await openWithin(folder, resolveSafeChildPath(folder, path)) };
}

function decodeId(folder: string, id: string): Promise<string> {
  return resolveClientPath(folder, Buffer.from(id.trim(), "base64url").toString("utf8"));
}

/** Lists a box, newest files first. A box counts as empty if it is missing, unreadable or a link. */
async function listBox(workspaceRoot: string, box: BoxName): Promise<BoxItem[]> {
  const folder = join(workspaceRoot, BOXES_FOLDER, box);
  try {
    await requireGenuineBox(workspaceRoot, box);
    const { found } = await walkFolder(folder);
    const files = await withStats(folder, found.filter(canBeAskedFor));
    const items = files.map(({ path, size, mtimeMs }) => ({
      id: encodeArtifactId(path),
      path,
      size,
      updatedAt: mtimeMs,
    }));
    return items.sort((a, b) => b.updatedAt - a.updatedAt);
  } catch {
    return [];
  }
}

/** Whether clients can fetch the file. One with a forbidden name could be shown, but never fetched. */
function canBeAskedFor({ path, kind }: Found): boolean {
  if (kind === "dir") return false;
  try {
    return joinAllowed(path.split("/")) === path;
  } catch {
    return false;
  }
}
