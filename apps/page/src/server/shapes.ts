// Types of what the page shows, and functions that read them from the JSON of server and engine.
import type { MissingTools } from "@tidewell/types/missing-servers.ts";
import type { ConnectionTool } from "./connection-tools.ts";
import { type JsonRecord, list, number, record, text, texts } from "./values.ts";

export interface Workspace {
  id: string;
  name: string;
  /** Path of the folder, as the person has named it. */
  path: string;
  /** Real path of the same folder, without links, as the agent knows it. */
  folder: string;
  /** Set for a workspace on another computer. Its paths must not be used for files here. */
  isRemote?: true;
  /** Address of the other computer. */
  computer?: string;
}

export interface Conversation {
  id: string;
  title: string;
  created?: number;
  updated: number;
  /** Id of the conversation that has begun this one for a part of its work. */
  parentId?: string;
  /** Model of the last message. */
  model?: ModelChoice;
}

export interface Message {
  id: string;
  role: "user" | "assistant";
  /** Time in ms by the engine's clock, which alone orders the messages. */
  created?: number;
  parts: readonly Part[];
  /** The model that answers, or was to answer. */
  model?: ModelChoice;
  failure?: Failure;
  /** Tools that the agent doesn't have while it answers this message. */
  missingTools?: MissingTools;
  /** Set if the answer has no end yet. */
  isUnfinished?: true;
  /**
   * Set for the engine's own message about a conversation that got too long. After its summary, the engine repeats the
   * last prompt.
   */
  isOverflow?: true;
  /** Set for an answer that sums up the conversation, to make room. */
  isSummary?: true;
}

/** Conversations in which the agent works. The value is a `Retry` if the agent waits to ask its model again. */
export type Activity = ReadonlyMap<string, Retry | undefined>;

export interface Retry {
  /** Number of failed attempts. */
  attempt: number;
  reason: string;
  /** Time in ms at which the model is asked again. */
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
  /** Set until the engine has stored the text's end. */
  isGrowing?: true;
}

export interface FilePart extends SentFile {
  kind: "file";
  id: string;
}

/** A file that the person has sent. */
export interface SentFile {
  name: string;
  /** Address of the file, as far as the engine tells. */
  url?: string;
  /** The picture itself, as a `data:` address. */
  picture?: string;
  /** Set if the agent didn't get the file: it was moved or deleted before the message was sent. */
  isMissing?: true;
}

export interface ToolPart {
  kind: "tool";
  id: string;
  tool: string;
  status: "pending" | "running" | "completed" | "error" | "refused";
  /** The arguments. Long texts are cut. */
  input: Readonly<Record<string, unknown>>;
  output: string;
  /** Changes of files by the tool, as far as the engine tells. */
  changes: readonly FileChange[];
  /** Whole input and result of a tool that shows an App. `result` is missing if it was too large. */
  forApp?: { input: unknown; result: unknown };
}

/** A request for permission. The agent waits until a person has decided. */
export interface PermissionRequest {
  id: string;
  conversationId: string;
  permission: string;
  /** Set if a tool of an organisation's connection asks. */
  connectionTool?: ConnectionTool;
  patterns: string[];
  always: string[];
  /** The whole command line, if a command asks. */
  command: string;
  /** Whether files are to be sent to the organisation's cloud, not only read. */
  isSending?: boolean;
  /** The file's real path, where the agent may have named a link. */
  file: string;
  changes: FileChange[];
  /** Arguments of the tool that asks. */
  input: Readonly<Record<string, unknown>>;
}

export interface FileChange {
  path: string;
  isDeleted: boolean;
  /** New path of the file, or empty if it isn't moved. */
  movedTo: string;
  diff: string;
}

export interface Question {
  id: string;
  conversationId: string;
  asks: Ask[];
}

export interface Ask {
  /** Subject of the question, in a word or two. */
  header: string;
  question: string;
  options: { label: string; description: string }[];
  /** Whether more than one option may be chosen. */
  isMultiple: boolean;
  /** Whether the person may write an answer of their own. */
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
  /** The facts on which the host decides: a command line, an address, the changed text. */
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
      created: number(created),
      updated: number(updated) || number(created),
      ...(text(parentID) && { parentId: text(parentID) }),
      ...(text(modelID) && { model: { providerID: text(providerID), modelID: text(modelID) } }),
    },
  ];
}

/** Returns only the conversations in which the agent works. */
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
