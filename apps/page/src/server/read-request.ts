// Reads what a request for permission would allow. Its `patterns` alone don't say enough. They hold the single commands
// of a line, but not the whole line; the files of a patch, but not where they are moved; and nothing about what a tool
// of an MCP server would do.
import { withoutMark } from "@tidewell/types/marked-line.ts";
import type { FileChange, PermissionRequest } from "./shapes.ts";
import { type JsonRecord, list, record, text, texts } from "./values.ts";

type ReadMessage = (conversationId: string, messageId: string) => Promise<unknown>;

export interface ToolCall {
  /** Top folder of the repository, or of the whole disk if there is none. The engine names files from there. */
  root: string;
  input: JsonRecord;
}

/** Number of looks for a tool's arguments, as the tool may ask a moment before they are stored. */
const LOOKS = 5;
const LOOK_PAUSE_MS = 60;

/**
 * Reads the listed requests. `known` keeps the calls that were read before, by request, since each new request has all
 * of them listed again.
 */
export async function readPermissionRequests(
  listed: unknown,
  readMessage: ReadMessage,
  known = new Map<string, ToolCall>(),
): Promise<PermissionRequest[]> {
  const requests = list(listed)
    .map(record)
    .filter(({ id }) => text(id));
  const ids = new Set(requests.map(({ id }) => text(id)));
  for (const id of known.keys()) if (!ids.has(id)) known.delete(id);
  return Promise.all(
    requests.map(async (one) =>
      readRequest(one, known.get(text(one.id)) ?? (await readCall(one, readMessage, known))),
    ),
  );
}

async function readCall(
  { id, sessionID, tool }: JsonRecord,
  readMessage: ReadMessage,
  known: Map<string, ToolCall>,
): Promise<ToolCall> {
  const { messageID, callID } = record(tool);
  const call = { root: "", input: {} };
  for (let look = 0; look < LOOKS && text(messageID); look++) {
    if (look > 0) await new Promise((resolve) => setTimeout(resolve, LOOK_PAUSE_MS));
    // Go on after a failure: the person can decide without the arguments.
    const message = await readMessage(text(sessionID), text(messageID)).catch(() => undefined);
    if (!message) break;
    const { info, parts } = record(message);
    const part = list(parts).find((one) => record(one).callID === callID);
    const { status = "pending", input } = record(record(part).state);
    call.root = text(record(record(info).path).root);
    call.input = record(input);
    if (status === "pending") continue;
    known.set(text(id), call);
    break;
  }
  return call;
}

function readRequest(request: JsonRecord, { root, input }: ToolCall): PermissionRequest {
  const { id, sessionID, permission, patterns, always } = request;
  const metadata = record(request.metadata);
  const namesFiles = permission === "read" || permission === "edit";
  return {
    id: text(id),
    conversationId: text(sessionID),
    permission: text(permission),
    patterns: texts(patterns).map((pattern) => (namesFiles ? wholePath(root, pattern) : pattern)),
    always: texts(always),
    command: withoutMark(text(metadata.command)),
    isSending: metadata.isSending === true,
    file: text(metadata.filepath),
    changes: readChanges(metadata),
    input,
  };
}

function wholePath(root: string, path: string): string {
  return !root || path === "*" || path.startsWith("/") ? path : `${root.replace(/\/$/, "")}/${path}`;
}

/** Reads the changes that an edit will make or has made. */
export function readChanges({ files, filepath, diff }: JsonRecord): FileChange[] {
  const ofPatch = list(files).map((file) => {
    const { filePath, type, movePath, patch } = record(file);
    return {
      path: text(filePath),
      isDeleted: type === "delete",
      movedTo: text(movePath),
      diff: hunks(patch),
    };
  });
  if (ofPatch.length > 0 || !text(diff)) return ofPatch;
  return [{ path: text(filepath), isDeleted: false, movedTo: "", diff: hunks(diff) }];
}

/** Leaves out the lines above the changes, which only name the file again. */
function hunks(diff: unknown): string {
  const start = text(diff).search(/^@@ /m);
  return start < 0 ? "" : text(diff).slice(start);
}
