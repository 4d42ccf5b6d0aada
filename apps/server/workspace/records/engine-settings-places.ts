// Says where the engine looks for the settings of a folder. Whoever shows, checks or joins them goes by this.
import { join } from "node:path";
import { workspaceOpencodeConfigCandidates } from "@tidewell/paths";

/**
 * Returns the folders in which it looks. `levels` are the folder itself and those above it, up to the top of its
 * repository; without a repository, up to the root of the file system. Later ones win: the outermost ".opencode" over all
 * others.
 */
export function foldersWithSettings(levels: readonly string[]): string[] {
  return [...levels.toReversed(), ...levels.map((level) => join(level, ".opencode"))];
}

/** Returns the places of the files in one of these folders. Later ones win. */
export function settingsFilesIn(folder: string): string[] {
  return workspaceOpencodeConfigCandidates(folder).toReversed();
}
