// Where the engine finds what code asks for by name. It takes the first of several places, and with a file that is added
// that can be another one than before: so these are all of them that hold something.
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, join, resolve, sep } from "node:path";
import { canonicalPath, parentsOf } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isText, type JsonRecord } from "@tidewell/base/values.ts";
import { linkedPath } from "../../engine/calls/attached-files.ts";

/** A name can lack it, or have another one than the file. */
const ENDING = /\.(?:[cm]?[jt]s|[jt]sx|json|node|wasm)$/;
export const PACKAGES = "node_modules";
const MAX_BASES = 20;
/** Looking for a name in longer ones would hold up everybody. */
const MAX_SETTINGS_BYTES = 64 * 1024;

/** For one look: it reads each folder and each file of settings once. */
export function createModuleSearch() {
  const entries = remembering(entriesOf);
  /** Settings that are too long to be heeded. */
  const unclear = new Set<string>();
  const settings = remembering(async (path: string): Promise<JsonRecord> => {
    const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_SETTINGS_BYTES }).catch((error) => {
      if (errorCode(error) === "FILE_TOO_LARGE") unclear.add(path);
      return "";
    });
    return ensurePlainObject(parseJsonc(text).value);
  });

  /** Whatever its ending, and what stands for a folder of that name. */
  const filesAt = async (place: string, isStart = false): Promise<string[]> => {
    const [name, folder] = [basename(place), dirname(place)];
    const stems = [name, name.replace(ENDING, "")];
    const found = (await entries(folder)).filter(
      (entry) => entry.name === name || (ENDING.test(entry.name) && stems.includes(stemOf(entry.name))),
    );
    // A link can be either.
    const files = found.filter((entry) => !entry.isDirectory()).map((entry) => join(folder, entry.name));
    const hasFolder = found.some((entry) => entry.name === name && !entry.isFile());
    if (!hasFolder || isStart) return files;
    const { main, module, exports } = await settings(join(place, "package.json"));
    const starts = ["index", ...textsWithin([main, module, exports])].map((path) => join(place, path));
    const started = await Promise.all(starts.flatMap((start) => [start, join(start, "index")]).map(asStart));
    return [...files, ...started.flat()];
  };
  const asStart = (place: string) => filesAt(place, true);

  /** With the settings that a file of them is based on. */
  const withBases = remembering(async (file: string): Promise<string[]> => {
    const files = new Set([file]);
    for (const path of files) {
      const bases = textsWithin((await settings(path)).extends).filter((base) => /^[./]/.test(base));
      for (const base of bases) {
        const place = resolve(dirname(path), base);
        if (files.size < MAX_BASES) files.add(place.endsWith(".json") ? place : `${place}.json`);
      }
    }
    return [...files];
  });

  /** Other names that a project gives to its own files. */
  const aliased = async (file: string, name: string): Promise<string[]> => {
    const found = (await withBases(file)).map(async (path) => {
      const { baseUrl, paths } = ensurePlainObject((await settings(path)).compilerOptions);
      const home = resolve(dirname(path), isText(baseUrl) ? baseUrl : "");
      return [...filled(paths, name), ...(isText(baseUrl) ? [name] : [])].map((target) =>
        resolve(home, target),
      );
    });
    return (await Promise.all(found)).flat();
  };

  const ofPackage = async (folder: string, name: string): Promise<string[]> => {
    const { imports, exports, name: own } = await settings(join(folder, "package.json"));
    const isOwn = isText(own) && `${name}/`.startsWith(`${own}/`);
    // It may offer a single start, without a name.
    const offers = Object.keys(Object(exports)).some((path) => path.startsWith("."))
      ? exports
      : { ".": exports };
    const paths = [...filled(imports, name), ...(isOwn ? filled(offers, `.${name.slice(own.length)}`) : [])];
    return paths.map((path) => resolve(folder, path));
  };

  /** What a link among the packages leads to is worked on as any other code. */
  const linked = async (folder: string, name: string): Promise<string[]> => {
    const [packageName = name] = /^(?:@[^/]+\/)?[^/]+/.exec(name) ?? [];
    const place = await canonicalPath(join(folder, PACKAGES, packageName));
    if (isInstalled(place)) return [];
    return [...(await ofPackage(place, name)), join(place, name.slice(packageName.length))];
  };

  /** `importer` is the real path of the file that asks. */
  const findModule = async (name: string, importer: string): Promise<string[]> => {
    if (/^(?!file:\/\/)[a-z][a-z\d+.-]*:/i.test(name) || name.includes("\0")) return [];
    const path = name.replace(/(?<=.)[?#].*$/s, "");
    const addressed = linkedPath({ type: "file", url: path });
    if (addressed !== undefined) return filesAt(addressed);
    if (/^(?:\.{0,2}\/|\.{1,2}$)/.test(path)) return filesAt(resolve(dirname(importer), path));
    const places = parentsOf(importer).map(async (folder) => [
      ...(await aliased(join(folder, "tsconfig.json"), path)),
      ...(await aliased(join(folder, "jsconfig.json"), path)),
      ...(await ofPackage(folder, path)),
      ...(await linked(folder, path)),
    ]);
    const files = (await Promise.all(places)).flat().map((place) => filesAt(place));
    return (await Promise.all(files)).flat();
  };
  return { filesAt: (place: string) => filesAt(place), findModule, unclear };
}

/** By a package manager. */
export function isInstalled(path: string): boolean {
  return path.split(sep).includes(PACKAGES);
}

function stemOf(name: string): string {
  return name.replace(ENDING, "");
}

/** What patterns such as "@/*" make of a name. */
function filled(patterns: unknown, name: string): string[] {
  return Object.entries(ensurePlainObject(patterns)).flatMap(([pattern, targets]) => {
    const [start = "", end] = pattern.split("*", 2);
    if (end === undefined) return name === pattern ? textsWithin(targets) : [];
    const fits = name.length >= start.length + end.length && name.startsWith(start) && name.endsWith(end);
    const rest = name.slice(start.length, name.length - end.length);
    return fits ? textsWithin(targets).map((target) => target.replaceAll("*", () => rest)) : [];
  });
}

/** At any depth: which of them holds depends on who asks. */
function textsWithin(value: unknown): string[] {
  if (isText(value)) return [value];
  return Object.values(Object(value)).flatMap(textsWithin);
}

function entriesOf(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => []);
}

function remembering<T>(read: (path: string) => Promise<T>): (path: string) => Promise<T> {
  const known = new Map<string, Promise<T>>();
  return (path) => {
    const found = known.get(path) ?? read(path);
    known.set(path, found);
    return found;
  };
}
