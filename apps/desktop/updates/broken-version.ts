// A version of the app that can't even load. The one before it was kept when this one came, and is put back by what
// works all the same: Node, the first steps of the app, and the system's dialogs.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { chmodSync, copyFileSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { asText, ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { readInstallation } from "../app/installation.ts";
import type { App } from "../shell/index.ts";

interface Kept {
  path: string;
  version: string;
}

export function offerPreviousVersion(app: App, failure: unknown): void {
  console.error(failure);
  const { launcher, isOneFile } = readInstallation();
  const kept = findKept(join(app.path("userData"), "app-recovery-cache"));
  if (launcher && isOneFile && kept && isWanted(kept, launcher, app.appName)) {
    const next = `${launcher}.previous`;
    copyFileSync(kept.path, next);
    chmodSync(next, 0o755);
    renameSync(next, launcher);
    app.relaunch();
    app.quit();
  } else {
    app.exit(1);
  }
}

/** Without a dialog there is still the command to be copied. */
function isWanted({ path, version }: Kept, launcher: string, appName: string): boolean {
  const text = `This version of ${appName} can't start. Version ${version}, which was here before it, can be put back. Your work stays.`;
  console.error(`${text}\n\n  cp "${path}" "${launcher}"\n`);
  const buttons = ["--ok-label=Restore previous version", "--cancel-label=Quit"];
  return spawnSync("zenity", ["--question", `--title=${appName}`, `--text=${text}`, ...buttons]).status === 0;
}

/** Only with the bytes that were kept. */
function findKept(folder: string): Kept | undefined {
  try {
    const stored = ensurePlainObject(parseJsonOrNothing(readFileSync(join(folder, "metadata.json"), "utf8")));
    const path = join(folder, asText(stored.fileName));
    const digest = createHash("sha512").update(readFileSync(path)).digest("base64");
    return digest === stored.sha512 ? { path, version: asText(stored.version) } : undefined;
  } catch {
    return undefined;
  }
}
