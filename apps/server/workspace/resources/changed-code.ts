// Tells whether the code of plugins and tools has changed. An engine keeps what it has loaded, so only a new process
// runs the new code.
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { mapWithConcurrency } from "@tidewell/base/concurrency.ts";
import { globalOpencodeConfigDir } from "@tidewell/paths";
import { walkFolder } from "../files/walk.ts";
import { OWN_FOLDER } from "../trust/engine-places.ts";
import { projectLevels } from "./skills.ts";

const SCRIPT = /\.[cm]?[jt]sx?$/;
/** Installed packages don't change by themselves, and there are thousands of them. */
const WITHOUT = new Set(["node_modules", OWN_FOLDER]);
const FILES_AT_A_TIME = 16;

/** Looks in the workspaces' folders, in those above them, and in the user's own. `since` is in epoch milliseconds. */
export async function hasNewCode(workspaceRoots: readonly string[], since: number): Promise<boolean> {
  const places = new Set([globalOpencodeConfigDir()]);
  for (const root of workspaceRoots) {
    if ((await askFolder(root)).isSilent) continue;
    for (const level of (await projectLevels(root)).levels) places.add(join(level, ".opencode"));
  }
  const isNewer = async (place: string) => {
    const { found } = await walkFolder(place, { without: WITHOUT }).catch(() => ({ found: [] }));
    const scripts = found.filter(({ kind, path }) => kind === "file" && SCRIPT.test(path));
    // The time of the entry's change, as a file may be put there with an older date.
    const times = await mapWithConcurrency(scripts, FILES_AT_A_TIME, async ({ path }) => {
      const file = await stat(join(place, path)).catch(() => undefined);
      return file?.ctimeMs ?? 0;
    });
    return times.some((time) => time > since);
  };
  return (await Promise.all([...places].map(isNewer))).includes(true);
}
