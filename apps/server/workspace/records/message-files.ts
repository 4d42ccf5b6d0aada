// Which files of the inbox a message of the person's has brought along.
import { join } from "node:path";
import { readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { type BoxItem, resolveInboxDir } from "../files/boxes.ts";

const DATA = /^data:[^,]*;base64,/;

/** Their paths in the inbox, newest first. Whatever else the message names is the person's own. */
export async function filesOf(
  workspaceRoot: string,
  message: JsonRecord,
  inbox: readonly BoxItem[],
): Promise<string[]> {
  const parts = Array.isArray(message.parts) ? message.parts.filter(isRecord) : [];
  const kept = parts.flatMap(({ url }) => (typeof url === "string" && DATA.test(url) ? [url] : []));
  const text = JSON.stringify(parts.filter(({ url }) => !kept.includes(String(url))));
  const files = inbox.filter(({ path }) => mentionsOf(path).some((mention) => text.includes(mention)));
  const sent = isRecord(message.info) && isRecord(message.info.time) ? Number(message.info.time.created) : 0;
  const before = inbox.filter(({ updatedAt }) => updatedAt <= sent);
  for (const url of kept) {
    const content = Buffer.from(url.slice(url.indexOf(",") + 1), "base64");
    const file = await newestWith(content, before, resolveInboxDir(workspaceRoot));
    if (file) files.push(file);
  }
  return files.map(({ path }) => path);
}

/** As an address, as a text in JSON, or on a line of its own, which is how a command gets its files. */
function mentionsOf(path: string): string[] {
  const forms = [path, encodeURI(path)].map((form) => JSON.stringify(form).slice(1, -1));
  const ends = ['"', '\\"', "\\n"];
  return forms.flatMap((form) => ends.map((end) => `/.opencode/tidewell/inbox/${form}${end}`));
}

/**
 * The engine keeps some files in the message and forgets where they lay. A later one with the same content may belong
 * to a message that is still being written.
 */
async function newestWith(
  content: Buffer,
  inbox: readonly BoxItem[],
  folder: string,
): Promise<BoxItem | undefined> {
  for (const item of inbox.filter(({ size }) => size === content.length)) {
    const options = { maxBytes: item.size, within: folder };
    const held = await readBoundedRegularFile(join(folder, item.path), options).catch(() => undefined);
    if (held?.equals(content)) return item;
  }
  return undefined;
}
