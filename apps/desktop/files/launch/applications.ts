// The programs of this computer, and opening a workspace's file with one of them.
import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import type { DesktopApplication } from "@tidewell/types";
import { hasTool } from "../../shell/index.ts";
import { findIcon } from "./icons.ts";
import { resolveWorkspaceFileLaunch } from "./workspace-file-launch.ts";

const MAX_ENTRY_BYTES = 1024 * 1024;
const ENTRIES_AT_A_TIME = 16;

interface ApplicationKind {
  /** Folders that hold programs, the user's own last. "~" stands for the home folder. */
  folders: string[];
  ending: string;
  read(path: string): Promise<DesktopApplication | undefined>;
}

const LINUX: ApplicationKind = {
  folders: ["/usr/share/applications", "/usr/local/share/applications", "~/.local/share/applications"],
  ending: ".desktop",
  async read(path) {
    const entry = await readDesktopEntry(path);
    if (!entry) return undefined;
    const { name, appPath, icon } = entry;
    return { name, appPath, icon: await findIcon("apps", icon ? [icon] : [], "small") };
  },
};

const KINDS: Partial<Record<NodeJS.Platform, ApplicationKind>> = {
  darwin: {
    folders: ["/Applications", "/System/Applications", "/Applications/Utilities", "~/Applications"],
    ending: ".app",
    read: async (appPath) => ({ name: basename(appPath, ".app"), appPath, icon: null }),
  },
  linux: LINUX,
};

/** Lists the programs for a file: all that there are, whatever the file's type. */
export async function getApplicationsForFile(path: string): Promise<DesktopApplication[]> {
  const kind = KINDS[process.platform];
  return path && kind ? readEntries(kind, kind.read) : [];
}

async function readEntries<Entry>(
  { folders, ending }: ApplicationKind,
  read: (path: string) => Promise<Entry | undefined>,
): Promise<Entry[]> {
  const places = folders.map((folder) => folder.replace(/^~/, homedir()));
  const entries = await Promise.all(
    places.map(async (place) => (await readdir(place).catch(() => [])).map((name) => join(place, name))),
  );
  const paths = new Set(entries.flat().filter((entry) => entry.endsWith(ending)));
  const found = await mapWithConcurrency([...paths], ENTRIES_AT_A_TIME, (path) =>
    read(path).catch(() => undefined),
  );
  return found.filter((entry) => entry !== undefined);
}

interface DesktopEntry {
  path: string;
  name: string;
  icon: string;
  /** The whole command line, with codes for the file and other facts. */
  command: string;
  /** The command line without the file: by this the page names the program. */
  appPath: string;
  needsTerminal: boolean;
}

async function readDesktopEntry(path: string): Promise<DesktopEntry | undefined> {
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_ENTRY_BYTES });
  const entryOf = (key: string) => new RegExp(`^${key}=(.*)$`, "m").exec(text)?.[1]?.trim();
  const name = entryOf("Name");
  // Without the fields that stand for the file to open.
  const appPath = entryOf("Exec")
    ?.replace(/%[fFuU]/g, "")
    .trim();
  if (name === undefined || !appPath) return undefined;
  const needsTerminal = entryOf("Terminal") === "true";
  const [icon = "", command = ""] = [entryOf("Icon"), entryOf("Exec")];
  return { path, name, icon, command, appPath, needsTerminal };
}

/** Opens the file. Returns what went wrong, or undefined once the program runs. */
export async function openWithApp(
  target: string,
  appPath: string,
  workspaceRoot: string,
): Promise<string | undefined> {
  if (!target || !appPath) return "Target and app path are required.";
  const launch = await resolveWorkspaceFileLaunch(workspaceRoot, target);
  if (!launch.ok) return launch.error;
  try {
    if (process.platform === "darwin") await promisify(execFile)("open", ["-a", appPath, launch.path]);
    else if (process.platform === "linux") await start(appPath, launch.path);
    else return `Open with app is not supported on ${process.platform}`;
    return undefined;
  } catch (error) {
    return errorMessage(error);
  }
}

/** Starts the program detached: it belongs to the person, and outlives this process. */
async function start(appPath: string, file: string): Promise<void> {
  const entries = await readEntries(LINUX, readDesktopEntry);
  const entry = entries.find((one) => one.appPath === appPath);
  const command = (await exists(appPath))
    ? [appPath, file]
    : commandOf(entry?.command ?? appPath, file, entry);
  const [program = "", ...args] = [...(entry?.needsTerminal ? await terminalFor(entry) : []), ...command];
  const child = spawn(program, args, { detached: true, stdio: "ignore" });
  child.unref();
  // Throws if the program can't be started.
  await once(child, "spawn");
  // A later error concerns nobody here, and must not end this process.
  child.on("error", () => {});
}

/** Splits an entry's command line into words. Quotes hold words with blanks together. */
function wordsOf(command: string): string[] {
  const words = command.match(/"(?:[^"\\]|\\.)*"|\S+/g) ?? [];
  return words.map((word) => (word.startsWith('"') ? word.slice(1, -1).replace(/\\(.)/g, "$1") : word));
}

/** Programs that open a terminal, each with the options that come before the command. */
const TERMINALS = { "xdg-terminal-exec": [], "x-terminal-emulator": ["-e"] };

async function terminalFor({ name }: DesktopEntry): Promise<string[]> {
  for (const [terminal, options] of Object.entries(TERMINALS)) {
    if (await hasTool(terminal)) return [terminal, ...options];
  }
  throw new Error(`${name} runs in a terminal, and no program for that was found.`);
}

/** The entry's command line in words, with the file where its code stands, else at the end. */
function commandOf(line: string, file: string, entry: DesktopEntry | undefined): string[] {
  const { name = "", path = "", icon = "" } = entry ?? {};
  const facts = new Map(Object.entries({ f: file, F: file, u: file, U: file, c: name, k: path, "%": "%" }));
  // Longer texts in quotes may be scripts for a shell, which would run what a file's name says.
  const safe = line.replace(/"(?:[^"\\]|\\.){3,}"/g, (text) =>
    text.replace(/%./g, (code) => (code === "%%" ? code : "")),
  );
  const words = wordsOf(safe).flatMap((word) => {
    if (word === "%i") return icon ? ["--icon", icon] : [];
    return word.replace(/%(.)/g, (_, code: string) => facts.get(code) ?? "") || [];
  });
  return /%[fFuU]/.test(safe.replaceAll("%%", "")) ? words : [...words, file];
}
