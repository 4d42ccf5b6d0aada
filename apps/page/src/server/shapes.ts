// What the page shows of the server's and the engine's answers, read from their JSON.
import type { MissingTools } from "@tidewell/types/missing-servers.ts";
import { type JsonRecord, list, number, record, text, texts } from "./values.ts";

export interface Workspace {
  id: string;
  name: string;
  /** As the person has named it. */
  path: string;
  /** The same folder as the agent knows it, without links on the way. */
  folder: string;
  /** On another computer: whatever is done with files here would meet the wrong ones. */
  isRemote?: true;
  /** The address of the other one. */
  computer?: string;
}

export interface Conversation {
  id: string;
  title: string;
  updated: number;
  /** The conversation that has given it a part of its work. */
  parentId?: string;
  /** That of its last message. */
  model?: ModelChoice;
}

export interface Message {
  id: string;
  role: "user" | "assistant";
  /** In ms, by the engine's clock, which alone orders them. */
  created?: number;
  parts: readonly Part[];
  /** That was to answer a person's message. */
  model?: ModelChoice;
  failure?: Failure;
  /** What the answer to this message goes without. */
  missingTools?: MissingTools;
  /** An answer that has no end yet. */
  isUnfinished?: true;
  /** The engine's own message: the conversation had no room, and its last prompt will come once more. */
  isOverflow?: true;
  /** An answer that sums up the conversation, to make room. */
  isSummary?: true;
}

/** The conversations in which the agent works; with a `Retry` where it waits to ask its model again. */
export type Activity = ReadonlyMap<string, Retry | undefined>;

export interface Retry {
  /** So many have failed. */
  attempt: number;
  reason: string;
  /** When the model is asked again, in ms. */
  next: number;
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
  /** The engine has not stored its end. */
  isGrowing?: true;
}

export interface FilePart extends SentFile {
  kind: "file";
  id: string;
}

/** A file that the person has sent. */
export interface SentFile {
  name: string;
  /** Where it lies, as far as the engine tells. */
  url?: string;
  /** An address that holds the picture itself. */
  picture?: string;
}

export interface ToolPart {
  kind: "tool";
  id: string;
  tool: string;
  status: "pending" | "running" | "completed" | "error" | "refused";
  /** The arguments; long texts have lost their end. */
  input: Readonly<Record<string, unknown>>;
  output: string;
  /** What it has done to files, as far as the engine tells. */
  changes: readonly FileChange[];
  /** Of a tool that shows an App: all that it was given and has answered. No `result` where that was too large. */
  forApp?: { input: unknown; result: unknown };
}

/** The agent may not go on before a person has decided. */
export interface PermissionRequest {
  id: string;
  conversationId: string;
  permission: string;
  patterns: string[];
  always: string[];
  /** The whole line, where a command asks. */
  command: string;
  changes: FileChange[];
  /** The arguments of the tool that asks. */
  input: Readonly<Record<string, unknown>>;
}

export interface FileChange {
  path: string;
  isDeleted: boolean;
  /** Empty for a file that stays where it is. */
  movedTo: string;
  diff: string;
}

export interface Question {
  id: string;
  conversationId: string;
  asks: Ask[];
}

export interface Ask {
  /** What it is about, in a word or two. */
  header: string;
  question: string;
  options: { label: string; description: string }[];
  /** More than one of the options may be chosen. */
  isMultiple: boolean;
  /** The person may write an answer of their own. */
  isOpen: boolean;
}

export interface ModelChoice {
  providerID: string;
  modelID: string;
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
  const { id, name, displayName, path, workspaceType, tidewellHostUrl, baseUrl, opencode } = record(value);
  if (!text(id)) return [];
  return [
    {
      id: text(id),
      name: text(displayName) || text(name) || "Workspace",
      path: text(path),
      folder: text(record(opencode).directory) || text(path),
      ...(workspaceType === "remote" && {
        isRemote: true,
        computer: hostOf(text(tidewellHostUrl) || text(baseUrl)),
      }),
    },
  ];
}

function hostOf(url: string): string {
  return URL.canParse(url) ? new URL(url).host : url;
}

export function readConversation(value: unknown): Conversation[] {
  const { id, title, time, parentID, model } = record(value);
  const { providerID, id: modelID } = record(model);
  const { created, updated, archived } = record(time);
  if (!text(id) || archived) return [];
  return [
    {
      id: text(id),
      title: text(title),
      updated: number(updated) || number(created),
      ...(text(parentID) && { parentId: text(parentID) }),
      ...(text(modelID) && { model: { providerID: text(providerID), modelID: text(modelID) } }),
    },
  ];
}

/** Only the conversations in which the agent works. */
export function readActivity(status: JsonRecord): Activity {
  const entries = Object.entries(status).map(([id, value]) => [id, record(value)] as const);
  return new Map(
    entries
      .filter(([, { type }]) => type !== "idle")
      .map(([id, { type, attempt, message, next }]) => [
        id,
        type === "retry"
          ? { attempt: number(attempt), reason: text(message), next: number(next) }
          : undefined,
      ]),
  );
}

export function readQuestion(value: unknown): Question[] {
  const { id, sessionID, questions } = record(value);
  if (!text(id)) return [];
  const asks = list(questions).map((one) => {
    const { question, header, options, multiple, custom } = record(one);
    return {
      header: text(header),
      question: text(question),
      options: list(options).flatMap(readOption),
      isMultiple: multiple === true,
      isOpen: custom !== false || list(options).length === 0,
    };
  });
  return [{ id: text(id), conversationId: text(sessionID), asks }];
}

function readOption(value: unknown): Ask["options"] {
  const { label, description } = record(value);
  return text(label) ? [{ label: text(label), description: text(description) }] : [];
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
