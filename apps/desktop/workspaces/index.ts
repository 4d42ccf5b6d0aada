// Keeps the person's workspaces on this machine, and how an organisation has set the machine up.
import { join } from "node:path";
import { assertAbsolute } from "@tidewell/base/contain.ts";
import { errorCode } from "@tidewell/base/errors.ts";
import { requireTypedFolder } from "@tidewell/base/folder-access.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { nonBlank } from "@tidewell/base/values.ts";
import {
  desktopBootstrapPath,
  legacyDesktopBootstrapPath,
  type PathInputs,
  tidewellServerConfigPath,
} from "@tidewell/paths";
import { folderNamedBy, requireEngineCanName } from "@tidewell/server/platform/model/engine-directory.ts";
import { requireNoSettings } from "@tidewell/server/platform/model/settings-folder.ts";
import { requireAnsweringFolder } from "@tidewell/server/platform/model/silent-drive.ts";
import type { WorkspaceStore } from "../app/components.ts";
import { createBootstrapConfigFile } from "../organisation/bootstrap-config.ts";
import type { App } from "../shell/index.ts";
import { FIRST_WORKSPACE_NAME, openFirstWorkspace } from "./first-launch.ts";
import type { FolderConsent } from "./folder-consent.ts";
import { createListFile } from "./list-file.ts";
import { createRemoteEntry, updateRemoteEntry } from "./remote-entry.ts";
import {
  addAuthorizedRoot,
  defaultWorkspaceTidewellConfig,
  readWorkspaceTidewellConfig,
  writeWorkspaceTidewellConfig,
} from "./workspace-document.ts";
import {
  findEntry,
  localEntry,
  localPath,
  type OpenedFolder,
  putRemoteEntry,
  removeEntry,
  replaceEntry,
  withOpenedFolder,
} from "./workspace-list.ts";

export interface WorkspaceStoreOptions {
  app: Pick<App, "path">;
  /** Control plane of a machine that nobody has set up. */
  baseUrl: string;
  /** Requires a sign-in, whatever the machine's file says. */
  requireSignin: boolean;
  /** Asks the person before a folder becomes a workspace. */
  consent: Pick<FolderConsent, "mayOpen" | "reconsider" | "forget">;
  /** Called with a folder that the person opens, before it is in the list. */
  onOpen?: (path: string) => Promise<unknown>;
  env?: NodeJS.ProcessEnv;
}

const REFUSED = { code: "folder_refused" };
const UNUSABLE_DATABASE = new Set(["settings_damaged", "SQLITE_CANTOPEN"]);

/**
 * Works out the paths once, when the store is made. Edits of the list go through `list.change`,
 * which loads, edits and stores in one turn, so an edit must build on the state it is handed and
 * not on one read earlier.
 */
export function createWorkspaceStore(options: WorkspaceStoreOptions): WorkspaceStore {
  const { app, env = process.env } = options;
  const userDataDir = app.path("userData");
  const homeDir = homeOf(app, env);
  const places: PathInputs = { env, homeDir, userDataDir };

  const list = createListFile({ userDataDir, serverConfigPath: tidewellServerConfigPath(places) });
  // The spread comes first so that `env` with its default and the paths worked out here win over
  // what `options` holds.
  const bootstrap = createBootstrapConfigFile({
    ...options,
    env,
    home: homeDir,
    path: desktopBootstrapPath(places),
    legacyPath: legacyDesktopBootstrapPath(places),
  });
  // Throws if the person declines. `broughtFrom` names a folder whose content is about to go into
  // `path`; an import gives it, because the target doesn't hold that content yet.
  const requireConsent = async (path: string, broughtFrom?: string) => {
    if (await options.consent.mayOpen(path, broughtFrom)) return;
    throw Object.assign(new Error(`${path} was not opened.`), REFUSED, { path });
  };
  // Makes the folder, tells `onOpen`, and only then changes the list, so a failure on the way
  // leaves the list as it was. Callers must have checked the path and asked for consent first.
  const openFolder = async (folder: OpenedFolder) => {
    await ensureDir(folder.path);
    // Without an `onOpen` the whole chain is skipped, the `catch` included.
    await options.onOpen?.(folder.path).catch((error) => {
      // Go on with a database that can't be used: the server then doesn't start, and the window says what to do.
      if (!UNUSABLE_DATABASE.has(errorCode(error) ?? "")) throw error;
    });
    return list.change((state) => withOpenedFolder(state, folder));
  };
  const createWorkspace = async (input: Record<string, unknown>) => {
    const path = await folderOf(input.folderPath, "folderPath is required");
    // Must come before `openFolder`, which would make a folder for a mistyped path. Anything but a
    // literal `true` allows a new folder.
    if (input.mustExist === true) await requireTypedFolder(path);
    await requireConsent(path);
    return openFolder({ path, name: nonBlank(input.name), preset: nonBlank(input.preset) ?? "starter" });
  };

  return {
    readWorkspaceState: list.read,
    writeWorkspaceState: list.write,
    damagedList: list.damaged,
    listLocalWorkspacePaths: list.localPaths,
    listRemoteWorkspaceUrlPrefixes: list.remoteUrlPrefixes,
    migrateLegacyDesktopWorkspaceStateIfNeeded: list.migrateLegacy,
    async setSelectedWorkspace(id) {
      options.consent.reconsider();
      return list.change((known) => ({ ...known, selectedId: id }));
    },
    // A blank id ends the watching: `" "` is stored as null.
    setRuntimeActiveWorkspace: (id) =>
      list.change((state) => ({ ...state, watchedId: nonBlank(id) ? id : null })),
    createWorkspace,
    createRemoteWorkspace: (input) => list.change((state) => putRemoteEntry(state, createRemoteEntry(input))),
    async updateRemoteWorkspace(input) {
      // `??` passes over null and undefined only, so a blank `workspaceId` is refused even if `id`
      // is given.
      const id = required(input.workspaceId ?? input.id, "workspaceId is required");
      return list.change((state) => replaceEntry(state, updateRemoteEntry(findEntry(state, id), input)));
    },
    async updateWorkspaceDisplayName(input) {
      const id = required(input.workspaceId, "workspaceId is required");
      return list.change((state) => {
        // The old label is taken out first, so a blank name leaves the entry without one.
        const { displayName: _old, ...entry } = findEntry(state, id);
        const displayName = nonBlank(input.displayName);
        return replaceEntry(state, { ...entry, ...(displayName && { displayName }) });
      });
    },
    addServedFolder: (path) =>
      list.change((state) => {
        // Takes over the entries only. The selection that `withOpenedFolder` returns is dropped,
        // so adding a folder this way doesn't switch the person's current workspace.
        const { workspaces } = withOpenedFolder(state, { path, name: undefined, preset: "starter" });
        return { ...state, workspaces };
      }),
    async forgetWorkspace(workspaceId) {
      const id = required(workspaceId, "workspaceId is required");
      const known = (await list.read()).workspaces.find((entry) => entry.id === id);
      // Consent goes before the entry does: if dropping it fails, the workspace stays in the list
      // and can be forgotten again. An empty path, as of a remote entry without a directory, has
      // no consent to drop.
      if (known?.path) await options.consent.forget(known.path);
      return list.change((state) => removeEntry(state, id));
    },
    addAuthorizedRoot,
    readWorkspaceTidewellConfig,
    writeWorkspaceTidewellConfig,
    defaultWorkspaceTidewellConfig,
    async exportConfig(input) {
      const id = required(input.workspaceId, "workspaceId is required");
      const outputPath = required(input.outputPath, "outputPath is required");
      const { exportWorkspaceArchive } = await import("./archive.ts");
      const entry = localEntry(findEntry(await list.read(), id));
      await requireAnsweringFolder(entry.path);
      return exportWorkspaceArchive(entry, outputPath);
    },
    async importConfig(input) {
      const archivePath = required(input.archivePath, "archivePath is required");
      const targetDir = await folderOf(input.targetDir, "targetDir is required");
      const { readWorkspaceArchive, unpackWorkspaceArchive, withUnpackedArchive } = await import(
        "./archive.ts"
      );
      const archive = await readWorkspaceArchive(archivePath);
      // Asks while nothing of the archive is in the target yet. A refusal throws here, before the
      // next line writes into `targetDir`.
      await withUnpackedArchive(archive, (folder) => requireConsent(targetDir, folder));
      await unpackWorkspaceArchive(archive, targetDir);
      const { name, preset } = archive;
      return openFolder({ path: targetDir, name: nonBlank(input.name) ?? name, preset });
    },
    bootstrapFirstLaunchWorkspace: () =>
      openFirstWorkspace(homeDir, list, (folderPath) => createWorkspace({ folderPath })),
    readDesktopBootstrapConfigSync: bootstrap.readSync,
    getDesktopBootstrapConfig: bootstrap.read,
    setDesktopBootstrapConfig: bootstrap.write,
    linkOrganization: bootstrap.writeLinked,
    clearDesktopBootstrapConfig: bootstrap.clear,
    debugDesktopBootstrapConfig: bootstrap.debug,
    // Leaves the workspace folders themselves alone. The organisation's file is cleared only once
    // the list is gone, so a failure at the list keeps that file.
    async resetTidewellState() {
      await list.remove();
      await bootstrap.clear();
    },
  };
}

/** Returns the folder that the app makes itself. */
export function firstWorkspaceFolder(app: Pick<App, "path">, env: NodeJS.ProcessEnv): string {
  return join(homeOf(app, env), FIRST_WORKSPACE_NAME);
}

function homeOf(app: Pick<App, "path">, env: NodeJS.ProcessEnv): string {
  // With TIDEWELL_DEV_MODE=1 alone and user data in `/p`, home is `/p/tidewell-dev-data/home`.
  // TIDEWELL_DEV_SHARED_STATE=1 beside it brings back the home that the app reports.
  const hasOwnHome = env.TIDEWELL_DEV_MODE === "1" && env.TIDEWELL_DEV_SHARED_STATE !== "1";
  return hasOwnHome ? join(app.path("userData"), "tidewell-dev-data", "home") : app.path("home");
}

/** Adds the folder to the list or removes it, unless the list is right already. */
export async function followFolder(
  store: Pick<WorkspaceStore, "readWorkspaceState" | "addServedFolder" | "forgetWorkspace">,
  path: string,
  isWorkspace: boolean,
): Promise<void> {
  const { workspaces } = await store.readWorkspaceState();
  // Remote entries are passed over, since their `path` can be a directory on another computer.
  // Paths are compared as text, so `path` must have the form that the list stores, without a
  // closing slash.
  const known = workspaces.find((entry) => entry.workspaceType !== "remote" && entry.path === path);
  if (known && !isWorkspace) await store.forgetWorkspace(known.id);
  if (!known && isWorkspace) await store.addServedFolder(path);
}

/**
 * Turns what was given into the path that the list stores, e.g. `/x/work/` into `/x/work`. The
 * checks run one by one, and the first that fails rejects before the caller has asked for consent
 * or made a folder.
 */
async function folderOf(given: unknown, message: string): Promise<string> {
  required(given, message);
  const named = await folderNamedBy(String(given));
  assertAbsolute(named);
  const path = localPath(named);
  await requireAnsweringFolder(path);
  await requireEngineCanName(path);
  await requireNoSettings(path);
  return path;
}

function required(value: unknown, message: string): string {
  const text = nonBlank(value);
  if (!text) throw new Error(message);
  return text;
}
