// The client of the local server, and through it of the engine of one workspace.

import { announcePath } from "@tidewell/types/attached-path.ts";
import { connectionToolFinder } from "./connection-tools.ts";
import { type ModelOffer, readOffer, USABLE_PROVIDERS } from "./providers.ts";
import { readMessage } from "./read-message.ts";
import { readPermissionRequests, type ToolCall } from "./read-request.ts";
import { ask, exchange, Refusal, type ServerAddress, send } from "./request.ts";
import {
  type Activity,
  type Approval,
  type Conversation,
  type Message,
  type ModelChoice,
  type PermissionRequest,
  type Question,
  readActivity,
  readApproval,
  readConversation,
  readQuestion,
  readWorkspace,
  type Workspace,
} from "./shapes.ts";
import { isRecord, list, number, record, text, texts } from "./values.ts";

const UPLOAD_LIMIT_MS = 600_000;

export type PermissionReply = "once" | "always" | "reject";

export interface Prompt {
  text: string;
  files?: readonly AttachedFile[];
  /** Without a model, the engine chooses one. */
  model?: ModelChoice | undefined;
}

/** A file that goes with a prompt. */
export interface AttachedFile {
  name: string;
  type: string;
  url: string;
  /** The workspace in which the file lies. */
  workspaceId: string;
  /** Set for a file of the person's own in the workspace. Without it, the file is a copy. */
  isOwn?: true;
  /**
   * Returns a smaller version as a `data:` address. Present only if the picture has more pixels than models look at,
   * and the page has not been reloaded since it was attached.
   */
  smaller?(): Promise<string>;
  /** Address of a small version, if the file is a picture. */
  picture?: string;
  /** Set if the file can't be read as a picture of its type. */
  isBroken?: true;
}

/** A workspace on another computer, as a person names it. */
export interface RemoteWorkspace {
  address: string;
  token: string;
  folder: string;
}

/** A part of a conversation. */
export interface History {
  /** The messages, the oldest first. */
  messages: Message[];
  /** Leads to earlier messages. Empty if there are none. */
  cursor: string;
}

export interface Client {
  workspaces(): Promise<{ items: Workspace[]; activeId: string }>;
  addWorkspace(folderPath: string): Promise<string>;
  /**
   * Adds a workspace by the address of its server, or of the workspace on that server. An empty folder stands for the
   * one that is open there.
   */
  addRemoteWorkspace(workspace: RemoteWorkspace): Promise<string>;
  /** Makes this the active workspace, which the server uses for work that names none. */
  activate(workspaceId: string): Promise<void>;
  /** Whether the token may add folders and decide on the writes of others. */
  isOwner(): Promise<boolean>;
  approvals(): Promise<Approval[]>;
  decide(approvalId: string, reply: "allow" | "deny"): Promise<void>;
  /** Takes the workspace from the list; its folder stays as it is. */
  removeWorkspace(id: string): Promise<void>;
  /** Keeps a copy of a file for the agent, and returns its path. `original` is the path of the file itself, if known. */
  upload(workspaceId: string, file: File, original: string): Promise<string>;
  /** Deletes a copy that no message has. */
  removeUpload(file: AttachedFile): Promise<void>;
  /** Returns the folders with copies that the agent has changed, which outlast the conversation. */
  changedCopies(workspaceId: string, conversationId: string): Promise<string[]>;
  engine(workspaceId: string): EngineClient;
}

export interface EngineClient {
  /** Returns the latest conversations, and whether there are more. */
  conversations(limit: number): Promise<{ items: Conversation[]; hasOlder: boolean }>;
  create(title: string): Promise<Conversation>;
  /** Returns undefined if the message doesn't exist. */
  message(conversationId: string, messageId: string): Promise<Message | undefined>;
  removeMessage(conversationId: string, messageId: string): Promise<void>;
  /** Returns the newest messages, or the newest of those before the cursor. */
  history(conversationId: string, limit: number, cursor?: string): Promise<History>;
  busy(): Promise<Activity>;
  /** Sends a prompt. The engine accepts it before it has stored it. The id must come from `createMessageId`. */
  prompt(conversationId: string, messageId: string, prompt: Prompt): Promise<void>;
  rename(conversationId: string, title: string): Promise<void>;
  remove(conversationId: string): Promise<void>;
  models(): Promise<ModelOffer>;
  /**
   * Tells whether the models are changing. "maybe": the organisation is being asked. "yes": the engine is about to
   * follow a change.
   */
  areModelsChanging(): Promise<"no" | "maybe" | "yes">;
  stop(conversationId: string): Promise<void>;
  permissions(): Promise<PermissionRequest[]>;
  reply(permissionId: string, reply: PermissionReply): Promise<void>;
  questions(): Promise<Question[]>;
  /**
   * Answers a question with a list of chosen or written answers for each of its parts. The agent is told which parts
   * have none.
   */
  answer(question: Question, answers: string[][]): Promise<void>;
  /** Opens the event stream, which lasts until the signal ends it. */
  events(signal: AbortSignal): Promise<Response>;
}

const attachedFiles = (workspaceId: string) => `/workspace/${encodeURIComponent(workspaceId)}/attached-files`;
const pathIn = (url: string) => decodeURIComponent(new URL(url).pathname);

export function createClient(address: ServerAddress): Client {
  const get = (path: string) => ask(address, "GET", path);
  const post = (path: string, body?: unknown) => ask(address, "POST", path, { body });
  const engines = new Map<string, EngineClient>();
  return {
    async workspaces() {
      const { items, activeId } = record(await get("/workspaces"));
      return { items: list(items).flatMap(readWorkspace), activeId: text(activeId) };
    },
    async addWorkspace(folderPath) {
      return text(record(await post("/workspaces/local", { folderPath, mustExist: true })).activeId);
    },
    async addRemoteWorkspace({ address: baseUrl, token: tidewellToken, folder: directory }) {
      return text(record(await post("/workspaces/remote", { baseUrl, tidewellToken, directory })).activeId);
    },
    activate: async (id) => void (await post(`/workspaces/${encodeURIComponent(id)}/activate`)),
    async isOwner() {
      const { actor } = record(await get("/whoami"));
      return record(actor).scope === "owner";
    },
    approvals: async () => list(record(await get("/approvals")).items).flatMap(readApproval),
    decide: async (id, reply) => void (await post(`/approvals/${encodeURIComponent(id)}`, { reply })),
    removeWorkspace: async (id) =>
      void (await ask(address, "DELETE", `/workspaces/${encodeURIComponent(id)}`)),
    async upload(workspaceId, file, original) {
      await requireReadable(file);
      const { toolProviders } = record(await get("/capabilities"));
      requireRoom(file, number(record(record(toolProviders).files).maxBytes));
      const body = new FormData();
      body.set("path", original);
      body.set("file", file);
      const path = attachedFiles(workspaceId);
      return text(record(await ask(address, "POST", path, { body, limitMs: UPLOAD_LIMIT_MS })).path);
    },
    async removeUpload({ workspaceId, url }) {
      const path = encodeURIComponent(pathIn(url));
      await ask(address, "DELETE", `${attachedFiles(workspaceId)}?path=${path}`);
    },
    async changedCopies(workspaceId, conversationId) {
      const path = `${attachedFiles(workspaceId)}/changed?conversation=${encodeURIComponent(conversationId)}`;
      return texts(record(await get(path)).folders);
    },
    engine(workspaceId) {
      const engine = engines.get(workspaceId) ?? createEngineClient(address, workspaceId);
      engines.set(workspaceId, engine);
      return engine;
    },
  };
}

/**
 * Fails if the file can't be read. Otherwise a folder, or a file that has gone meanwhile, would look like a server that
 * can't be reached.
 */
export async function requireReadable(file: File): Promise<void> {
  const beginning = file.slice(0, 1).arrayBuffer();
  await beginning.catch(() => {
    throw new Error(`"${file.name}" can't be read. Only files can be attached, not folders.`);
  });
}

/** Fails for a file that is too large. The server would refuse a film only after minutes of sending. */
function requireRoom({ name, size }: File, maxBytes: number): void {
  if (maxBytes === 0 || size <= maxBytes) return;
  throw new Error(`"${name}" is too large to be attached. A file may have ${Math.floor(maxBytes / 1e6)} MB.`);
}

/**
 * Makes an id for a message. The engine accepts any that begins like this, and orders messages by its own clock alone.
 */
export function createMessageId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return `msg_${Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("")}`;
}

/** Tells whether a request has failed because the workspace has no such conversation. */
export function isGone(error: unknown): boolean {
  return error instanceof Refusal && error.status === 404 && error.code !== "workspace_not_found";
}

/** Types of files that models take whole. */
const WHOLE = /^(application\/pdf|image\/(png|jpeg|gif|webp))$/;

function filePart({ name, type, url }: AttachedFile) {
  // Call every other file a text. Of a text, the engine reads only the beginning, while taking a whole film into the
  // message would hold it up for seconds.
  return { type: "file", mime: WHOLE.test(type) ? type : "text/plain", filename: name, url };
}

/**
 * Makes the parts of a message for one file. If there is a smaller picture, the engine need not read the whole one, but
 * the agent is told where that lies.
 */
async function partsOf(file: AttachedFile) {
  const whole = filePart(file);
  const url = await file.smaller?.();
  if (!url) return [whole];
  const text = announcePath(pathIn(file.url));
  return [
    { type: "text", synthetic: true, text },
    { ...whole, mime: "image/jpeg", url },
  ];
}

function createEngineClient(address: ServerAddress, workspaceId: string): EngineClient {
  const mount = `/workspace/${encodeURIComponent(workspaceId)}/opencode`;
  const get = (path: string) => ask(address, "GET", `${mount}${path}`);
  const post = (path: string, body?: unknown) => ask(address, "POST", `${mount}${path}`, { body });
  /** Sends without a time limit: the engine carries out a request even if it accepts it late. */
  const deliver = (path: string, body: unknown) =>
    ask(address, "POST", `${mount}${path}`, { body, limitMs: Number.POSITIVE_INFINITY });
  /** Lists the engine's commands for a message. Like the message, it waits while the person is asked about the folder. */
  const commands = async () =>
    list(await ask(address, "GET", `${mount}/command`, { limitMs: Number.POSITIVE_INFINITY }));
  const session = (id: string) => `/session/${encodeURIComponent(id)}`;
  const message = (id: string, messageId: string) =>
    `${session(id)}/message/${encodeURIComponent(messageId)}`;
  const calls = new Map<string, ToolCall>();
  const findConnectionTool = connectionToolFinder(() =>
    ask(address, "GET", `/workspace/${encodeURIComponent(workspaceId)}/mcp`),
  );
  const history = async (id: string, limit: number, cursor = ""): Promise<History> => {
    const query = new URLSearchParams({ limit: String(limit), ...(cursor && { before: cursor }) });
    const path = `${mount}${session(id)}/message?${query}`;
    const { answer, headers } = await exchange(address, "GET", path);
    return { messages: list(answer).flatMap(readMessage), cursor: headers.get("X-Next-Cursor") ?? "" };
  };
  return {
    async conversations(limit) {
      // The engine has no cursor for conversations, so ask for more of them from the beginning.
      const found = list(await get(`/session?limit=${limit}`));
      return { items: found.flatMap(readConversation), hasOlder: found.length >= limit };
    },
    async create(title) {
      const [created] = readConversation(await deliver("/session", { title }));
      if (!created) throw new Error("The engine opened no conversation.");
      return created;
    },
    async message(id, messageId) {
      const found = await get(message(id, messageId)).catch((error: unknown) => {
        if (!isGone(error)) throw error;
      });
      return readMessage(found)[0];
    },
    removeMessage: async (id, messageId) =>
      void (await ask(address, "DELETE", `${mount}${message(id, messageId)}`)),
    history,
    async busy() {
      const status = await get("/session/status");
      // An unreadable answer must not pass for "idle".
      if (!isRecord(status)) throw new Error("The engine doesn't say what it is doing.");
      return readActivity(status);
    },
    async prompt(id, messageID, { text, files = [], model }) {
      const attached = files.map(filePart);
      const [, command, words = ""] = /^\/(\S+)(?:\s([\s\S]*))?$/.exec(text) ?? [];
      // If a message begins with the name of one of the engine's commands, run that command.
      if (command && (await commands()).some((known) => record(known).name === command)) {
        // Only this request takes the model as a text.
        const named = model && `${model.providerID}/${model.modelID}`;
        const run = { messageID, command, arguments: words, parts: attached, model: named };
        await deliver(`${session(id)}/command`, run);
      } else {
        const parts = [{ type: "text", text }, ...(await Promise.all(files.map(partsOf))).flat()];
        await deliver(`${session(id)}/prompt_async`, { messageID, parts, model });
      }
    },
    rename: async (id, title) =>
      void (await ask(address, "PATCH", `${mount}${session(id)}`, { body: { title } })),
    remove: async (id) => void (await ask(address, "DELETE", `${mount}${session(id)}`)),
    models: async () => readOffer(...(await Promise.all([get(USABLE_PROVIDERS), get("/config")]))),
    async areModelsChanging() {
      const status = record(await ask(address, "GET", "/cloud-provider-sync/status"));
      const { reloadPending, isRunning, lastRun } = status;
      // A change that waits for the end of a long task may take hours, so don't wait for it.
      const isPutOff = record(record(lastRun).detail).reloadDeferred === true;
      return reloadPending && !isPutOff ? "yes" : isRunning ? "maybe" : "no";
    },
    stop: async (id) => void (await post(`${session(id)}/abort`)),
    async permissions() {
      const readCall = (id: string, messageId: string) => get(message(id, messageId));
      const requests = await readPermissionRequests(await get("/permission"), readCall, calls);
      const withTool = async (request: PermissionRequest) => {
        const connectionTool = await findConnectionTool(request.permission);
        return connectionTool ? { ...request, connectionTool } : request;
      };
      return Promise.all(requests.map(withTool));
    },
    reply: async (id, reply) => void (await post(`/permission/${encodeURIComponent(id)}/reply`, { reply })),
    questions: async () => list(await get("/question")).flatMap(readQuestion),
    answer: async ({ id }, answers) =>
      void (await post(`/question/${encodeURIComponent(id)}/reply`, { answers })),
    events: (signal) => send(address, "GET", `${mount}/event`, { signal }),
  };
}
