// Replaces the paths that tools get by real ones. The engine compares paths as texts: it would ask about a person's own
// folder if a link leads there, and not ask about a file elsewhere to which a link in the folder leads.
import { resolve } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { fromHome } from "@tidewell/paths";

/** Tools that the engine's permissions hold for. To others, such as those of MCP servers, a path may mean anything. */
const TOOLS = new Set(["read", "edit", "write", "grep", "glob", "list", "lsp", "bash"]);
/** Arguments that name a file or a folder. */
const PATH_ARGUMENTS = ["filePath", "path", "workdir"];
/** The lines of a patch that name a file. */
const PATCHED = /^(\*\*\* (?:\w+ File|Move to): *)(.+)$/gm;

/** Changes a tool's paths that lead elsewhere than they say, or are spelled in another way than the names there. */
export async function giveRealPaths(tool: string, args: JsonRecord, folder: string): Promise<void> {
  const isKnown = TOOLS.has(tool);
  for (const name of PATH_ARGUMENTS) {
    const named = asText(args[name]);
    if (!named) continue;
    const there = await asStored(resolve(folder, isKnown ? fromHome(named) : named));
    const real = isKnown ? await canonicalPath(there) : there;
    if (real !== resolve(folder, named)) args[name] = real;
  }
  const patch = tool === "apply_patch" && asText(args.patchText);
  if (patch)
    args.patchText = patch.replace(PATCHED, (_, start: string, path: string) => start + fromHome(path));
}
