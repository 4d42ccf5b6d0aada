// Finds the files in the inbox that belong to a person's messages.
import { stat } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedPath, copyFolder, linkedPath } from "../../engine/calls/attached-files.ts";
import { notedVersion, versionOf } from "../../engine/calls/seen-versions.ts";
import type { EngineClient } from "../../engine/proxy/client.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { pathAsNamed } from "../../platform/model/workspace-records.ts";
import { type BoxItem, listInbox, resolveInboxDir } from "../files/boxes.ts";

type Engine = Pick<EngineClient, "get">;
type Folder = Pick<WorkspaceInfo, "path" | "namedPath">;

/** The number of messages in a page. Most conversations fit on one. */
const PAGE = 2000;
/** The limit of the search, as a person waits for the deletion. Files that were found by then are removed. */
const SEARCH_MS = 10_000;
/** Longest time for which a message may still copy its files after it was made. */
const COPYING_MS = 5000;

/** Returns the files that were attached to a conversation. `changed` gets those that were changed since. */
export async function filesOfConversation(
  id: string,
  workspace: Folder,
  engine: Engine,
  changed = new Set<string>(),
): Promise<string[]> {
  const inbox = await listInbox(workspace.path);
  if (inbox.length === 0) return [];
  const folders = inboxNames(workspace);
  const attached = new Set<string>();
  try {
    for await (const message of promptsOf(id, engine, deadlineSignal(SEARCH_MS))) {
      for (const file of filesOf(message, folders, inbox)) {
        attached.add(file);
        if (await wasChanged(join(resolveInboxDir(workspace.path), file), message)) changed.add(file);
      }
    }
  } catch {}
  return [...attached];
}

async function wasChanged(path: string, { info, parts }: JsonRecord): Promise<boolean> {
  const version = recordsIn(parts)
    .map((part) => notedVersion(part, path))
    .find(Boolean);
  if (version) return version !== (await versionOf(path));
  // Older messages have no note. A copy was made before the message, or with it.
  const { created } = ensurePlainObject(ensurePlainObject(info).time);
  const file = await stat(path).catch(() => undefined);
  return file !== undefined && file.mtimeMs > Number(created) + COPYING_MS;
}

/**
 * Returns those of the files that belong to no conversation. `conversations` is the engine's list of the folder. Throws
 * if something can't be read, as each conversation may have any of the files.
 */
export async function filesOfNobody(
  files: readonly string[],
  workspace: Folder,
  engine: Engine,
  conversations: unknown,
): Promise<string[]> {
  const inbox = (await listInbox(workspace.path)).filter(({ path }) => files.includes(path));
  const left = new Set(inbox.map(({ path }) => path));
  if (left.size === 0) return [];
  const folders = inboxNames(workspace);
  if (!Array.isArray(conversations)) throw new Error("The conversations can't be read");
  for (const { id } of recordsIn(conversations)) {
    for await (const message of promptsOf(asText(id), engine)) {
      for (const file of filesOf(message, folders, inbox)) left.delete(file);
      if (left.size === 0) return [];
    }
  }
  return [...left];
}

/**
 * Returns the inbox's paths by all names of the workspace's folder. Messages use the name at the time when they were
 * sent.
 */
const inboxNames = (workspace: Folder) => [workspace.path, pathAsNamed(workspace)].map(resolveInboxDir);

/** Reads a person's messages, the newest page first. They contain pictures, so a page may be large. */
async function* promptsOf(id: string, engine: Engine, signal?: AbortSignal): AsyncGenerator<JsonRecord> {
  let limit = PAGE;
  for (let cursor: string | null = ""; cursor !== null; ) {
    const query: Record<string, string> = { limit: String(limit), ...(cursor && { before: cursor }) };
    const { data, response } = await engine.get(`${sessionPath(id)}/message`, { query, signal });
    // Ask for fewer messages: the pictures were too many for one answer.
    if (data === undefined && response?.ok && limit > 1) {
      limit = Math.ceil(limit / 10);
      continue;
    }
    // Stop if the conversation was deleted meanwhile.
    if (response?.status === 404) return;
    if (!Array.isArray(data)) throw new Error("A conversation can't be read");
    yield* recordsIn(data).filter(({ info }) => isRecord(info) && info.role === "user");
    const next: string | null = response?.headers.get("x-next-cursor") ?? null;
    cursor = next === cursor ? null : next;
  }
}

const sessionPath = (id: string): string => `/session/${encodeURIComponent(id)}`;
const recordsIn = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/**
 * Returns the paths of a message's files within the inbox. `folders` are all names of the inbox's folder. A file that
 * the person's words only mention may belong to another conversation, even if the engine has attached it for an "@"
 * before its path.
 */
export function filesOf(
  message: JsonRecord,
  folders: readonly string[],
  inbox: readonly BoxItem[],
): string[] {
  const parts = recordsIn(message.parts);
  const places = parts.flatMap((part) => linkedPath(part) ?? announcedPath(part) ?? []);
  const attached = new Set(
    places.flatMap((place) => folders.map((folder) => relative(folder, place).replaceAll(sep, "/"))),
  );
  const copies = new Set(parts.filter(({ type, id }) => type === "file" && id).map(copyFolder));
  // Older copies have no folder of their own. The folder's name is the beginning of the file's name.
  const isBrought = (path: string) => attached.has(path) || copies.has(path.split(/[/-]/, 1)[0] ?? "");
  const words = parts.filter(({ synthetic }) => synthetic !== true).map(({ text }) => asText(text));
  const mentions = words.join("\n").match(/(?<!\S)@\S+/g) ?? [];
  return inbox
    .map(({ path }) => path)
    .filter((path) => isBrought(path) && !mentions.some((mention) => mention.includes(`/${path}`)));
}
