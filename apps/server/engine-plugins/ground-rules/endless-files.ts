// Keeps the engine's tools from files without an end. With each file that the agent reads, the engine also reads the
// instructions beside it and in the folders around it. A pipe would hold up the turn for good, and a link to a device
// fill the computer's memory.
import { stat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { liesWithin, parentsOf } from "@tidewell/base/contain.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { ROOT_TEXTS } from "../../workspace/trust/engine-places.ts";
import { isOrdinary } from "../../workspace/trust/engine-walk.ts";

const READING = new Set(["read", "edit", "write"]);

/** Throws if the tool would read such a file. The message tells the agent what to do instead. */
export async function refuseEndlessFile(tool: string, args: JsonRecord, folder: string): Promise<void> {
  if (!READING.has(tool)) return;
  const path = resolve(folder, asText(args.filePath));
  const around = parentsOf(path).filter((one) => liesWithin(folder, one));
  const texts = around.flatMap((one) => ROOT_TEXTS.map((name) => join(one, name)));
  for (const file of [path, ...texts]) {
    const found = await stat(file).catch(() => undefined);
    if (!found || isOrdinary(found)) continue;
    throw new Error(
      `This tool can't work here, as ${file} is a pipe or a device and has no end. Use a command, such as head.`,
    );
  }
}
