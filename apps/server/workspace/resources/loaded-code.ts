// What the engine loads along with a file of code: all that it imports, and what that imports.
import { stat } from "node:fs/promises";
import { extname, join, sep } from "node:path";
import type { ParserPlugin } from "@babel/parser";
import { canonicalPath, parentsOf } from "@tidewell/base/contain.ts";
import { hashToken } from "@tidewell/base/digests.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, isText, type JsonRecord, listOrEmpty } from "@tidewell/base/values.ts";
import { listKept } from "./kept-files.ts";
import { createModuleSearch, isInstalled, PACKAGES } from "./module-places.ts";

const CODE = /\.(?:[cm]?[jt]s|[jt]sx)$/;
/** Far more than anybody writes for an agent. */
const MAX_FILES = 300;
const MAX_NAMES = 1000;
/** Taking code apart holds up everybody: of one file, and of all together. */
const MAX_LENGTH = 256 * 1024;
const MAX_TOTAL_LENGTH = 1024 * 1024;
/** What files of that text name. The same ones are looked at again and again. */
const known = new Map<string, Set<string> | undefined>();
const MAX_KNOWN = 1000;

export interface LoadedCode {
  /** By real path, the text, or what stands for one that is too long to be read. */
  files: Map<string, unknown>;
  /** Folders of packages that came with a repository, with what stands for their content. */
  packages: Map<string, string>;
  /** Files of which nobody can tell what else they load. */
  unclear: Set<string>;
}

/** `starts` are among the files. What else a package manager has installed isn't: that changes with each version. */
export async function codeLoadedWith(starts: readonly string[]): Promise<LoadedCode> {
  const { findModule, unclear } = createModuleSearch();
  const loaded: LoadedCode = { files: new Map(), packages: new Map(), unclear };
  let [names, length] = [0, 0];
  const given = await Promise.all(starts.map(canonicalPath));
  const waiting = new Set(given);
  /** Where packages lie, or may come to lie, that are asked for. */
  const installed = new Set<string>();
  for (const path of waiting) {
    if (isInstalled(path)) {
      installed.add(path.slice(0, path.indexOf(`${sep}${PACKAGES}${sep}`) + 1) + PACKAGES);
      if (!given.includes(path)) continue;
    }
    if (loaded.files.size === MAX_FILES || names > MAX_NAMES || length > MAX_TOTAL_LENGTH) {
      unclear.add(path);
      break;
    }
    const text = await readCode(path);
    // A folder, or gone by now.
    if (text === null) continue;
    loaded.files.set(path, text);
    if (!CODE.test(path) || isInstalled(path)) continue;
    const modules = isText(text) && text.length <= MAX_LENGTH ? await modulesNamedIn(text, path) : undefined;
    if (!modules || modules.size > MAX_NAMES) {
      unclear.add(path);
      continue;
    }
    names += modules.size;
    length += String(text).length;
    for (const name of modules) {
      if (/^[^./]/.test(name)) for (const folder of parentsOf(path)) installed.add(join(folder, PACKAGES));
      for (const file of await findModule(name, path)) waiting.add(await canonicalPath(file));
    }
  }
  for (const place of installed) {
    const kept = await listKept(place);
    if (kept) loaded.packages.set(place, kept);
  }
  return loaded;
}

/** Null for what is no file. */
export async function readCode(path: string): Promise<unknown> {
  return readBoundedRegularTextFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(async (error) => {
    const found = errorCode(error) === "FILE_TOO_LARGE" ? await stat(path).catch(() => undefined) : undefined;
    return found ? [found.size, found.mtimeMs, found.ino] : null;
  });
}

/** Undefined for what can't be read as code. */
async function modulesNamedIn(text: string, path: string): Promise<Set<string> | undefined> {
  const key = hashToken(`${extname(path)}\n${text}`);
  if (!known.has(key)) {
    if (known.size === MAX_KNOWN) known.clear();
    known.set(key, await readModules(text, path));
  }
  return known.get(key);
}

async function readModules(text: string, path: string): Promise<Set<string> | undefined> {
  const { parse } = await import("./code-parser.ts");
  const ending = extname(path);
  const hasElements = !/^\.[cm]?ts$/.test(ending);
  const plugins: ParserPlugin[] = ["decorators-legacy", "explicitResourceManagement"];
  if (ending.includes("ts")) plugins.push("typescript");
  if (hasElements) plugins.push("jsx");
  // What draws an element is imported without a word.
  const names = new Set(/^\.[jt]sx$/.test(ending) ? ["react/jsx-runtime"] : []);
  try {
    const options = {
      sourceType: "unambiguous",
      errorRecovery: true,
      createImportExpressions: true,
    } as const;
    const nodes: unknown[] = [parse(text, { ...options, plugins }).program];
    for (let node = nodes.pop(); node !== undefined; node = nodes.pop()) {
      if (isRecord(node)) for (const name of modulesOf(node)) names.add(name);
      for (const [key, value] of Object.entries(Object(node)))
        if (typeof value === "object" && value && key !== "loc") nodes.push(value);
    }
    return names;
  } catch {
    return undefined;
  }
}

function modulesOf(node: JsonRecord): string[] {
  const { source, importKind, exportKind, callee } = node;
  if (source) return importKind === "type" || exportKind === "type" ? [] : plainText(source);
  if (node.type === "TSExternalModuleReference") return plainText(node.expression);
  const [name] = plainText(listOrEmpty(node.arguments)[0]);
  if (name === undefined || !isRecord(callee)) return [];
  const called = callee.name ?? ensurePlainObject(callee.property).name;
  if (called === "require" || called === "resolve") return [name];
  // A worker, an address beside the file, or what "require" is called by.
  return callee.type !== "MemberExpression" && /^\.{1,2}\/.*[^./]/.test(name) ? [name] : [];
}

function plainText(node: unknown): string[] {
  const { type, value, quasis } = ensurePlainObject(node);
  if (type === "StringLiteral" && isText(value)) return [value];
  const [only, ...others] = listOrEmpty(quasis);
  const text = ensurePlainObject(ensurePlainObject(only).value).cooked;
  return others.length === 0 && isText(text) ? [text] : [];
}
