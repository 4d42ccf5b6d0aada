// Tools by which the agent reads what is open in the app and known to the server, and runs the app's own operations.

import { ensurePlainObject } from "@tidewell/base/values.ts";
import * as z from "zod";
import { askApp, askServer, hasApp } from "../local-service.ts";
import { defineTool, type PluginTool } from "../plugin-host.ts";

const ANSWER_MS = 10_000;
/** A longer limit, as an operation such as sending a prompt ends only when its work is done. */
const OPERATION_MS = 120_000;

/** Paths of the server's answers, by the id that the agent gives. */
const SERVER_READS = new Map([
  ["connect", "/experimental/connect/state"],
  ["skills", "/experimental/connect/skills"],
  ["automations", "/experimental/connect/automations"],
]);

export function appTools(directory: string): Record<string, PluginTool> {
  const query = defineTool({
    description:
      "Reads the state of the Velmora app: the connection to the organisation's cloud and what it offers, and what is open in the window. Without an id it lists what can be read and done.",
    args: { id: z.string().optional().describe("What to read") },
    async run({ id }, { signal }) {
      const question = { ms: ANSWER_MS, signal };
      const path = SERVER_READS.get(id ?? "");
      if (path) {
        const answer = await askServer(`${path}?directory=${encodeURIComponent(directory)}`, question);
        // Leave out the instruction, which stands in the system prompt already.
        return show({ ...ensurePlainObject(answer), instruction: undefined });
      }
      if (id !== undefined)
        return show(await askApp("/query", { ...question, body: { id, folder: directory } }));
      const server = [...SERVER_READS.keys()];
      if (!hasApp()) return show({ queries: server });
      const { context } = ensurePlainObject(await askApp("/context", question));
      const { actions } = ensurePlainObject(await askApp("/actions", question));
      return show({ queries: server, app: context, operations: actions });
    },
  });
  if (!hasApp()) return { tidewell_query: query };
  const execute = defineTool({
    description:
      "Does something in the Velmora app that the user could do there. tidewell_query lists the operations and their arguments.",
    args: {
      operation: z.string().describe("The operation's id"),
      args: z.record(z.string(), z.unknown()).optional().describe("The operation's arguments"),
    },
    async run({ operation, args = {} }, { signal }) {
      const body = { id: operation, args, folder: directory };
      return show(await askApp("/command", { body, ms: OPERATION_MS, signal }));
    },
  });
  return { tidewell_query: query, tidewell_execute: execute };
}

const show = (answer: unknown): string => JSON.stringify(answer ?? null);
