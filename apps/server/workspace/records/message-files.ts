// Which files of the inbox the person's messages have brought along.
import { relative, sep } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { asText, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { announcedPath, copyName, linkedPath } from "../../engine/calls/attached-files.ts";
import type { EngineClient } from "../../engine/proxy/client.ts";
import { type BoxItem, listInbox, resolveInboxDir } from "../files/boxes.ts";

type Engine = Pick<EngineClient, "get">;

/** Most conversations are one page. */
const PAGE = 2000;
/** Nobody waits longer for a deletion; what is found by then goes. */
const SEARCH_MS = 10_000;
/** A fork has the files of its original, and nothing but this end of its title says that it is one. */
const FORK_MARK = / \(fork #\d+\)$/;

/** Those that were attached to a conversation, and that neither its original nor a fork of it has. */
export async function filesOnlyOf(sessionId: string, root: string, engine: Engine): Promise<string[]> {
  const inbox = await listInbox(root);
  if (inbox.length === 0) return [];
  const folders = [root, await canonicalPath(root)].map(resolveInboxDir);
  const signal = deadlineSignal(SEARCH_MS);
  const attachedTo = async (id: string) => {
    const attached = new Set<string>();
    for await (const message of promptsOf(id, engine, signal)) {
      for (const file of filesOf(message, folders, inbox)) attached.add(file);
      if (attached.size === inbox.length) break;
    }
    return attached;
  };
  const files = await attachedTo(sessionId);
  for (const id of files.size > 0 ? await relativesOf(sessionId, engine, signal) : []) {
    for (const file of await attachedTo(id)) files.delete(file);
  }
  return [...files];
}

/** The newest page first. Pictures are in them, so that they may be large. */
async function* promptsOf(id: string, engine: Engine, signal: AbortSignal): AsyncGenerator<JsonRecord> {
  let limit = PAGE;
  for (let cursor: string | null = ""; cursor !== null; ) {
    const query: Record<string, string> = { limit: String(limit), ...(cursor && { before: cursor }) };
    const { data, response } = await engine.get(`${sessionPath(id)}/message`, { query, signal });
    // Too many pictures for one answer.
    if (data === undefined && response?.ok && limit > 1) {
      limit = Math.ceil(limit / 10);
      continue;
    }
    yield* recordsIn(data).filter(({ info }) => isRecord(info) && info.role === "user");
    const next: string | null = response?.headers.get("x-next-cursor") ?? null;
    cursor = next === cursor ? null : next;
  }
}

async function relativesOf(id: string, engine: Engine, signal: AbortSignal): Promise<string[]> {
  const stemOf = ({ title }: JsonRecord) => asText(title).replace(FORK_MARK, "");
  const { data: own } = await engine.get(sessionPath(id), { signal });
  if (!isRecord(own)) return [];
  const { data } = await engine.get("/session", { query: { search: stemOf(own) }, signal });
  const isFork = ({ title }: JsonRecord) => FORK_MARK.test(asText(title));
  return recordsIn(data)
    .filter((one) => one.id !== id && stemOf(one) === stemOf(own) && (isFork(one) || isFork(own)))
    .map((one) => asText(one.id));
}

const sessionPath = (id: string): string => `/session/${encodeURIComponent(id)}`;
const recordsIn = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/**
 * Their paths in the inbox, whose folder goes by each of the names in `folders`. A file that the person's words only
 * name may belong to another conversation, also when the engine has attached it for an "@" before its path.
 */
export function filesOf(
  message: JsonRecord,
  folders: readonly string[],
  inbox: readonly BoxItem[],
): string[] {
  const parts = recordsIn(message.parts);
  const places = parts.flatMap((part) => linkedPath(part) ?? announcedPath(part) ?? []);
  const attached = new Set([
    ...places.flatMap((place) => folders.map((folder) => relative(folder, place).replaceAll(sep, "/"))),
    ...parts.filter(({ type }) => type === "file").map(copyName),
  ]);
  const words = parts.filter(({ synthetic }) => synthetic !== true).map(({ text }) => asText(text));
  const mentions = words.join("\n").match(/(?<!\S)@\S+/g) ?? [];
  return inbox
    .map(({ path }) => path)
    .filter((path) => attached.has(path) && !mentions.some((mention) => mention.includes(`/${path}`)));
}
