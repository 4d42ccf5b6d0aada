// The tools of plugins: how a plugin describes one, and how the engine calls it.
import type { JsonRecord } from "@tidewell/base/values.ts";
import * as z from "zod";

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

/**
 * The greatest length of a tool's answer. The engine cuts answers above 50 KB, and keeps whole lines only. Of a long
 * JSON text, which is a single line, nothing would remain.
 */
export const MAX_ANSWER_BYTES = 48_000;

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

/** Returns the tool in the form in which the engine calls it. */
export function toolHook({ description, args, run }: PluginTool): JsonRecord {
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

/**
 * Waits for the person's answer, but no longer than the turn lasts. The engine leaves the question open when the turn
 * is stopped, and a later yes would still act.
 */
async function untilStopped(signal: AbortSignal, answer: Promise<void> | undefined): Promise<void> {
  signal.throwIfAborted();
  const left = new AbortController();
  const stopped = new Promise<never>((_resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason), { once: true, signal: left.signal });
  });
  await Promise.race([answer, stopped]).finally(() => left.abort());
}

export function withinLimit(answer: string): string {
  if (Buffer.byteLength(answer) <= MAX_ANSWER_BYTES) return answer;
  const { read } = new TextEncoder().encodeInto(answer, new Uint8Array(MAX_ANSWER_BYTES));
  return `${answer.slice(0, read)}\n… (cut off: the answer is too long)`;
}
