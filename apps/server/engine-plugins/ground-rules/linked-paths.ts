// The engine compares the texts of paths. A file of the workspace that the agent names as the person does, by a link on
// the way to the folder, would count as one outside: the person would be asked about their own folder.
import { isAbsolute } from "node:path";
import { canonicalPath, liesWithin } from "@tidewell/base/contain.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";

const PATH_ARGUMENTS = ["filePath", "path", "workdir"];

/** Gives the engine the real path of what a tool is to touch in the folder, which is a real path itself. */
export async function followLinksIntoFolder(args: JsonRecord, folder: string): Promise<void> {
  for (const name of PATH_ARGUMENTS) {
    const path = asText(args[name]);
    if (!isAbsolute(path) || liesWithin(folder, path)) continue;
    const real = await canonicalPath(path);
    if (liesWithin(folder, real)) args[name] = real;
  }
}
