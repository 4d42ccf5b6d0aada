// Starts, prompts, reads and stops conversations with the agent by requests to the local server.
import { ensurePlainObject, parseJsonOrNothing, textOrEmpty as text } from "@tidewell/base/values.ts";
import { readSnapshot, type ThreadSnapshot } from "./snapshot.ts";

export interface HeadlessThreadOptions {
  /** Address of the local server, without a slash at its end. */
  baseUrl: string;
  token: string;
  workspaceId: string;
  /** Sends every request. */
  fetch: (url: string, init: RequestInit) => Promise<Response>;
}

export interface ThreadModel {
  providerId: string;
  modelId: string;
  variant?: string;
}

export interface ThreadPromptOptions {
  /** If absent, the engine chooses the model. */
  model?: ThreadModel;
  signal: AbortSignal;
}

export interface NewThread extends ThreadPromptOptions {
  title: string;
  /** If absent, the thread waits for a person. */
  prompt?: string;
  /** True to stop the engine if the prompt was not confirmed: the engine may be working on it. */
  abortUnanswered?: boolean;
}

/** The client. It sets no time limits, so callers must end long requests by their signals. */
export interface HeadlessThreadClient {
  /** Makes a thread. `started` tells whether there was a prompt. */
  createThread(thread: NewThread): Promise<{ id: string; started: boolean }>;
  promptThread(threadId: string, prompt: string, options: ThreadPromptOptions): Promise<void>;
  /** Reads the thread with its newest messages, up to `limit`. */
  getThreadSnapshot(
    threadId: string,
    options: { signal: AbortSignal; limit: number },
  ): Promise<ThreadSnapshot>;
  /** Stops the agent. The thread and its messages stay. */
  abortThread(threadId: string): Promise<void>;
  /** Returns true only if the engine surely can't use the model. */
  lacksModel(model: ThreadModel, signal: AbortSignal): Promise<boolean>;
}

/** Thrown when the server has refused a request. */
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
    // The refusal counts even if its explanation can't be read.
    const { message } = ensurePlainObject(parseJsonOrNothing(await response.text().catch(() => "")));
    throw new ThreadRequestError(response.status, text(message) || `Request returned ${response.status}`);
  };
  const abortThread = async (threadId: string) => {
    // A new signal, as the caller's has fired by then.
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
