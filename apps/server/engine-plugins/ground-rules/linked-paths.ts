// Replaces the paths that tools get by real ones. The engine compares paths as texts: it would ask about a person's own
// folder if a link leads there, and not ask about a file elsewhere to which a link in the folder leads.
import { resolve } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { pathAsThere } from "./spelled-paths.ts";

/** Tools that the engine's permissions hold for. To others, such as those of MCP servers, a path may mean anything. */
const TOOLS = new Set(["read", "edit", "write", "grep", "glob", "list", "lsp", "bash"]);
/** Arguments that name a file or a folder. */
const PATH_ARGUMENTS = ["filePath", "path", "workdir"];

/** Changes a tool's paths that lead elsewhere than they say, or are spelled in another way than the names there. */
export async function giveRealPaths(tool: string, args: JsonRecord, folder: string): Promise<void> {
  for (const name of PATH_ARGUMENTS) {
    if (!asText(args[name])) continue;
    const path = resolve(folder, asText(args[name]));
    const there = await pathAsThere(path);
    const real = TOOLS.has(tool) ? await canonicalPath(there) : there;
    if (real !== path) args[name] = real;
  }
}
