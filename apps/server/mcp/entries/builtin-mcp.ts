// The MCP servers that the program around this server brings along: every local workspace has them.
import { errorMessage } from "../../platform/base/errors.ts";
import { ensurePlainObject } from "../../platform/base/util.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { validateMcpConfig, validateMcpName } from "../../workspace/resources/validators.ts";

/** An entry that is refused costs a warning, not the start. */
export async function registerBuiltinMcp(config: ServerConfig): Promise<void> {
  for (const { id, workspaceType } of config.workspaces) {
    if (workspaceType === "remote") continue;
    for (const [name, value] of Object.entries(config.builtinMcp ?? {})) {
      try {
        const entry = ensurePlainObject(value);
        validateMcpName(name);
        validateMcpConfig(entry);
        await writeRuntimeOpencodeConfig(config, id, (current) => {
          const mcp = new Map(Object.entries(runtimeMcpMap(current))).set(name, entry);
          return { ...current, mcp: Object.fromEntries(mcp) };
        });
      } catch (error) {
        console.error(
          `[tidewell-server] builtin MCP ${name} not registered for ${id}: ${errorMessage(error)}`,
        );
      }
    }
  }
}
