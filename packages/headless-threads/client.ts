import { ensurePlainObject, parseJsonOrNothing, textOrEmpty as text } from "@tidewell/base/values.ts";
import { readSnapshot, type ThreadSnapshot } from "./snapshot.ts";

export interface HeadlessThreadOptions {
  /** Of the local server, without a slash at its end. */
  baseUrl: string;
  token: string;
  workspaceId: string;
  /** Every request goes through it. */
  fetch: (url: string, init: RequestInit) => Promise<Response>;
}

export interface ThreadModel {
  providerId: string;
  modelId: string;
  variant?: string;
}

export interface ThreadPromptOptions {
  /** The engine's own choice without one. */
  model?: ThreadModel;
  signal: AbortSignal;
}

export interface NewThread extends ThreadPromptOptions {
  title: string;
  /** Without one the thread waits for a person. */
  prompt?: string;
  /** The engine may be working on a prompt that nobody has confirmed: it is then told to stop. */
  abortUnanswered?: boolean;
}

/** It sets no time limits: callers end what takes too long by their signals. */
export interface HeadlessThreadClient {
  /** `started` says whether there was a prompt. */
  createThread(thread: NewThread): Promise<{ id: string; started: boolean }>;
  /** A further prompt for a thread. */
  promptThread(threadId: string, prompt: string, options: ThreadPromptOptions): Promise<void>;
  /** `limit` is that of the messages, the newest of which are given. */
  getThreadSnapshot(
    threadId: string,
    options: { signal: AbortSignal; limit: number },
  ): Promise<ThreadSnapshot>;
  /** Ends what the agent does; the thread and its messages stay. */
  abortThread(threadId: string): Promise<void>;
  /** Whether the engine is sure not to have the model among those that it can use. */
  lacksModel(model: ThreadModel, signal: AbortSignal): Promise<boolean>;
}

/** The server has refused. */
export class ThreadRequestError extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

export function createHeadlessThreadClient(options: HeadlessThreadOptions): HeadlessThreadClient {
  const { baseUrl, token, workspaceId, fetch } = options;
  const mount = `${baseUrl}/workspace/${encodeURIComponent(workspaceId)}/opencode`;
  const at = (threadId: string) => `/session/${encodeURIComponent(threadId)}`;

  const ask = async (method: string, path: string, signal: AbortSignal, body?: object): Promise<unknown> => {
    const type = { "Content-Type": "application/json" };
    const response = await fetch(`${mount}${path}`, {
      method,
      headers: { Accept: "application/json", Authorization: `Bearer ${token}`, ...(body && type) },
      body: body && JSON.stringify(body),
      redirect: "error",
      signal,
    });
    if (response.ok) return parseJsonOrNothing(await response.text());
    // Once the server has refused, that is the outcome, whatever becomes of the explanation.
    const { message } = ensurePlainObject(parseJsonOrNothing(await response.text().catch(() => "")));
    throw new ThreadRequestError(response.status, text(message) || `Request returned ${response.status}`);
  };
  const abortThread = async (threadId: string) => {
    // Its own signal: the caller's has fired by then.
    await ask("POST", `${at(threadId)}/abort`, new AbortController().signal);
  };

  const promptThread = async (id: string, prompt: string, { model, signal }: ThreadPromptOptions) => {
    await ask("POST", `${at(id)}/prompt_async`, signal, promptBody(prompt, model));
  };

  return {
    async createThread({ title, prompt, model, signal, abortUnanswered }) {
      const id = text(ensurePlainObject(await ask("POST", "/session", signal, { title })).id);
      if (!id) throw new Error("The engine opened no thread.");
      if (!prompt) return { id, started: false };
      try {
        await promptThread(id, prompt, { model, signal });
      } catch (error) {
        const isAnswered = error instanceof ThreadRequestError;
        if (abortUnanswered && !isAnswered) abortThread(id).catch(() => {});
        throw error;
      }
      return { id, started: true };
    },
    promptThread,
    async getThreadSnapshot(threadId, { signal, limit }) {
      const answers = await Promise.all([
        ask("GET", at(threadId), signal),
        ask("GET", `${at(threadId)}/message?limit=${limit}`, signal),
        ask("GET", `${at(threadId)}/todo`, signal),
        ask("GET", "/session/status", signal),
      ]);
      return readSnapshot(threadId, answers);
    },
    abortThread,
    async lacksModel({ providerId, modelId }, signal) {
      const { providers } = ensurePlainObject(await ask("GET", "/config/providers", signal));
      if (!Array.isArray(providers)) return false;
      const provider = providers.map(ensurePlainObject).find(({ id }) => id === providerId);
      return !Object.hasOwn(ensurePlainObject(provider?.models), modelId);
    },
  };
}

function promptBody(prompt: string, model: ThreadModel | undefined) {
  return {
    model: model && { providerID: model.providerId, modelID: model.modelId },
    variant: model?.variant || undefined,
    parts: [{ type: "text", text: prompt }],
  };
}
