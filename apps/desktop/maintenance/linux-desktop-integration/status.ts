// Finds the launcher that starts this copy of the app, and what is wrong with it.
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";
import type { DesktopIntegrationIssue, DesktopIntegrationStatus } from "@tidewell/types";
import { DESKTOP_ID, DesktopEntry } from "./desktop-entry.ts";
import {
  type CommandRunner,
  type DesktopFolders,
  findSchemeHandler,
  locateDesktopEntry,
  readEntryFile,
} from "./handlers.ts";

/** Where the app puts a launcher of its own. */
export interface LauncherPlaces {
  /**
   * Searched for the handler of the app's links and for the launcher file that belongs to its id.
   */
  folders: DesktopFolders;
  /** Folder with the launchers of this user. */
  applications: string;
  entryPath: string;
  /**
   * The status depends on the targets alone; no source is looked at here.
   */
  icons: readonly { source: string; target: string }[];
}

/**
 * The list of issues is empty here although nothing is integrated, so an empty list alone doesn't
 * mean that all is well: look at `state` too.
 */
export const UNSUPPORTED: DesktopIntegrationStatus = {
  supported: false,
  state: "unsupported",
  ownership: "none",
  appImagePath: null,
  desktopEntryPath: null,
  handlerDesktopId: null,
  issues: [],
};

/**
 * Looks at the app's own launcher first and lets it decide, even if it starts another file: that
 * is then an "appimage-path" issue. Launchers of other tools count only when the own one is absent
 * or not managed by the app.
 */
export async function readStatus(
  appImage: string,
  version: string,
  places: LauncherPlaces,
  runCommand: CommandRunner,
): Promise<DesktopIntegrationStatus> {
  const { folders, entryPath, icons } = places;
  const handlerDesktopId = await findSchemeHandler(folders, runCommand);
  const common = { supported: true, appImagePath: appImage, handlerDesktopId };
  const own = await readEntry(entryPath);
  if (own?.isManaged) {
    // A single missing target is enough for the "icon" issue; with no icons listed, the check
    // passes.
    const hasIcons = (await Promise.all(icons.map(({ target }) => exists(target)))).every(Boolean);
    const issues = issuesOf({
      "appimage-path": !own.starts(appImage),
      "desktop-entry": !own.handlesProtocol,
      version: own.version !== version,
      icon: !hasIcons,
      "protocol-handler": handlerDesktopId !== DESKTOP_ID,
    });
    const state = issues.length === 0 ? "integrated" : "needs_repair";
    return { ...common, state, ownership: "tidewell", desktopEntryPath: entryPath, issues };
  }
  const external = await findExternalEntry(appImage, handlerDesktopId, places);
  if (external) {
    // Version and icon aren't judged for a foreign launcher, and its program path was already
    // matched when it was found.
    const issues = issuesOf({
      "desktop-entry": !external.entry.acceptsUrl || !external.entry.handlesProtocol,
      "protocol-handler": handlerDesktopId !== basename(external.path),
    });
    const state = issues.length === 0 ? "managed_externally" : "needs_repair";
    return { ...common, state, ownership: "external", desktopEntryPath: external.path, issues };
  }
  // "appimage-path" and "version" are left out, as there is no launcher to compare with.
  const issues: DesktopIntegrationIssue[] = ["desktop-entry", "icon", "protocol-handler"];
  return { ...common, state: "not_integrated", ownership: "none", desktopEntryPath: null, issues };
}

/** Finds a launcher that another tool has made for this file. */
async function findExternalEntry(
  appImage: string,
  handler: string | null,
  { folders, applications }: LauncherPlaces,
) {
  const inspect = async (path: string | undefined) => {
    const entry = path && (await readEntry(path));
    return path && entry && !entry.isManaged && entry.starts(appImage) ? { path, entry } : undefined;
  };
  // The current link handler goes first, so that of several launchers for this file the one that
  // already gets the links is reported.
  const current = await inspect(handler ? await locateDesktopEntry(folders, handler) : undefined);
  if (current) return current;
  // An unreadable or absent folder counts as empty. Symbolic links aren't regular files in this
  // listing and are passed over.
  for (const file of await readdir(applications, { withFileTypes: true }).catch(() => [])) {
    if (!file.isFile() || !file.name.endsWith(".desktop") || file.name === DESKTOP_ID) continue;
    const found = await inspect(join(applications, file.name));
    if (found) return found;
  }
  return undefined;
}

async function readEntry(path: string): Promise<DesktopEntry | undefined> {
  const text = await readEntryFile(path);
  return text === undefined ? undefined : new DesktopEntry(text);
}

/**
 * Keeps the issues marked true, in a fixed order whatever the order of the keys: `{ version: true,
 * "appimage-path": true }` gives "appimage-path", then "version".
 */
function issuesOf(found: Partial<Record<DesktopIntegrationIssue, boolean>>): DesktopIntegrationIssue[] {
  const order: DesktopIntegrationIssue[] = [
    "appimage-path",
    "desktop-entry",
    "version",
    "icon",
    "protocol-handler",
  ];
  return order.filter((issue) => found[issue]);
}
