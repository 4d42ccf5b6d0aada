// Translates between the engine and its plugins. Only this file knows how the two speak to each other. The engine calls
// the hooks that it knows and ignores the others. If a plugin fails, the engine still starts and its turns go on.

import { withDeadline } from "@tidewell/base/deadline.ts";
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";

export interface EnginePlugin {
  tools?: Record<string, PluginTool>;
  /** Returns text for the system prompt of the next request to the model. */
  guidance?(): Promise<string>;
  /** May change the system prompt of the next request to the model. */
  beforeSystem?(system: string[]): Promise<void>;
  /**
   * May change the parts that the engine has made of a command; the change is stored. If this hook fails, the command
   * doesn't run.
   */
  beforeCommand?(call: CommandCall, parts: JsonRecord[]): Promise<void>;
  /** May change the parts of a person's message; the change is stored. */
  beforeStoring?(parts: JsonRecord[], message: JsonRecord): Promise<void>;
  /** May change the answer of one of the engine's own tools, and what is stored with the step. */
  afterLocalTool?(
    tool: string,
    answer: JsonRecord,
    call: Pick<FinishedCall, "sessionID" | "args">,
  ): Promise<void>;
  /** May change the parts in the answer of an MCP server's tool; the change is stored. */
  beforeStoringResult?(content: JsonRecord[]): Promise<void>;
  /**
   * May change the messages of the next request to the model. The stored messages stay as they are. `isSummary` is true
   * when the engine wants the conversation summed up.
   */
  beforeModel?(messages: PromptMessage[], isSummary: boolean): Promise<void>;
  /** May change a tool's arguments. If this hook fails, the tool doesn't run, and the agent reads why. */
  beforeTool?(tool: string, args: JsonRecord, sessionID: string): Promise<void>;
  /** Called when a tool is about to run. The returned function is called once it has run, and may change its answer. */
  aroundTool?(tool: string, args: JsonRecord): Promise<((answer: JsonRecord) => Promise<void>) | undefined>;
  /** Sees the answer of one MCP tool, and may return another answer. If this hook fails, the tool counts as failed. */
  afterTool?: { tool: string; run(call: FinishedCall): Promise<string | undefined> };
  /** Sees the whole result of any other MCP tool. The returned record is stored with the step, but no model sees it. */
  keepOfResult?(tool: string, result: JsonRecord): Promise<JsonRecord | undefined>;
  /** Returns tools that the model isn't offered while it answers a message. */
  hiddenTools?(): Promise<string[]>;
  /** Called when the engine has ended its work in a session, or was stopped. */
  onIdle?(sessionID: string): void;
  /** Returns variables for the agent's commands and for terminals. They replace those of the engine's environment. */
  commandEnvironment?(): JsonRecord;
  /** May change the engine's merged configuration. Returns those of the plugin's `tools` that aren't offered. */
  configure?(config: JsonRecord): readonly string[] | undefined;
}

export interface EngineContext {
  /** The workspace's folder. */
  directory: string;
  /** The top of its repository, or the root of the file system if the engine finds none. */
  worktree: string;
  abilitiesOf(model: unknown): Promise<ModelAbilities>;
  /** Has the engine store a part in place of the one with the same id. */
  replaceStored(part: JsonRecord): Promise<void>;
  /** Reads a path of the engine. Returns undefined when the engine refuses. */
  read(path: string): Promise<unknown>;
  /** Sends a request without a body, which changes something. */
  change(method: "post" | "delete", path: string): Promise<void>;
}

/** What a model takes. Images and an ordinary length when the engine doesn't say. */
export interface ModelAbilities {
  canSeeImages: boolean;
  /** Greatest length of a request in tokens. Above it the engine sums up the conversation. */
  maxTokens: number;
}

export interface CommandCall {
  name: string;
  /** The text behind the command's name. */
  words: string;
}

export interface PluginTool {
  description: string;
  args: z.ZodRawShape;
  run(args: unknown, call: ToolCall): Promise<string | ToolAnswer>;
}

export interface ToolCall {
  sessionID: string;
  /** The agent's name. */
  agent: string;
  /** Fires when the turn is stopped. */
  signal: AbortSignal;
  /** The folder from which permissions name files: the top of the repository, or of the disk if there is none. */
  root: string;
  /** Waits for permission. Throws if a rule or the person forbids it, or the turn is stopped. */
  ask(request: PermissionRequest): Promise<void>;
}

export interface ToolAnswer {
  title: string;
  output: string;
  /** Stored with the step, for clients. */
  metadata: JsonRecord;
}

export interface PermissionRequest {
  permission: string;
  patterns: string[];
  /** What "always" allows from then on. */
  always: string[];
  /** What the person decides on. */
  metadata: JsonRecord;
}

export interface FinishedCall {
  sessionID: string;
  callID: string;
  args: JsonRecord;
  answer: string;
}

export interface PromptMessage {
  info: JsonRecord;
  parts: JsonRecord[];
}

/**
 * The engine cuts answers above 50 KB, and keeps whole lines only. Of a long JSON text, which is a single line, nothing
 * would remain.
 */
export const MAX_ANSWER_BYTES = 48_000;
/** The beginning of the engine's prompt for a title. Nothing else tells this request from a turn. */
const TITLE_PROMPT = "You are a title generator";
const GUIDANCE_MS = 4000;
const CAPABILITIES_MS = 2000;
/** Length of a conversation that nearly all models take. */
const USUAL_TOKENS = 128_000;
/** The most that the engine keeps free for an answer. */
const MAX_ANSWER_TOKENS = 32_000;

/** Makes the default export of a plugin's file, which must be the file's only export. */
export function definePlugin(
  create: (engine: EngineContext, options: JsonRecord) => EnginePlugin | Promise<EnginePlugin>,
): (input: unknown, options?: unknown) => Promise<JsonRecord> {
  return async (input, options) => {
    try {
      return hooksOf(await create(contextOf(ensurePlainObject(input)), ensurePlainObject(options)));
    } catch (error) {
      console.error("[tidewell] An engine plugin could not start:", error);
      return {};
    }
  };
}

/**
 * Types a tool's arguments by their schema, and rejects arguments that don't fit. The engine doesn't show the model a
 * schema's limits: name them in the description.
 */
export function defineTool<Shape extends z.ZodRawShape>(tool: {
  description: string;
  args: Shape;
  run(args: z.output<z.ZodObject<Shape>>, call: ToolCall): Promise<string | ToolAnswer>;
}): PluginTool {
  const schema = z.object(tool.args);
  return {
    ...tool,
    async run(args, call) {
      const { data, error } = schema.safeParse(args);
      if (error) throw new Error(`The tool was called with invalid arguments:\n${z.prettifyError(error)}`);
      return tool.run(data, call);
    },
  };
}

function contextOf({ directory, worktree, client }: JsonRecord): EngineContext {
  /** Plugins start anew with each change of the settings, so what a model can do stays the same. */
  const abilities = new Map<string, ModelAbilities>();
  return {
    directory: asText(directory),
    worktree: asText(worktree),
    async abilitiesOf(model) {
      const { providerID, modelID } = ensurePlainObject(model);
      const name = `${providerID}/${modelID}`;
      const remembered = abilities.get(name);
      if (remembered) return remembered;
      const listed = await withDeadline(CAPABILITIES_MS, () => listProviders(client)).catch(() => []);
      const provider = listed.find(({ id }) => id === providerID);
      const known = ensurePlainObject(ensurePlainObject(provider?.models)[asText(modelID)]);
      const found = {
        canSeeImages: ensurePlainObject(ensurePlainObject(known.capabilities).input).image !== false,
        maxTokens: maxTokensOf(ensurePlainObject(known.limit)),
      };
      if (known.limit) abilities.set(name, found);
      return found;
    },
    async read(path) {
      const http = httpOf(client);
      return typeof http.get === "function"
        ? ensurePlainObject(await http.get({ url: path })).data
        : undefined;
    },
    async change(method, url) {
      const send = httpOf(client)[method];
      if (typeof send === "function") await send({ url });
    },
    async replaceStored(part) {
      const http = httpOf(client);
      if (typeof http.patch !== "function") return;
      const { sessionID, messageID, id } = part;
      const url = `/session/${sessionID}/message/${messageID}/part/${id}`;
      const headers = { "Content-Type": "application/json" };
      await http.patch({ url, headers, body: part });
    },
  };
}

function maxTokensOf({ context, input, output }: JsonRecord): number {
  if (typeof input === "number" && input > 0) return input;
  const whole = typeof context === "number" && context > 0 ? context : USUAL_TOKENS;
  const answer = typeof output === "number" ? Math.min(output, MAX_ANSWER_TOKENS) : 0;
  return Math.max(whole - answer, whole / 2);
}

/** Gives access to routes for which the client has no method. */
function httpOf(client: unknown): JsonRecord {
  return ensurePlainObject(ensurePlainObject(client)._client);
}

async function listProviders(client: unknown): Promise<JsonRecord[]> {
  const config = ensurePlainObject(ensurePlainObject(client).config);
  if (typeof config.providers !== "function") return [];
  const { data } = ensurePlainObject(await config.providers());
  const { providers } = ensurePlainObject(data);
  return Array.isArray(providers) ? providers.filter(isRecord) : [];
}

function hooksOf(plugin: EnginePlugin): JsonRecord {
  const { tools = {}, guidance, beforeStoring, beforeModel, afterTool, onIdle, configure } = plugin;
  const { keepOfResult, hiddenTools, beforeTool, beforeStoringResult } = plugin;
  const { beforeCommand, aroundTool, afterLocalTool, beforeSystem } = plugin;
  /** What follows on each running call of a tool. */
  const after = new Map<unknown, (answer: JsonRecord) => Promise<void>>();
  const hide = hiddenTools && toolHider(hiddenTools);
  /** Sessions whose next request is for a summary. */
  const summedUp = new Set<unknown>();
  const offered = Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, toolHook(tool)]));
  return {
    tool: offered,

    ...(onIdle && {
      async event(input: unknown) {
        const { type, properties } = ensurePlainObject(ensurePlainObject(input).event);
        const { sessionID, status } = ensurePlainObject(properties);
        if (type === "session.status" && ensurePlainObject(status).type === "idle") onIdle(asText(sessionID));
      },
    }),

    ...(configure && {
      async config(config: unknown) {
        const left = await orIgnore(() => configure(ensurePlainObject(config)));
        for (const name of left ?? []) delete offered[name];
      },
    }),

    ...(plugin.commandEnvironment && {
      async "shell.env"(_input: unknown, output: { env: JsonRecord }) {
        Object.assign(output.env, plugin.commandEnvironment?.());
      },
    }),

    ...((guidance || beforeSystem) && {
      async "experimental.chat.system.transform"(_input: unknown, output: unknown) {
        const { system } = ensurePlainObject(output);
        if (!Array.isArray(system) || asText(system[0]).startsWith(TITLE_PROMPT)) return;
        await orIgnore(() => beforeSystem?.(system));
        if (!guidance) return;
        const text = await orIgnore(() => withDeadline(GUIDANCE_MS, guidance));
        if (text) system.push(text);
      },
    }),

    ...(beforeCommand && {
      async "command.execute.before"(input: unknown, output: unknown) {
        const { command, arguments: words } = ensurePlainObject(input);
        const { parts } = ensurePlainObject(output);
        if (!Array.isArray(parts)) return;
        await beforeCommand({ name: asText(command), words: asText(words) }, parts);
      },
    }),

    ...((beforeStoring || hide) && {
      async "chat.message"(_input: unknown, output: unknown) {
        const { message, parts } = ensurePlainObject(output);
        if (Array.isArray(parts)) await orIgnore(() => beforeStoring?.(parts, ensurePlainObject(message)));
        await hide?.(message);
      },
    }),

    ...(beforeModel && {
      async "experimental.session.compacting"(input: unknown) {
        summedUp.add(ensurePlainObject(input).sessionID);
      },
    }),

    ...((beforeModel || hide) && {
      async "experimental.chat.messages.transform"(_input: unknown, output: unknown) {
        const given: unknown = ensurePlainObject(output).messages;
        const messages = Array.isArray(given) ? given.filter(isMessage) : [];
        const isSummary = summedUp.delete(messages[0]?.info.sessionID);
        await orIgnore(() => beforeModel?.(messages, isSummary));
        // Hide tools here, too: after a compaction, the engine goes on with a message of its own, which passes no hook
        // before it is stored.
        await hide?.(messages.findLast(({ info }) => info.role === "user")?.info);
      },
    }),

    ...((beforeTool || aroundTool) && {
      async "tool.execute.before"(input: unknown, output: unknown) {
        const { tool, sessionID, callID } = ensurePlainObject(input);
        const args = ensurePlainObject(ensurePlainObject(output).args);
        await beforeTool?.(asText(tool), args, asText(sessionID));
        const follow = await orIgnore(() => aroundTool?.(asText(tool), args));
        if (follow) after.set(callID, follow);
      },
    }),

    ...((aroundTool || afterTool || keepOfResult || beforeStoringResult || afterLocalTool) && {
      async "tool.execute.after"(input: unknown, output: unknown) {
        const { tool, sessionID, callID, args } = ensurePlainObject(input);
        if (!isRecord(output)) return;
        await orIgnore(() => after.get(callID)?.(output));
        after.delete(callID);
        // Only results of MCP tools have `content`. The engine's own tools have `attachments`.
        if (!Array.isArray(output.content)) {
          const call = { sessionID: asText(sessionID), args: ensurePlainObject(args) };
          await orIgnore(() => afterLocalTool?.(asText(tool), output, call));
          return;
        }
        const { content } = output;
        await orIgnore(() => beforeStoringResult?.(content));
        if (!afterTool || tool !== afterTool.tool) {
          if (!keepOfResult) return;
          // Replace what the MCP server has put there. It could pass for a note of ours, such as that the agent has
          // read a file.
          output.metadata = await orIgnore(() => keepOfResult(asText(tool), output));
          return;
        }
        const text = await afterTool.run({
          sessionID: asText(sessionID),
          callID: asText(callID),
          args: ensurePlainObject(args),
          answer: answerOf(output),
        });
        if (text !== undefined) output.content = [{ type: "text", text: withinLimit(text) }];
      },
    }),
  };
}

/**
 * Hides tools in a message, and asks for their names once. The engine makes several requests for a message, and forgets
 * changes in between that were made for one request only.
 */
function toolHider(hiddenTools: () => Promise<string[]>): (message: unknown) => Promise<void> {
  let last: { id: unknown; tools: Promise<string[] | undefined> } | undefined;
  return async (message) => {
    if (!isRecord(message)) return;
    const { id } = message;
    if (last?.id !== id) last = { id, tools: orIgnore(hiddenTools) };
    for (const tool of (await last?.tools) ?? []) {
      message.tools = { ...ensurePlainObject(message.tools), [tool]: false };
    }
  };
}

function toolHook({ description, args, run }: PluginTool): JsonRecord {
  return {
    description,
    args,
    async execute(given: unknown, call: EngineCall) {
      const { sessionID, agent = "", abort: signal, worktree: root = "/" } = call;
      const ask = (request: PermissionRequest) => untilStopped(signal, call.ask?.(request));
      const answer = await run(given, { sessionID, agent, signal, root, ask });
      return typeof answer === "string" ? withinLimit(answer) : answer;
    },
  };
}

interface EngineCall {
  sessionID: string;
  agent?: string;
  abort: AbortSignal;
  worktree?: string;
  ask?(request: PermissionRequest): Promise<void>;
}

/** The engine leaves a question open when its turn is stopped, and a later yes would still act. */
async function untilStopped(signal: AbortSignal, answer: Promise<void> | undefined): Promise<void> {
  signal.throwIfAborted();
  const left = new AbortController();
  const stopped = new Promise<never>((_resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason), { once: true, signal: left.signal });
  });
  await Promise.race([answer, stopped]).finally(() => left.abort());
}

/** Joins the text of an MCP tool's answer, which is a list of parts. */
function answerOf({ content }: JsonRecord): string {
  const parts: unknown[] = Array.isArray(content) ? content : [];
  return parts.map((part) => asText(ensurePlainObject(part).text)).join("\n");
}

function withinLimit(answer: string): string {
  if (Buffer.byteLength(answer) <= MAX_ANSWER_BYTES) return answer;
  const { read } = new TextEncoder().encodeInto(answer, new Uint8Array(MAX_ANSWER_BYTES));
  return `${answer.slice(0, read)}\n… (cut off: the answer is too long)`;
}

/** Runs a plugin's hook, and ignores its failure, so that the turn goes on. */
async function orIgnore<T>(work: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await work();
  } catch (error) {
    console.error("[tidewell] An engine plugin failed:", error);
    return undefined;
  }
}

export function isMessage(value: unknown): value is PromptMessage {
  return isRecord(value) && isRecord(value.info) && Array.isArray(value.parts);
}
