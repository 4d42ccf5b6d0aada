// The one place that knows how the agent engine and a plugin speak to each other. The engine calls the hooks it knows
// and ignores the others. Whatever fails here, the engine still starts and its turns go on.

import { withDeadline } from "@tidewell/base/deadline.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";

export interface EnginePlugin {
  tools?: Record<string, PluginTool>;
  /** Text for the system prompt of the next request to the model. */
  guidance?(): Promise<string>;
  /** May change the messages that go to the model next; what is stored stays as it is. */
  beforeModel?(messages: PromptMessage[]): Promise<void>;
  /** Sees a tool's answer and may give another one. When it fails, the tool has failed. */
  afterTool?: { tool: string; run(call: FinishedCall): Promise<string | undefined> };
  /** The engine has ended its work in a session, or was stopped. */
  onIdle?(sessionID: string): void;
  /** May change the engine's merged configuration. */
  configure?(config: JsonRecord): void;
}

export interface EngineContext {
  /** The workspace's folder. */
  directory: string;
  /** Whether the model can take images; true when the engine doesn't say. */
  canSeeImages(model: unknown): Promise<boolean>;
}

export interface PluginTool {
  description: string;
  args: z.ZodRawShape;
  run(args: unknown, call: ToolCall): Promise<string>;
}

export interface ToolCall {
  sessionID: string;
  directory: string;
  worktree: string;
  /** Fires when the turn is stopped. */
  signal: AbortSignal;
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

const GUIDANCE_MS = 4000;
const CAPABILITIES_MS = 2000;

/** The default export of a plugin's file; it must be the only one. */
export function definePlugin(
  create: (engine: EngineContext, options: JsonRecord) => EnginePlugin | Promise<EnginePlugin>,
): (input: unknown, options?: unknown) => Promise<JsonRecord> {
  return async (input, options) => {
    try {
      const context = contextOf(ensurePlainObject(input));
      return hooksOf(await create(context, ensurePlainObject(options)), context);
    } catch (error) {
      console.error("[tidewell] An engine plugin could not start:", error);
      return {};
    }
  };
}

/** Knows the type of the arguments by their schema, and lets none pass that doesn't fit. */
export function defineTool<Shape extends z.ZodRawShape>(tool: {
  description: string;
  args: Shape;
  run(args: z.output<z.ZodObject<Shape>>, call: ToolCall): Promise<string>;
}): PluginTool {
  const schema = z.object(tool.args);
  return { ...tool, run: async (args, call) => tool.run(schema.parse(args), call) };
}

function contextOf({ directory, client }: JsonRecord): EngineContext {
  return {
    directory: textOf(directory),
    async canSeeImages(model) {
      const { providerID, modelID } = ensurePlainObject(model);
      const listed = await withDeadline(CAPABILITIES_MS, () => listProviders(client)).catch(() => []);
      const provider = listed.find(({ id }) => id === providerID);
      const known = ensurePlainObject(ensurePlainObject(provider?.models)[textOf(modelID)]);
      return ensurePlainObject(ensurePlainObject(known.capabilities).input).image !== false;
    },
  };
}

async function listProviders(client: unknown): Promise<JsonRecord[]> {
  const config = ensurePlainObject(ensurePlainObject(client).config);
  if (typeof config.providers !== "function") return [];
  const { data } = ensurePlainObject(await config.providers());
  const { providers } = ensurePlainObject(data);
  return Array.isArray(providers) ? providers.filter(isRecord) : [];
}

function hooksOf(plugin: EnginePlugin, context: EngineContext): JsonRecord {
  const { tools = {}, guidance, beforeModel, afterTool, onIdle, configure } = plugin;
  /** The arguments of calls that are under way: the hook after a call doesn't get them. */
  const underWay = new Map<string, { sessionID: string; args: JsonRecord }>();
  return {
    tool: Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, toolHook(tool, context)])),

    async event(input: unknown) {
      const sessionID = idleSession(ensurePlainObject(input).event);
      if (sessionID === undefined) return;
      for (const [callID, call] of underWay) if (call.sessionID === sessionID) underWay.delete(callID);
      onIdle?.(sessionID);
    },

    ...(configure && {
      config: async (config: unknown) => orIgnore(() => configure(ensurePlainObject(config))),
    }),

    ...(guidance && {
      async "experimental.chat.system.transform"(_input: unknown, output: unknown) {
        const text = await orIgnore(() => withDeadline(GUIDANCE_MS, guidance));
        const { system } = ensurePlainObject(output);
        if (text && Array.isArray(system)) system.push(text);
      },
    }),

    ...(beforeModel && {
      async "experimental.chat.messages.transform"(_input: unknown, output: unknown) {
        const { messages } = ensurePlainObject(output);
        if (Array.isArray(messages)) await orIgnore(() => beforeModel(messages.filter(isMessage)));
      },
    }),

    ...(afterTool && {
      async "tool.execute.before"(input: unknown, output: unknown) {
        const { tool, sessionID, callID } = ensurePlainObject(input);
        if (tool !== afterTool.tool) return;
        const args = ensurePlainObject(ensurePlainObject(output).args);
        underWay.set(textOf(callID), { sessionID: textOf(sessionID), args });
      },
      async "tool.execute.after"(input: unknown, output: unknown) {
        const callID = textOf(ensurePlainObject(input).callID);
        const call = underWay.get(callID);
        if (!call || !isRecord(output)) return;
        underWay.delete(callID);
        const answer = await afterTool.run({ ...call, callID, answer: answerOf(output) });
        if (answer !== undefined) replaceAnswer(output, answer);
      },
    }),
  };
}

function toolHook(tool: PluginTool, { directory }: EngineContext): JsonRecord {
  return {
    description: tool.description,
    args: tool.args,
    async execute(args: unknown, given: unknown) {
      const call = ensurePlainObject(given);
      const folder = textOf(call.directory) || directory;
      return tool.run(args, {
        sessionID: textOf(call.sessionID),
        directory: folder,
        worktree: textOf(call.worktree) || folder,
        signal: call.abort instanceof AbortSignal ? call.abort : new AbortController().signal,
      });
    },
  };
}

/** The engine tells it in two ways, by its age. */
function idleSession(event: unknown): string | undefined {
  const { type, properties } = ensurePlainObject(event);
  const { sessionID, status } = ensurePlainObject(properties);
  const isIdle =
    type === "session.idle" || (type === "session.status" && ensurePlainObject(status).type === "idle");
  return isIdle ? textOf(sessionID) : undefined;
}

/** The engine's own tools answer with one text, those of MCP servers with a list of parts. */
function answerOf({ output, content }: JsonRecord): string {
  if (!Array.isArray(content)) return textOf(output);
  return content.map((part) => textOf(ensurePlainObject(part).text)).join("\n");
}

function replaceAnswer(output: JsonRecord, answer: string): void {
  if (Array.isArray(output.content)) output.content = [{ type: "text", text: answer }];
  else output.output = answer;
}

/** A turn goes on without what a plugin would have added. */
async function orIgnore<T>(work: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await work();
  } catch (error) {
    console.error("[tidewell] An engine plugin failed:", error);
    return undefined;
  }
}

function isMessage(value: unknown): value is PromptMessage {
  return isRecord(value) && isRecord(value.info) && Array.isArray(value.parts);
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
