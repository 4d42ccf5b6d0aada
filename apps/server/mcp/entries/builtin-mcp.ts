// The MCP servers that the program around this server brings along: every local workspace has them.
import { errorMessage } from "@tidewell/base/errors.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { addMcp } from "./workspace-mcp.ts";

/** An entry that is refused costs a warning, not the start. */
export async function registerBuiltinMcp(config: ServerConfig): Promise<void> {
  for (const { id, workspaceType } of config.workspaces) {
    if (workspaceType === "remote") continue;
    for (const [name, entry] of Object.entries(config.builtinMcp ?? {})) {
      try {
        await addMcp(config, id, name, ensurePlainObject(entry));
      } catch (error) {
        console.error(
          `[tidewell-server] builtin MCP ${name} not registered for ${id}: ${errorMessage(error)}`,
        );
      }
    }
  }
}
