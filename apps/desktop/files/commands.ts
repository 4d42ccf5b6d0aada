// What the page may ask of this computer's files and programs.
import { dirname, join } from "node:path";
import type { UpdaterEnvironment } from "@tidewell/types";
import type { WorkspaceStore } from "../app/components.ts";
import { type CommandHandlers, textOf } from "../bridge/command-table.ts";
import type { App, Desk } from "../shell/index.ts";
import { agentFileCommands } from "./agent-files/commands.ts";
import type { WithOwnWork } from "./agent-files/with-own-work.ts";
import { getApplicationsForFile, openWithApp } from "./launch/applications.ts";
import { getFileIcon, iconSizeOf } from "./launch/icons.ts";
import { openFileInWorkspace, openPath, revealItemInDir } from "./launch/open-files.ts";
import { createTemplates } from "./templates.ts";
import { transferCommands } from "./transfers/commands.ts";

/**
 * Each need is cut down to the members used here, so a test can pass a few small functions in
 * place of the whole app.
 */
export interface FileCommandNeeds {
  app: Pick<App, "userData">;
  desk: Pick<Desk, "openPath" | "showInFolder">;
  store: Pick<WorkspaceStore, "listLocalWorkspacePaths" | "listRemoteWorkspaceUrlPrefixes">;
  withOwnWork: WithOwnWork;
  /** Tells the page to measure its places in the window again. */
  invalidateBounds(): void;
}

/**
 * These are the names by which the page calls, so renaming one here means renaming it there too.
 */
type LaunchCommand =
  | "__openPath"
  | "__openFileInWorkspace"
  | "__revealItemInDir"
  | "__getFileIcon"
  | "__getApplicationsForFile"
  | "__openWithApp";
type TemplateCommand =
  "velmoraTemplateSave" | "velmoraTemplateCopyToWorkspace" | "velmoraTemplateList" | "velmoraTemplateDelete";

/**
 * Joins the groups into one flat table. If two groups held the same name, the later one would
 * silently win, so names must differ across all of them.
 */
export function fileCommands({ app, desk, store, withOwnWork, invalidateBounds }: FileCommandNeeds) {
  return {
    ...agentFileCommands(withOwnWork),
    ...transferCommands({ userData: app.userData, store }),
    ...launchCommands(desk),
    ...templateCommands(join(app.userData, "velmora-templates")),
    ...windowCommands(invalidateBounds),
  };
}

const RELAUNCH_MS = 150;

/** Commands for runs that try the app out, in development alone. The page gets the answer before the app restarts. */
export function evaluationCommands(relaunch: () => void) {
  return {
    __evalRelaunch() {
      setTimeout(relaunch, RELAUNCH_MS);
      return { ok: true };
    },
  };
}

/**
 * What the page sends has no type that can be relied on, so each argument is converted before use.
 * The first parameter, the caller, isn't needed by these commands.
 */
function launchCommands(desk: FileCommandNeeds["desk"]): CommandHandlers<LaunchCommand> {
  return {
    __openPath: (_, path) => openPath(desk, textOf(path)),
    __openFileInWorkspace: (_, root, target) => openFileInWorkspace(desk, textOf(root), textOf(target)),
    __revealItemInDir: (_, path) => revealItemInDir(desk, textOf(path)),
    // A size other than "small" or "large" counts as "normal", so a missing size is no error.
    __getFileIcon: (_, path, size) => getFileIcon(textOf(path), iconSizeOf(size)),
    __getApplicationsForFile: (_, path) => getApplicationsForFile(textOf(path)),
    // All three are strings, so the compiler wouldn't notice if two were swapped. The order must
    // match that of `openWithApp`.
    __openWithApp: (_, target, appPath, root) => openWithApp(textOf(target), textOf(appPath), textOf(root)),
  };
}

/**
 * One library object, made when the table is built, serves all four commands. Unlike the launch
 * commands, these hand on the page's input unconverted.
 */
function templateCommands(library: string): CommandHandlers<TemplateCommand> {
  const templates = createTemplates(library);
  return {
    velmoraTemplateSave: (_, input) => templates.save(input),
    velmoraTemplateCopyToWorkspace: (_, input) => templates.copyToWorkspace(input),
    velmoraTemplateList: () => templates.list(),
    velmoraTemplateDelete: (_, name) => templates.remove(name),
  };
}

function windowCommands(
  invalidateBounds: () => void,
): CommandHandlers<"__setZoomFactor" | "updaterEnvironment"> {
  return {
    async __setZoomFactor({ page }, given) {
      // "1.5" becomes 1.5, while "x" and undefined become NaN. Null and empty text become 0, which
      // the next check turns away along with negative and infinite factors.
      const factor = Number(given);
      if (!Number.isFinite(factor) || factor <= 0) return false;
      try {
        // Awaited, so that the page measures its places after the new zoom holds. If the zoom
        // fails, the answer is false and nothing is measured again.
        await page.setZoom(factor);
      } catch {
        return false;
      }
      invalidateBounds();
      return true;
    },
    updaterEnvironment: describeExecutable,
  };
}

/**
 * Only the bundle path depends on the platform; the other fields are filled in the same way
 * everywhere.
 */
function describeExecutable(): UpdaterEnvironment {
  const executablePath = process.execPath;
  // On a Mac, "/Applications/Demo.app/Contents/MacOS/Demo" gives
  // "/Applications/Demo.app/Contents/MacOS" here, and two levels up from that is
  // "/Applications/Demo.app". Elsewhere this folder itself is the answer.
  const folder = dirname(executablePath);
  // The program lies in "Contents/MacOS" of its bundle.
  const appBundlePath = process.platform === "darwin" ? join(folder, "../..") : folder;
  return { supported: true, reason: null, executablePath, appBundlePath };
}
