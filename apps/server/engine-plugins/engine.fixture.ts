// Calls a plugin as the engine would.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

type Plugin = (input: unknown, options?: unknown) => Promise<JsonRecord>;

export async function startPlugin(plugin: Plugin, directory = "", options?: object) {
  const hooks = await plugin({ directory }, options);
  const tools = ensurePlainObject(hooks.tool);
  const call = async (target: unknown, ...args: unknown[]): Promise<unknown> => {
    if (typeof target !== "function") throw new Error("The plugin has no such hook or tool");
    return target(...args);
  };
  return {
    toolIds: Object.keys(tools),
    run: (tool: string, args: object, context: object = { sessionID: "ses_1" }) =>
      call(ensurePlainObject(tools[tool]).execute, args, context),
    trigger: (hook: string, input: object, output: object = {}) => call(hooks[hook], input, output),
  };
}
