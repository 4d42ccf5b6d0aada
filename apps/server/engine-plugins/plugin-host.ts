// Translates between the engine and its plugins. The engine calls the hooks that it knows and ignores the others. If a
// plugin fails, the engine still starts and its turns go on. What plugins can ask of the engine stands in
// `engine-context.ts`, and how it calls their tools in `plugin-tools.ts`.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { asText, ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { contextOf, type EngineContext } from "./engine-context.ts";
import { type PluginTool, toolHook, withinLimit } from "./plugin-tools.ts";

export type { EngineContext, ModelAbilities } from "./engine-context.ts";
export { defineTool, MAX_ANSWER_BYTES, type PluginTool, type ToolCall } from "./plugin-tools.ts";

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

export interface CommandCall {
  name: string;
  /** The text behind the command's name. */
  words: string;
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

/** The beginning of the engine's prompt for a title. Nothing else tells this request from a turn. */
const TITLE_PROMPT = "You are a title generator";
const GUIDANCE_MS = 4000;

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

/** Joins the text of an MCP tool's answer, which is a list of parts. */
function answerOf({ content }: JsonRecord): string {
  const parts: unknown[] = Array.isArray(content) ? content : [];
  return parts.map((part) => asText(ensurePlainObject(part).text)).join("\n");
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
