// Keeps settings files as their authors wrote them, also in a team's repository. The engine adds a line "$schema" to each
// one without it, and a package of its own to each folder's list of packages.
import { join } from "node:path";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";

/**
 * The engine's own module for files. An import would give the engine, and everybody after it, a copy that can't be
 * changed any more.
 */
const fs = process.getBuiltinModule("node:fs");

const KEY = '"$schema"';
const SCHEMA = "https://opencode.ai/config.json";
/** How the text begins to which the engine has added the line. */
const ADDED = `{\n  ${KEY}: "${SCHEMA}",`;
const PACKAGE = '"@opencode-ai/plugin"';
/**
 * Names the global list of the agent's tool calls that write such a line on purpose. It is global, as two built files
 * share it.
 */
const MEANT = Symbol.for("tidewell.meant-schema-lines");

/** Call this before the engine's own program runs: it reads the first folder's settings before it loads any plugin. */
export function keepSettingsAsWritten(): void {
  const skipAdded: ProxyHandler<typeof fs.writeFile> = {
    apply(write, self, args: unknown[]) {
      const [path, data] = args;
      const done = args.at(-1);
      if (typeof path !== "string" || typeof done !== "function" || !isAdded(path, data))
        return Reflect.apply(write, self, args);
      process.nextTick(done, null);
    },
  };
  fs.writeFile = new Proxy(fs.writeFile, skipAdded);
  // Don't write the lists of packages. Only the engine's installs write in this way, and they find their package
  // without a list.
  const skipList: ProxyHandler<typeof fs.promises.writeFile> = {
    apply: async (write, self, args: unknown[]) =>
      isOwnList(args[0], args[1]) ? undefined : Reflect.apply(write, self, args),
  };
  fs.promises.writeFile = new Proxy(fs.promises.writeFile, skipList);
}

function isOwnList(path: unknown, data: unknown): boolean {
  const isList =
    path === join(globalOpencodeConfigDir(), "package.json") ||
    /[\\/]\.opencode[\\/]package\.json$/.test(String(path));
  return isList && String(data).includes(PACKAGE);
}

/** Lets a tool of the agent write such a line, if it was asked to. */
export function letToolWriteSchema(args: JsonRecord): void {
  const text = JSON.stringify(args);
  if (text.includes(SCHEMA)) meant().push(text);
}

function isAdded(path: string, data: unknown): boolean {
  if (!/\.jsonc?$/.test(path) || !(typeof data === "string" || data instanceof Uint8Array)) return false;
  const begin = Buffer.from(data.slice(0, ADDED.length)).toString();
  // Look into the file as it is by now. The engine's text may be older, and would undo a change.
  if (begin !== ADDED || textOf(path).includes(KEY)) return false;
  const name = asText(path.split(/[/\\]/).at(-1));
  const byTool = meant().findIndex((text) => text.includes(name));
  if (byTool !== -1) meant().splice(byTool, 1);
  return byTool === -1;
}

function textOf(path: string): string {
  try {
    return fs.readFileSync(path, "utf8");
  } catch {
    return "";
  }
}

function meant(): string[] {
  const known: string[] | undefined = Reflect.get(globalThis, MEANT);
  if (known) return known;
  const made: string[] = [];
  Reflect.set(globalThis, MEANT, made);
  return made;
}
