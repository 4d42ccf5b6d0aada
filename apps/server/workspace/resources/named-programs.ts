// What a command line runs of the folder in which it is started: files that it names, and those in which a name is
// looked for before anywhere else.
import { stat } from "node:fs/promises";
import { basename, isAbsolute, join, resolve } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { programLine } from "@tidewell/base/plain-line.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import {
  asText,
  ensurePlainObject,
  isRecord,
  isText,
  type JsonRecord,
  parseJsonOrNothing,
  textMembers,
} from "@tidewell/base/values.ts";
import { programsOfCommand } from "../records/command-programs.ts";
import { createModuleSearch, PACKAGES } from "./module-places.ts";

/** What else a command line names is read, and may change all the time. */
const SCRIPT = /\.(?:[cm]?[jt]s|[jt]sx|py|rb|pl|php|lua|sh|bash|zsh|ps1|bat|cmd|jar|wasm)$/i;
const NPMRC = [".npmrc"];
/** By what fetches and runs a package, the files that say from where. */
const SOURCES = new Map(
  Object.entries({
    ...{ npx: NPMRC, npm: NPMRC, pnpm: NPMRC, pnpx: NPMRC },
    ...{ bun: [...NPMRC, "bunfig.toml"], bunx: [...NPMRC, "bunfig.toml"], yarn: [".yarnrc", ".yarnrc.yml"] },
  }),
);
const MAX_WORDS = 1000;
const MAX_WORD_LENGTH = 1000;

/** In an ".npmrc", what leads nowhere. Nearly every one holds nothing else. */
const PLAIN_SETTING =
  /^\s*(?:[#;].*|(?:save-(?:exact|prefix)|engine-strict|(?:legacy|strict)-peer-dep(?:endencie)?s|auto-install-peers|(?:shamefully-)?hoist|node-linker|package-lock|fund|audit|loglevel|progress|ignore-scripts)\s*=[^$]*)?$/;

/** All that settings of the engine have it start, at any depth. */
export function commandLinesIn(settings: JsonRecord): string[] {
  return Object.entries(settings).flatMap(([key, value]) => {
    if (key === "command" && !isRecord(value)) return [programLine(settings)];
    if (key === "shell" && isText(value)) return [value];
    if (key === "template" && isText(value)) return programsOfCommand(value);
    return isRecord(value) ? commandLinesIn(value) : [];
  });
}

export function isPackageSource(path: string): boolean {
  return [...SOURCES.values()].flat().includes(basename(path));
}

/** The first of the folders is where they start. In the others names are looked for as well. */
export async function filesRunBy(lines: readonly string[], folders: readonly string[]): Promise<string[]> {
  const [root = ""] = folders;
  const { filesAt } = createModuleSearch();
  const offered = (await Promise.all(folders.map(programsOfPackage))).flat();
  const words = new Set(lines.flatMap((line) => line.split(/[\s"'`;|&()<>=,]+/)));
  const found = [...words].slice(0, MAX_WORDS).map(async (word) => {
    const place = resolve(root, word);
    const isElsewhere = isAbsolute(word) && !liesWithin(root, place);
    if (isElsewhere || word.length > MAX_WORD_LENGTH || place === root || /^-|:\/\//.test(word)) return [];
    const module = resolve(root, word.replaceAll(".", "/"));
    const scripts = [place, ...(await filesAt(place)), `${module}.py`, join(module, "__main__.py")];
    // With its version or without.
    const name = word.replace(/(?<=.)@[^/]*$/, "");
    const packages = folders.flatMap((folder) =>
      [`.bin/${word}`, `${name}/package.json`].map((path) => join(folder, PACKAGES, path)),
    );
    const sources = folders.flatMap((folder) =>
      (SOURCES.get(basename(word)) ?? []).map((path) => join(folder, path)),
    );
    const own = offered.filter((program) => [word, undefined].includes(program.name)).map(({ path }) => path);
    const places = [
      ...scripts.map(ifProgram),
      ...[...packages, ...own].map(ifFile),
      ...sources.map(ifSource),
    ];
    return (await Promise.all(places)).flat();
  });
  return [...new Set((await Promise.all(found)).flat())];
}

/** What fetches and runs a package takes the project's own first. A list that is too long can offer any. */
async function programsOfPackage(folder: string): Promise<{ name?: string; path: string }[]> {
  const file = join(folder, "package.json");
  const text = await readBoundedRegularTextFile(file, { maxBytes: MAX_CONFIG_BYTES }).catch(() => undefined);
  if (text === undefined) return [{ path: file }];
  const { name, bin } = ensurePlainObject(parseJsonOrNothing(text));
  const programs = isText(bin) ? { [basename(asText(name))]: bin } : textMembers(bin);
  return Object.entries(programs).map(([program, path]) => ({ name: program, path: join(folder, path) }));
}

async function ifFile(path: string): Promise<string[]> {
  return (await stat(path).catch(() => undefined))?.isFile() ? [path] : [];
}

async function ifProgram(path: string): Promise<string[]> {
  const file = await stat(path).catch(() => undefined);
  return file?.isFile() && (SCRIPT.test(path) || (file.mode & 0o111) !== 0) ? [path] : [];
}

async function ifSource(path: string): Promise<string[]> {
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(() => undefined);
  if (text === undefined) return ifFile(path);
  const isPlain = path.endsWith(".npmrc") && text.split(/\r?\n/).every((line) => PLAIN_SETTING.test(line));
  return isPlain ? [] : [path];
}
