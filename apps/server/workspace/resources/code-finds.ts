// What acts behind something that the person agrees to: files that its code loads, and those that its command lines run.
import { basename, dirname, join, relative } from "node:path";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { hashToken } from "@tidewell/base/digests.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import type { Effect, FolderFind } from "../../platform/model/types.ts";
import { cannotExamine, loadsCode, settingsEffects } from "../records/settings-effects.ts";
import { ignoredAmong } from "./kept-files.ts";
import { codeLoadedWith, type LoadedCode } from "./loaded-code.ts";
import { PACKAGES } from "./module-places.ts";
import { filesRunBy, isPackageSource } from "./named-programs.ts";

/** A yes holds for this place with this content. */
export function findOf(path: string, content: unknown, effects: Effect[]): FolderFind {
  return { print: hashToken(JSON.stringify([path, content])), effects };
}

/** Also of the files themselves. */
export async function findsBehindCode(
  code: readonly string[],
  [root = ""]: readonly string[],
): Promise<FolderFind[]> {
  return code.length === 0 ? [] : findsOfLoaded(await codeLoadedWith(code), await canonicalPath(root));
}

/** `folders` are that in which the programs start, and those above it that count. */
export async function findsBehindPrograms(
  lines: readonly string[],
  [root = "", ...above]: readonly string[],
): Promise<FolderFind[]> {
  if (lines.length === 0) return [];
  const loaded = await codeLoadedWith(await filesRunBy(lines, [root, ...above]));
  // Whoever builds a program here would be asked again after each time.
  const built = await ignoredAmong([...loaded.files.keys()], root);
  for (const path of built) if (loaded.files.has(path)) loaded.files.set(path, "");
  return findsOfLoaded(loaded, await canonicalPath(root));
}

/** The person has switched on for all folders what runs programs of each. */
export async function findsOfHelpers(
  { formatter, lsp }: JsonRecord,
  folders: readonly string[],
): Promise<FolderFind[]> {
  const effects = settingsEffects({ formatter: Boolean(formatter), lsp: Boolean(lsp) });
  const places = folders.map((folder) => join(folder, PACKAGES, ".bin"));
  const isThere = effects.length > 0 && (await Promise.all(places.map(exists))).includes(true);
  return isThere
    ? [
        findOf(
          PACKAGES,
          effects.map(({ text }) => text),
          effects,
        ),
      ]
    : [];
}

function findsOfLoaded({ files, packages, unclear }: LoadedCode, root: string): FolderFind[] {
  const place = (path: string) => relative(root, path);
  return [
    ...[...files].map(([path, text]) => findOf(place(path), text, [effectOfFile(place(path))])),
    ...[...packages].map(([path, list]) => findOf(place(path), list, [loadsCode(place(path))])),
    ...[...unclear].map((path) => findOf(place(path), "unclear", [cannotExamine(place(path))])),
  ];
}

/** One line for all that lies in one folder. */
function effectOfFile(path: string): Effect {
  if (isPackageSource(path))
    return { kind: "runs", text: `Decides from where your programs are fetched: ${plainLine(path)}` };
  return loadsCode(dirname(path) === "." ? basename(path) : dirname(path));
}
