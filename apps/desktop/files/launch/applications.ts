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

const KINDS: Partial<Record<NodeJS.Platform, ApplicationKind>> = {
  darwin: {
    folders: ["/Applications", "/System/Applications", "/Applications/Utilities", "~/Applications"],
    ending: ".app",
    read: async (appPath) => ({ name: basename(appPath, ".app"), appPath, icon: null }),
  },
  linux: {
    folders: ["/usr/share/applications", "/usr/local/share/applications", "~/.local/share/applications"],
    ending: ".desktop",
    read: readDesktopEntry,
  },
};

/** Lists the programs for a file: all that there are, whatever the file's type. */
export async function getApplicationsForFile(path: string): Promise<DesktopApplication[]> {
  const kind = KINDS[process.platform];
  if (!path || !kind) return [];
  const folders = kind.folders.map((folder) => folder.replace(/^~/, homedir()));
  const entries = await Promise.all(
    folders.map(async (folder) => (await readdir(folder).catch(() => [])).map((name) => join(folder, name))),
  );
  const paths = new Set(entries.flat().filter((entry) => entry.endsWith(kind.ending)));
  const applications = await mapWithConcurrency([...paths], ENTRIES_AT_A_TIME, (entry) =>
    kind.read(entry).catch(() => undefined),
  );
  return applications.filter((application) => application !== undefined);
}

async function readDesktopEntry(path: string): Promise<DesktopApplication | undefined> {
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_ENTRY_BYTES });
  const entryOf = (key: string) => new RegExp(`^${key}=(.*)$`, "m").exec(text)?.[1]?.trim();
  const name = entryOf("Name");
  // Without the fields that stand for the file to open.
  const appPath = entryOf("Exec")
    ?.replace(/%[fFuU]/g, "")
    .trim();
  if (name === undefined || !appPath) return undefined;
  return { name, appPath, icon: await findIcon("apps", [entryOf("Icon") ?? ""].filter(Boolean), "small") };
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
  const [program = "", ...args] = (await exists(appPath)) ? [appPath] : wordsOf(appPath);
  const child = spawn(program, [...args, file], { detached: true, stdio: "ignore" });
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
