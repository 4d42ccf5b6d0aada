import type { JsonRecord } from "@tidewell/base/values.ts";
import type { EngineFolder } from "./folder-settings.ts";

/**
 * Switches off snapshots of repositories. The engine would compare all files after each turn, and store the result with
 * the message. Only undoing needs snapshots, which the app doesn't offer. A person who wants them sets `snapshot` to
 * true. They stay off below the top of a repository: a redo there would set all files outside the folder back to the
 * last commit.
 */
export function limitSnapshots(config: JsonRecord, { directory, worktree }: EngineFolder): void {
  config.snapshot = config.snapshot === true && directory === worktree;
}
