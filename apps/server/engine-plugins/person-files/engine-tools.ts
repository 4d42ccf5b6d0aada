// Keeps the engine's own tools from changes that would do harm. They are used in place of ours if the person has set up
// formatters or checks of code.
import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { namedFiles } from "../ground-rules/endless-files.ts";
import { refuseTakenLinks } from "./change-tools.ts";
import { decodeFile, readFileNow, refuseMereText, textOf } from "./file-changes.ts";
import { readPatch } from "./patch-text.ts";
import { refuseUnmeantText } from "./stand-ins.ts";

/** Throws if a patch names a link. The engine would ask about the link's folder, and not about the file's own. */
export async function refuseLinks(tool: string, args: JsonRecord, folder: string): Promise<void> {
  if (tool !== "apply_patch") return;
  const patches = readPatch(asText(args.patchText));
  await refuseTakenLinks(patches, folder);
  const names = patches.flatMap(({ path, movedTo = path }) => [path, movedTo]);
  for (const name of names) {
    const path = resolve(folder, name);
    const real = await canonicalPath(path);
    if (real !== path) throw new Error(`${path} leads to ${real}. Name that in the patch.`);
  }
}

/**
 * Calls `requireKnown` for each file that the tool would replace, and not only change in part. Throws if the text
 * can't be meant in place of the file's, or a new one would be a text under the name of a document.
 */
export async function refuseUnread(
  tool: string,
  args: JsonRecord,
  folder: string,
  requireKnown: (path: string) => Promise<void>,
): Promise<void> {
  const isWhole = tool === "write" || (tool === "edit" && !args.oldString);
  const replaced = isWhole ? [asText(args.filePath)] : tool === "apply_patch" ? replacedByPatch(args) : [];
  for (const name of replaced) {
    const path = resolve(folder, name);
    const found = await stat(path).catch(() => undefined);
    if (found?.isFile() && found.size > 0) {
      await requireKnown(path);
      const before = await readFileNow(path);
      if (tool === "write" && before) refuseUnmeantText(textOf(path, before), asText(args.content));
    } else refuseMereText(path, asText(args.content ?? args.newString ?? args.patchText));
  }
}

function replacedByPatch({ patchText }: JsonRecord): string[] {
  return readPatch(asText(patchText)).flatMap(({ kind, path, movedTo = [] }) =>
    kind === "Add" ? path : movedTo,
  );
}

/** Throws if the file isn't in UTF-8. The tool would replace its letters by "�". */
export async function refuseOtherEncoding(tool: string, args: JsonRecord, folder: string): Promise<void> {
  for (const name of namedFiles(tool, args)) {
    const path = resolve(folder, name);
    const bytes = await readFileNow(path).catch(() => undefined);
    const { encoding = "UTF-8", text = "" } = (bytes && decodeFile(path, bytes)) ?? {};
    if (encoding === "UTF-8" || bytes?.equals(Buffer.from(text))) continue;
    throw new Error(
      `${path} is encoded in ${encoding}, which this tool would destroy; nothing was changed. Do it with a command that keeps the encoding.`,
    );
  }
}

/** The most comparisons of one change: each removed line is compared with each added one. */
const MAX_COMPARISONS = 1500 ** 2;

/**
 * Throws if a change is too large. The engine compares the lines of a file before and after each change, and serves
 * nobody meanwhile. A word replaced in a thousand lines holds up all conversations for two seconds; one in five
 * thousand ends the engine.
 */
export async function refuseLargeChange(tool: string, args: JsonRecord, folder: string): Promise<void> {
  if (tool !== "edit" && tool !== "write") return;
  const path = resolve(folder, asText(args.filePath));
  const text = (await readFileNow(path).catch(() => undefined))?.toString() ?? "";
  const { removed, added } = compare(text, tool === "write" ? asText(args.content) : edited(text, args));
  if (removed * added <= MAX_COMPARISONS) return;
  throw new Error(
    `This would replace ${removed} lines at once, more than the tool can take; nothing was changed. Do it with a command, such as sed, or a script.`,
  );
}

function edited(text: string, { oldString, newString, replaceAll }: JsonRecord): string {
  const [from, to] = [asText(oldString), asText(newString)];
  if (!from) return text;
  return replaceAll === true ? text.replaceAll(from, () => to) : text.replace(from, () => to);
}

/** Counts the lines that only one of the two texts has. */
function compare(old: string, text: string): { removed: number; added: number } {
  const left = new Map<string, number>();
  for (const line of old.split("\n")) left.set(line, (left.get(line) ?? 0) + 1);
  let added = 0;
  for (const line of text.split("\n")) {
    const count = left.get(line) ?? 0;
    if (count > 0) left.set(line, count - 1);
    else added += 1;
  }
  return { removed: [...left.values()].reduce((sum, count) => sum + count, 0), added };
}
