// Replaces linked paths by real ones. The engine compares paths as texts. If a link leads to the workspace, a file
// named by that link would count as outside, and the person would be asked about their own folder.
import { isAbsolute } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";

/** Arguments of the engine's tools that name a file or a folder. */
export const PATH_ARGUMENTS = ["filePath", "path", "workdir"];

/** Changes a tool's paths that lead into the folder. `folder` itself must be a real path. */
export async function followLinksIntoFolder(args: JsonRecord, folder: string): Promise<void> {
  for (const name of PATH_ARGUMENTS) {
    const path = asText(args[name]);
    if (!isAbsolute(path) || liesWithin(folder, path)) continue;
    const real = await canonicalPath(path);
    if (liesWithin(folder, real)) args[name] = real;
  }
}
