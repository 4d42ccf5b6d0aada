// Calls a plugin as the engine would.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

type Plugin = (input: unknown, options?: unknown) => Promise<JsonRecord>;

const IDLE = { type: "session.status", properties: { sessionID: "ses_1", status: { type: "idle" } } };

/** Starts a plugin. `client` answers what the plugin asks the engine. */
export async function startPlugin(plugin: Plugin, directory = "", options?: object, client?: object) {
  const hooks = await plugin({ directory, client }, options);
  const tools = ensurePlainObject(hooks.tool);
  const call = async (target: unknown, ...args: unknown[]): Promise<unknown> => {
    if (typeof target !== "function") throw new Error("The plugin has no such hook or tool");
    return target(...args);
  };
  return {
    get toolIds() {
      return Object.keys(tools);
    },
    run: (tool: string, args: object, abort = new AbortController().signal, more: object = {}) =>
      call(ensurePlainObject(tools[tool]).execute, args, {
        sessionID: "ses_1",
        agent: "build",
        abort,
        ...more,
      }),
    endTurn: () => call(hooks.event, { event: IDLE }),
    trigger: (hook: string, input: object, output: object = {}) => call(hooks[hook], input, output),
  };
}

/**
 * Makes a client for `startPlugin`. Its engine has one model, without a name, that takes requests of `context` tokens.
 * `answers` are the engine's other answers, by path.
 */
export function clientWithModel(context: number, answers: Record<string, unknown> = {}) {
  const providers = [{ models: { "": { limit: { context } } } }];
  const get = async ({ url }: { url: string }) => ({ data: answers[url] });
  return { config: { providers: async () => ({ data: { providers } }) }, _client: { get } };
}
