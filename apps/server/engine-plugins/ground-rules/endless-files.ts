// Keeps the engine's tools from files without an end. With each file that the agent reads, the engine also reads the
// instructions beside it and in the folders around it. A pipe would hold up the turn for good, and a link to a device
// fill the computer's memory.
import { stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { liesWithin, parentsOf } from "@tidewell/base/contain.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { assertSearchesEnd } from "../../workspace/trust/endless-searches.ts";
import { ROOT_TEXTS } from "../../workspace/trust/engine-places.ts";
import { isOrdinary } from "../../workspace/trust/engine-walk.ts";

const READING = new Set(["read", "edit", "write"]);
const SEARCHING = new Set(["grep", "glob"]);

/** Names of the files in a patch. Some models change files by patches alone. */
const PATCHED = /^\*\*\* \w+ File: (.+)$/gm;

/** Throws if the tool would read a file without an end. The message tells the agent what to do instead. */
export async function refuseEndlessFile(tool: string, args: JsonRecord, folder: string): Promise<void> {
  if (SEARCHING.has(tool)) await assertSearchesEnd(resolve(folder, asText(args.path)), true);
  const paths = namedFiles(tool, args).map((name) => resolve(folder, name));
  const around = tool === "read" ? paths.flatMap(parentsOf).filter((one) => liesWithin(folder, one)) : [];
  const texts = around.flatMap((one) => ROOT_TEXTS.map((name) => join(one, name)));
  for (const file of [...paths, ...texts]) {
    const found = await stat(file).catch(() => undefined);
    if (!found || isOrdinary(found)) continue;
    throw new Error(
      `This tool can't work here, as ${file} is a pipe or a device and has no end. Use a command, such as head.`,
    );
  }
}

export function namedFiles(tool: string, { filePath, patchText }: JsonRecord): string[] {
  if (tool === "apply_patch")
    return [...asText(patchText).matchAll(PATCHED)].map(([, name = ""]) => name.trim());
  return READING.has(tool) ? [asText(filePath)] : [];
}
