// The MCP servers that a plugin declares, in its manifest and in a separate file.
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { pathInPlugin } from "./bundle-components.ts";
import { type PluginFolder, parseJson } from "./repository.ts";

const PLUGIN_ROOT = "${" + "CLAUDE_PLUGIN_ROOT}";

/** Returns the servers by name. A later declaration replaces an earlier one, but keeps its place in the order. */
export async function collectServers(
  folder: PluginFolder,
  manifest: JsonRecord,
): Promise<Map<string, JsonRecord>> {
  const { root, files, read, warn } = folder;
  const found = new Map<string, JsonRecord>();
  addMcpServers(found, manifest.mcpServers, warn);
  const declared = nonBlank(manifest.mcpServers);
  // A set, as many manifests name the usual file themselves.
  const paths = new Set([declared && pathInPlugin(root, declared), `${root}.mcp.json`]);
  for (const path of paths) {
    if (path === undefined || !files.has(path)) continue;
    const value = parseJson(await read(path));
    if (value === undefined) warn(`${path} is not valid JSON; its MCP servers were skipped.`);
    else addMcpServers(found, value, warn);
  }
  return found;
}

function addMcpServers(
  found: Map<string, JsonRecord>,
  declaration: unknown,
  warn: PluginFolder["warn"],
): void {
  if (!isRecord(declaration)) return;
  const servers = isRecord(declaration.mcpServers) ? declaration.mcpServers : declaration;
  for (const [name, server] of Object.entries(servers)) {
    if (!isRecord(server)) continue;
    if (mcpConfigReferencesPluginRoot(server)) {
      warn(
        `MCP server "${name}" uses ${PLUGIN_ROOT} (a plugin-local command), which TideWell does not support yet. It was skipped.`,
      );
      continue;
    }
    found.set(name, server);
    const [variable] = /\$\{\w+/.exec(JSON.stringify(server)) ?? [];
    if (variable) {
      warn(`MCP server "${name}" expects a value for ${variable}}, which TideWell does not fill in.`);
    }
  }
}

function mcpConfigReferencesPluginRoot(value: unknown): boolean {
  if (typeof value === "string") return value.includes(PLUGIN_ROOT);
  if (typeof value !== "object" || value === null) return false;
  return Object.values(value).some(mcpConfigReferencesPluginRoot);
}
