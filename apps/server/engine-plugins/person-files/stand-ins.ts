// Keeps a file's text from being replaced by a few words such as "... existing code ...". Models write them in their
// answers for what stays as it is, and sometimes when they write a whole file, too.
import { resolve } from "node:path";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { readFileNow, textOf } from "./file-changes.ts";

/** Lines such as "// ... existing code ...", "… Rest unverändert …" and "[The rest of the text stays the same]". */
const STAND_IN =
  /^\W{0,9}(?:(?:\.{3} |…) ?\(?(?:\w{2,3} )?(?:rest[eo]?|(?:restlich|übrig|bestehend)\w+|remaining|existing) \w|\[[^\],]* (?:unchanged|unverändert|same|gleich)\W*$)/i;

/** Throws if a shorter text with such a line would replace all of a file's. */
export async function refuseStandIn(tool: string, args: JsonRecord, folder: string): Promise<void> {
  const text = tool === "write" ? asText(args.content) : "";
  const lines = text.split("\n").map((line) => line.trim());
  const standIn = lines.find((line) => STAND_IN.test(line));
  if (!standIn) return;
  const path = resolve(folder, asText(args.filePath));
  const before = await readFileNow(path);
  const old = before ? textOf(path, before) : "";
  if (text.length >= old.length || old.includes(standIn)) return;
  throw new Error(
    `"${standIn}" would take the place of the text that it stands for: nothing was changed. Change only a part with "edit", or write the whole text.`,
  );
}
