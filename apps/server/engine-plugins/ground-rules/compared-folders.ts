import type { JsonRecord } from "@tidewell/base/values.ts";

/**
 * Switches off snapshots of repositories. The engine would compare all files after each turn, and store the result with
 * the message. Only undoing needs snapshots, which the app doesn't offer. A person who wants them sets `snapshot` to
 * true.
 */
export function compareNoFolders(config: JsonRecord): void {
  config.snapshot ??= false;
}
