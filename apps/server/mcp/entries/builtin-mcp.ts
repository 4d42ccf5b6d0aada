// Adds the MCP servers that come with the program around this server. Every local workspace has them.
import { errorMessage } from "@tidewell/base/errors.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { addMcp } from "./workspace-mcp.ts";

/** Adds the entries. A refused entry causes a warning, but the start goes on. */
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
