// Which program opens the app's links: what the desktop's files say, and its tools that change them.
import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";
import { errorMessage } from "@tidewell/base/errors.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { entryLines, SCHEME_MIME_TYPE } from "./desktop-entry.ts";

export interface CommandResult {
  ok: boolean;
  stdout: string;
  stderr: string;
}

/** Runs a command. Never throws. */
export type CommandRunner = (command: string, args: string[]) => Promise<CommandResult>;

export interface DesktopFolders {
  dataHome: string;
  configHome: string;
  env: NodeJS.ProcessEnv;
}

const COMMAND_LIMIT_MS = 10_000;
const MAX_BYTES = 4 * 1024 * 1024;

export const defaultCommandRunner: CommandRunner = async (command, args) => {
  try {
    const { stdout, stderr } = await promisify(execFile)(command, args, { timeout: COMMAND_LIMIT_MS });
    return { ok: true, stdout, stderr };
  } catch (error) {
    const { stdout = "", stderr = "" } = isRecord(error) ? error : {};
    return { ok: false, stdout: String(stdout), stderr: String(stderr) || errorMessage(error) };
  }
};

/**
 * Finds the program that opens the app's links. The desktop's files are read first: outside a desktop session
 * `xdg-mime` ignores every launcher whose command stands in quotes, as ours does.
 */
export async function findSchemeHandler(folders: DesktopFolders, run: CommandRunner): Promise<string | null> {
  for (const list of handlerLists(folders)) {
    for (const id of await defaultsIn(list)) if (await locateDesktopEntry(folders, id)) return id;
  }
  const { ok, stdout } = await run("xdg-mime", ["query", "default", SCHEME_MIME_TYPE]);
  return (ok && stdout.trim()) || null;
}

/** Returns the entry's path; undefined if there is none, or the id is a path. */
export async function locateDesktopEntry(folders: DesktopFolders, id: string): Promise<string | undefined> {
  if (!id || /[/\\]/.test(id)) return undefined;
  for (const data of dataFolders(folders)) {
    const path = join(data, "applications", id);
    if (await exists(path)) return path;
  }
  return undefined;
}

/** Removes the association from the lists that belong to the user. */
export async function removeDesktopAssociation(
  { configHome, dataHome }: DesktopFolders,
  id: string,
): Promise<void> {
  for (const folder of [configHome, join(dataHome, "applications")]) {
    const path = join(folder, "mimeapps.list");
    const text = await readEntryFile(path);
    const changed = text === undefined ? undefined : withoutHandler(text, id);
    if (changed !== undefined && changed !== text) await writeFileAtomic(path, changed);
  }
}

/** Returns undefined for a file that is missing or can't be read. */
export async function readEntryFile(path: string): Promise<string | undefined> {
  return readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES }).catch(() => undefined);
}

/** Lists the files with handlers, in the order in which desktops read them. */
function handlerLists(folders: DesktopFolders): string[] {
  const { configHome, env } = folders;
  const desktops = listOf(env.XDG_CURRENT_DESKTOP, "").map((name) => `${name.toLowerCase()}-mimeapps.list`);
  const places = [
    configHome,
    ...listOf(env.XDG_CONFIG_DIRS, "/etc/xdg"),
    ...dataFolders(folders).map((data) => join(data, "applications")),
  ];
  return places.flatMap((place) => [...desktops, "mimeapps.list"].map((name) => join(place, name)));
}

function dataFolders({ dataHome, env }: DesktopFolders): string[] {
  return [dataHome, ...listOf(env.XDG_DATA_DIRS, "/usr/local/share:/usr/share")];
}

function listOf(text: string | undefined, usual: string): string[] {
  return (text?.trim() || usual).split(":").filter((part) => part !== "");
}

async function defaultsIn(list: string): Promise<string[]> {
  const lines = [...entryLines((await readEntryFile(list)) ?? "")];
  return lines
    .filter(({ group, key }) => group === "Default Applications" && key === SCHEME_MIME_TYPE)
    .flatMap(({ value }) => idsIn(value));
}

function withoutHandler(text: string, id: string): string {
  let isList = false;
  const lines = text.split(/\r?\n/).map((line) => {
    const trimmed = line.trim();
    if (/^\[.*\]$/.test(trimmed)) isList = /^\[(Default Applications|Added Associations)\]$/.test(trimmed);
    if (!isList || !trimmed.startsWith(`${SCHEME_MIME_TYPE}=`)) return line;
    const [start = "", handlers = ""] = line.split(/(?<==)(.*)/s);
    return (
      start +
      idsIn(handlers)
        .flatMap((other) => (other === id ? [] : [`${other};`]))
        .join("")
    );
  });
  return lines.join("\n");
}

function idsIn(value: string): string[] {
  return value
    .split(";")
    .map((id) => id.trim())
    .filter((id) => id !== "");
}
