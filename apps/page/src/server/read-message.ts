// Reads a message of the engine. Some things that a person must be told, such as that an answer was cut short or a file
// was missing, the engine doesn't say. They are found here by what else is in the message.
import { announcedFile } from "@tidewell/types/attached-path.ts";
import { argumentsAsWritten } from "@tidewell/types/marked-line.ts";
import { readMissingTools } from "@tidewell/types/missing-servers.ts";
import { readChanges } from "./read-request.ts";
import type { Failure, FilePart, Message, Part, ToolPart } from "./shapes.ts";
import { fileUrl, isRecord, type JsonRecord, list, number, record, text, texts } from "./values.ts";

export const STOPPED = "MessageAbortedError";
export const TOO_LONG = "MessageOutputLengthError";
const KEY_REFUSED = "ProviderAuthError";
/** Name of the failure when the model has ended its answer without a word. */
export const SILENT = "SilentAnswerError";

export function readMessage(value: unknown): Message[] {
  const info = record(record(value).info);
  const parts = list(record(value).parts).map(record);
  const { id, role } = info;
  if (!text(id)) return [];
  if (role === "user") return [readPrompt(info, parts)];
  return role === "assistant" ? [readAnswer(info, parts)] : [];
}

function readPrompt({ id, model, time }: JsonRecord, parts: JsonRecord[]): Message {
  const { providerID, modelID } = record(model);
  const missingTools = parts
    .filter((part) => part.synthetic === true)
    .map((part) => readMissingTools(text(part.text)))
    .find(({ servers, connections }) => servers.length + connections.length > 0);
  return {
    id: text(id),
    role: "user",
    created: number(record(time).created),
    parts: parts.flatMap((part, index) => readPart(part, parts[index - 1])),
    ...(text(modelID) && { model: { providerID: text(providerID), modelID: text(modelID) } }),
    ...(missingTools && { missingTools }),
    ...(parts.some(({ type, overflow }) => type === "compaction" && overflow) && { isOverflow: true }),
  };
}

function readAnswer({ id, error, time, finish, summary }: JsonRecord, all: JsonRecord[]): Message {
  const isSummary = summary === true;
  const parts = withoutBrokenOff(all);
  const answer: Message = {
    // A summary is written for the model, so people don't see its text.
    ...{ id: text(id), role: "assistant", created: number(record(time).created) },
    parts: isSummary ? [] : parts.flatMap((part) => readPart(part)),
    ...(isSummary && { isSummary }),
  };
  if (isRecord(error)) return { ...answer, failure: readFailure(error) };
  if (!number(record(time).completed)) return { ...answer, isUnfinished: true };
  // The engine reports no error for an answer that was cut short, or stopped between two tries.
  if (finish === "length" && !isSummary) return { ...answer, failure: { name: TOO_LONG, message: "" } };
  if (!finish && answer.parts.length === 0) return { ...answer, failure: { name: STOPPED, message: "" } };
  const isSilent = answer.parts.every((part) => part.kind === "text" && !part.text.trim());
  if (isSilent && !isSummary) return { ...answer, failure: { name: SILENT, message: "" } };
  return answer;
}

/** Leaves out texts that broke off. When the model's stream breaks, the engine begins once more in the same message. */
function withoutBrokenOff(parts: JsonRecord[]): JsonRecord[] {
  const begun = parts.findLastIndex(({ type }) => type === "step-start");
  return parts.filter((part, index) => index > begun || part.type !== "text" || !isGrowing(part));
}

export function readFailure({ name, data }: JsonRecord): Failure {
  const { message, statusCode } = record(data);
  // Providers refuse a key in words of their own, such as "User not found."
  return { name: statusCode === 401 ? KEY_REFUSED : text(name), message: text(message) };
}

function readPart(part: JsonRecord, before?: JsonRecord): Part[] {
  const id = text(part.id);
  // The engine has written this part for the model, not for people.
  if (part.synthetic === true) return readMissingFile(part, before);
  switch (part.type) {
    case "text":
      return [{ kind: "text", id, text: text(part.text), ...(isGrowing(part) && { isGrowing: true }) }];
    case "subtask":
      return [{ kind: "text", id, text: part.command ? `/${text(part.command)}` : text(part.prompt) }];
    case "file":
      return [readFile(part, before)];
    case "tool":
      return [readStep(id, text(part.tool), record(part.state))];
    default:
      return [];
  }
}

const PICTURE = /^data:image\/(png|jpeg|gif|webp)[;,]/;

/**
 * Reads a file. Of most, the engine has kept only the content. The part before it then names the path, in a sentence of
 * the engine.
 */
function readFile({ id, filename, url }: JsonRecord, before: JsonRecord | undefined): FilePart {
  const address = text(url);
  const path = announcedFile(before);
  const place = address.startsWith("file:") ? address : path && fileUrl(path);
  return {
    ...{ kind: "file", id: text(id), name: text(filename) || "File" },
    ...(place && { url: place }),
    ...(PICTURE.test(address) && { picture: address }),
  };
}

/** Reads the engine's notice that an attached file couldn't be read. Then the message has no part for the file. */
function readMissingFile({ id, text: notice }: JsonRecord, before: JsonRecord | undefined): FilePart[] {
  const path = announcedFile(before);
  if (!path || !text(notice).startsWith(`Read tool failed to read ${path} `)) return [];
  return [{ kind: "file", id: text(id), name: path.slice(path.lastIndexOf("/") + 1), isMissing: true }];
}

export function isGrowing({ time, text: written }: JsonRecord): boolean {
  return written === "" && isRecord(time) && !number(time.end);
}

function readStep(id: string, tool: string, state: JsonRecord): ToolPart {
  const input = argumentsAsWritten(record(state.input));
  const metadata = record(state.metadata);
  const { mcpApp } = metadata;
  // Take the text for people. In the one for the model, the engine numbers the lines and says where the file ends.
  const { text: content, entries } = record(metadata.display);
  const shown = text(content) || texts(entries).join("\n");
  return {
    ...{ kind: "tool", id, tool },
    status: readStatus(tool, state),
    input: record(shorten(input)),
    output: print(text(state.error) || shown || text(state.output)),
    changes: state.status === "completed" ? readChanges(metadata) : [],
    ...(isRecord(mcpApp) && { forApp: { input, result: mcpApp.result } }),
  };
}

function readStatus(tool: string, { status, error, metadata }: JsonRecord): ToolPart["status"] {
  // A refusal by the person or a rule differs from a failure only in its words.
  const isNo = /^The user (rejected|dismissed|has specified a rule which prevents) /.test(text(error));
  if (status === "error") return isNo ? "refused" : "error";
  if (status !== "completed") return status === "running" ? status : "pending";
  if (tool === "invalid") return "error";
  // A command is "completed" however it has ended. If it was stopped, `exit` is `null`.
  const { exit = 0 } = record(metadata);
  return tool === "bash" && exit !== 0 ? "error" : status;
}

/** Limit for the output of a step. Nobody reads more, and a page can't hold thousands of longer ones. */
const MAX_PRINTED = 20_000;

function shorten(value: unknown): unknown {
  if (typeof value === "string") return print(value);
  if (Array.isArray(value)) return value.map(shorten);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, shorten(inner)]));
}

function print(whole: string): string {
  if (whole.length <= MAX_PRINTED) return whole;
  return `${whole.slice(0, MAX_PRINTED)}\n… ${whole.length - MAX_PRINTED} more characters`;
}
