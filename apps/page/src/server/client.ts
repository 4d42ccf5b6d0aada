// Talks to the local server, and through it to the engine of one workspace.

import {
  type Approval,
  type Conversation,
  type Message,
  type PermissionRequest,
  type Question,
  readApproval,
  readConversation,
  readMessage,
  readPermissionRequest,
  readQuestion,
  readWorkspace,
  type Workspace,
} from "./shapes.ts";
import { isRecord, list, record, text } from "./values.ts";

export interface ServerAddress {
  /** Without a slash at its end. */
  baseUrl: string;
  token: string;
}

/** The server's refusal. `code` is the server's own word for it. */
export class Refusal extends Error {
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

/** No answer at all: the server has ended, or is just starting again. */
export class Unreachable extends Error {}

const ANSWER_LIMIT_MS = 30_000;
const CONVERSATIONS_SHOWN = 200;

export type PermissionReply = "once" | "always" | "reject";

export interface Client {
  workspaces(): Promise<{ items: Workspace[]; activeId: string }>;
  addWorkspace(folderPath: string): Promise<string>;
  /** Whether the token may add folders and decide on the writes of others. */
  isOwner(): Promise<boolean>;
  approvals(): Promise<Approval[]>;
  decide(approvalId: string, reply: "allow" | "deny"): Promise<void>;
  engine(workspaceId: string): EngineClient;
}

export interface EngineClient {
  conversations(): Promise<Conversation[]>;
  create(title: string): Promise<Conversation>;
  /** The newest ones, oldest first. */
  messages(conversationId: string, limit: number): Promise<Message[]>;
  /** The conversations in which the agent works. */
  busy(): Promise<Set<string>>;
  prompt(conversationId: string, prompt: string): Promise<void>;
  stop(conversationId: string): Promise<void>;
  permissions(): Promise<PermissionRequest[]>;
  reply(permissionId: string, reply: PermissionReply): Promise<void>;
  questions(): Promise<Question[]>;
  skip(questionId: string): Promise<void>;
  /** The event stream's answer, for as long as the signal lets it live. */
  events(signal: AbortSignal): Promise<Response>;
}

export function createClient(address: ServerAddress): Client {
  const get = (path: string) => ask(address, "GET", path);
  const post = (path: string, body?: unknown) => ask(address, "POST", path, body);
  return {
    async workspaces() {
      const { items, activeId } = record(await get("/workspaces"));
      return { items: list(items).flatMap(readWorkspace), activeId: text(activeId) };
    },
    async addWorkspace(folderPath) {
      return text(record(await post("/workspaces/local", { folderPath })).activeId);
    },
    async isOwner() {
      const { actor } = record(await get("/whoami"));
      return record(actor).scope === "owner";
    },
    approvals: async () => list(record(await get("/approvals")).items).flatMap(readApproval),
    decide: async (id, reply) => void (await post(`/approvals/${encodeURIComponent(id)}`, { reply })),
    engine: (workspaceId) => createEngineClient(address, workspaceId),
  };
}

function createEngineClient(address: ServerAddress, workspaceId: string): EngineClient {
  const mount = `/workspace/${encodeURIComponent(workspaceId)}/opencode`;
  const get = (path: string) => ask(address, "GET", `${mount}${path}`);
  const post = (path: string, body?: unknown) => ask(address, "POST", `${mount}${path}`, body);
  const session = (id: string) => `/session/${encodeURIComponent(id)}`;
  return {
    conversations: async () =>
      list(await get(`/session?limit=${CONVERSATIONS_SHOWN}`)).flatMap(readConversation),
    async create(title) {
      const [created] = readConversation(await post("/session", { title }));
      if (!created) throw new Error("The engine opened no conversation.");
      return created;
    },
    messages: async (id, limit) =>
      list(await get(`${session(id)}/message?limit=${limit}`)).flatMap(readMessage),
    busy: async () => new Set(Object.keys(record(await get("/session/status")))),
    prompt: async (id, prompt) =>
      void (await post(`${session(id)}/prompt_async`, { parts: [{ type: "text", text: prompt }] })),
    stop: async (id) => void (await post(`${session(id)}/abort`)),
    permissions: async () => list(await get("/permission")).flatMap(readPermissionRequest),
    reply: async (id, reply) => void (await post(`/permission/${encodeURIComponent(id)}/reply`, { reply })),
    questions: async () => list(await get("/question")).flatMap(readQuestion),
    skip: async (id) => void (await post(`/question/${encodeURIComponent(id)}/reject`)),
    events: (signal) => send(address, "GET", `${mount}/event`, { signal }),
  };
}

async function ask(address: ServerAddress, method: string, path: string, body?: unknown): Promise<unknown> {
  const signal = AbortSignal.timeout(ANSWER_LIMIT_MS);
  const response = await send(address, method, path, {
    signal,
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
  const answer = await response.text().catch(explainSilence);
  return answer.trim() ? JSON.parse(answer) : undefined;
}

async function send(
  { baseUrl, token }: ServerAddress,
  method: string,
  path: string,
  init: { body?: string; signal: AbortSignal },
): Promise<Response> {
  const headers = {
    Authorization: `Bearer ${token}`,
    ...(init.body !== undefined && { "Content-Type": "application/json" }),
  };
  const response = await fetch(`${baseUrl}${path}`, { method, headers, ...init }).catch(explainSilence);
  if (!response.ok) throw await readRefusal(response);
  return response;
}

function explainSilence(error: unknown): never {
  if (error instanceof DOMException && error.name === "TimeoutError") {
    throw new Unreachable("The local server took too long to answer.");
  }
  throw new Unreachable("The local server can't be reached.");
}

async function readRefusal(response: Response): Promise<Refusal> {
  const answer = await response
    .text()
    .then((body): unknown => JSON.parse(body))
    .catch(() => undefined);
  const { code, message } = isRecord(answer) ? answer : {};
  const told =
    code === "opencode_unreachable"
      ? "The engine doesn't answer."
      : text(message) || `The local server refused (${response.status}).`;
  return new Refusal(response.status, text(code), told);
}
