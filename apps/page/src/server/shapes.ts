// What the page shows of the server's and the engine's answers, read from their JSON.
import { isRecord, type JsonRecord, list, number, record, text, texts } from "./values.ts";

export interface Workspace {
  id: string;
  name: string;
  path: string;
  /** On another computer: whatever is done with files here would meet the wrong ones. */
  isRemote?: true;
}

export interface Conversation {
  id: string;
  title: string;
  updated: number;
  /** The conversation that has given it a part of its work. */
  parentId?: string;
}

export interface Message {
  id: string;
  role: "user" | "assistant";
  parts: readonly Part[];
  /** That was to answer a person's message. */
  model?: ModelChoice;
  failure?: Failure;
  /** An answer that has no end yet. */
  isUnfinished?: true;
}

export interface Failure {
  name: string;
  message: string;
}

export type Part = TextPart | ToolPart | FilePart;

export interface TextPart {
  kind: "text";
  id: string;
  text: string;
}

/** A file that the person has sent. */
export interface FilePart {
  kind: "file";
  id: string;
  name: string;
}

export interface ToolPart {
  kind: "tool";
  id: string;
  tool: string;
  status: "pending" | "running" | "completed" | "error";
  /** The one value that says best what it is about: a file, a command. */
  subject: string;
  /** The file that it works on. */
  file?: string;
  input: string;
  output: string;
}

/** The agent may not go on before a person has decided. */
export interface PermissionRequest {
  id: string;
  conversationId: string;
  permission: string;
  patterns: string[];
  always: string[];
}

export interface Question {
  id: string;
  conversationId: string;
  /** Whether the engine asks one plain question or a list of them, and so wants to be answered. */
  form: "plain" | "list";
  asks: Ask[];
}

export interface Ask {
  question: string;
  options: { label: string; description: string }[];
  /** More than one of the options may be chosen. */
  isMultiple: boolean;
}

export interface ModelChoice {
  providerID: string;
  modelID: string;
}

export interface Provider {
  id: string;
  name: string;
  models: { id: string; name: string }[];
  /** The environment variables from which it takes its key. */
  env: string[];
  /** The engine has what it needs to use it; unknown where the engine doesn't say. */
  isConnected?: boolean;
}

/** A change by another program that waits for the host. */
export interface Approval {
  id: string;
  workspaceId: string;
  summary: string;
  /** What decides whether it is wanted: a command line, an address, the changed text. */
  details: string;
  paths: string[];
}

export function readWorkspace(value: unknown): Workspace[] {
  const { id, name, displayName, path, workspaceType } = record(value);
  if (!text(id)) return [];
  return [
    {
      ...{ id: text(id), name: text(displayName) || text(name) || "Workspace", path: text(path) },
      ...(workspaceType === "remote" && { isRemote: true }),
    },
  ];
}

export function readConversation(value: unknown): Conversation[] {
  const { id, title, time, parentID } = record(value);
  const { created, updated, archived } = record(time);
  if (!text(id) || archived) return [];
  return [
    {
      id: text(id),
      title: text(title),
      updated: number(updated) || number(created),
      ...(text(parentID) && { parentId: text(parentID) }),
    },
  ];
}

export function readMessage(value: unknown): Message[] {
  const { info, parts } = record(value);
  const { id, role, error, model, time } = record(info);
  if (!text(id) || (role !== "user" && role !== "assistant")) return [];
  const isUnfinished = role === "assistant" && !isRecord(error) && !number(record(time).completed);
  const { providerID, modelID } = record(model);
  return [
    {
      ...{ id: text(id), role, parts: list(parts).flatMap(readPart) },
      ...(text(modelID) && { model: { providerID: text(providerID), modelID: text(modelID) } }),
      ...(isRecord(error) && { failure: readFailure(error) }),
      ...(isUnfinished && { isUnfinished }),
    },
  ];
}

function readPart(value: unknown, index: number): Part[] {
  const { type, tool, state, ...part } = record(value);
  const id = text(part.id) || String(index);
  // Written by the engine for the model, not for people.
  if (part.synthetic === true) return [];
  if (type === "text") return [{ kind: "text", id, text: text(part.text) }];
  if (type === "file") return [{ kind: "file", id, name: text(part.filename) || "File" }];
  if (type !== "tool") return [];
  const { status, input, output, error } = record(state);
  return [
    {
      kind: "tool",
      id,
      tool: text(tool) || "tool",
      status: readStatus(status),
      subject: findSubject(record(input)),
      file: FILES.map((name) => text(record(input)[name])).find(Boolean),
      input: print(input),
      output: print(error ?? output),
    },
  ];
}

function readStatus(status: unknown): ToolPart["status"] {
  return status === "running" || status === "completed" || status === "error" ? status : "pending";
}

const FILES = ["file", "filePath", "path"];
const SUBJECTS = ["description", ...FILES, "command", "pattern", "query", "url"];

function findSubject(input: JsonRecord): string {
  const named = SUBJECTS.map((name) => text(input[name])).find(Boolean);
  return named ?? text(Object.values(input).find((value) => typeof value === "string"));
}

/** Nobody reads more in a step, and a page can't hold thousands of such texts. */
const MAX_PRINTED = 20_000;

function print(value: unknown): string {
  if (value === undefined || value === null) return "";
  const printed = typeof value === "string" ? value : JSON.stringify(value, null, 2);
  if (printed.length <= MAX_PRINTED) return printed;
  return `${printed.slice(0, MAX_PRINTED)}\n… ${printed.length - MAX_PRINTED} more characters`;
}

function readFailure({ name, message, data }: JsonRecord): Failure {
  return { name: text(name), message: text(message) || text(record(data).message) };
}

export function readPermissionRequest(value: unknown): PermissionRequest[] {
  const { id, sessionID, permission, patterns, always } = record(value);
  if (!text(id)) return [];
  return [
    {
      id: text(id),
      conversationId: text(sessionID),
      permission: text(permission),
      patterns: texts(patterns),
      always: texts(always),
    },
  ];
}

export function readQuestion(value: unknown): Question[] {
  const { id, sessionID, questions, ...plain } = record(value);
  if (!text(id)) return [];
  const isList = Array.isArray(questions);
  const asks = (isList ? questions : [plain]).map((one) => {
    const { question, options, multiple } = record(one);
    return {
      question: text(question),
      options: list(options).flatMap(readOption),
      isMultiple: multiple === true,
    };
  });
  return [{ id: text(id), conversationId: text(sessionID), form: isList ? "list" : "plain", asks }];
}

function readOption(value: unknown): Ask["options"] {
  const { label, description } = typeof value === "string" ? { label: value } : record(value);
  return text(label) ? [{ label: text(label), description: text(description) }] : [];
}

/** One that is listed twice, as when the person has set it up further, is one. */
export function readProviders(value: unknown): Provider[] {
  const { all, connected } = record(value);
  const known = new Map<string, Provider>();
  for (const { id, name, models, env } of list(all).map(record)) {
    if (!text(id)) continue;
    const before = known.get(text(id));
    const own = Object.entries(record(models)).map(([key, model]) => ({
      id: key,
      name: text(record(model).name) || key,
    }));
    known.set(text(id), {
      id: text(id),
      name: text(name) || text(id),
      models: [...(before?.models ?? []), ...own],
      env: texts(env).length > 0 ? texts(env) : (before?.env ?? []),
      ...(Array.isArray(connected) && { isConnected: connected.includes(id) }),
    });
  }
  return [...known.values()];
}

export function readApproval(value: unknown): Approval[] {
  const { id, workspaceId, summary, details, action, paths } = record(value);
  if (!text(id)) return [];
  return [
    {
      id: text(id),
      workspaceId: text(workspaceId),
      summary: text(summary) || text(action),
      details: text(details),
      paths: texts(paths),
    },
  ];
}
