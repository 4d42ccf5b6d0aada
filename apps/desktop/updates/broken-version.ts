// Helps when the app's new version can't even load. The update has kept the version before. That one is put back by
// parts that work all the same: Node, the first steps of the app, and the system's dialogs.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { asText, ensurePlainObject, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { readInstallation } from "../app/installation.ts";
import type { App } from "../shell/index.ts";
import { updateFailureText } from "./failure-words.ts";

interface Kept {
  path: string;
  version: string;
  program: Buffer;
}

export async function offerPreviousVersion(app: App, failure: unknown): Promise<void> {
  console.error(failure);
  const { launcher, isOneFile, version } = readInstallation();
  if (!launcher) return app.exit(1);
  const cache = join(app.path("userData"), "app-recovery-cache");
  // The backup exists if an earlier replacement of the kept version was cut short.
  const kept = isOneFile ? (findKept(cache) ?? findKept(`${cache}.backup`)) : undefined;
  const trouble = `${app.appName} ${version} can't start. Your work stays.`;
  // The kept version is the broken one itself, if it had only downloaded a newer one.
  if (!kept || kept.version === version) {
    await ask(app, trouble, `Get the app anew, and put it in the place of ${launcher}.`);
    return app.exit(1);
  }
  const byHand = `cp "${kept.path}" "${launcher}"`;
  console.error(`\n  ${byHand}\n`);
  const offer = `Version ${kept.version}, which was here before it, can be put back.`;
  if (!(await ask(app, trouble, offer, "Restore previous version"))) return app.exit(1);
  try {
    putBack(kept, launcher);
  } catch (error) {
    const advice = `Once that is mended, this puts version ${kept.version} back, in a terminal:\n${byHand}`;
    await ask(app, updateFailureText(error), advice);
    return app.exit(1);
  }
  app.relaunch();
  app.quit();
}

/** Shows the trouble. Returns whether the person has chosen `offer` and not "Quit". */
async function ask(app: App, message: string, detail: string, offer?: string): Promise<boolean> {
  const text = `${message}\n\n${detail}`;
  console.error(text);
  const labels = offer ? [`--ok-label=${offer}`, "--cancel-label=Quit"] : ["--ok-label=Quit"];
  const options = [offer ? "--question" : "--error", "--no-markup", `--title=${app.appName}`, ...labels];
  const { error, status } = spawnSync("zenity", [...options, `--text=${text}`]);
  if (!error) return offer !== undefined && status === 0;
  try {
    const { createDesk } = await import("../shell/index.ts");
    const buttons = offer ? [offer, "Quit"] : ["Quit"];
    const answer = await createDesk(app).messageBox({ type: "error", message, detail, buttons });
    return buttons[answer] === offer;
  } catch (problem) {
    console.error(problem);
    return false;
  }
}

/** Returns the kept version, if its file still has the digest that was noted. */
function findKept(folder: string): Kept | undefined {
  try {
    const stored = ensurePlainObject(parseJsonOrNothing(readFileSync(join(folder, "metadata.json"), "utf8")));
    const path = join(folder, basename(asText(stored.fileName)));
    const program = readFileSync(path);
    const digest = createHash("sha512").update(program).digest("base64");
    return digest === stored.sha512 ? { path, version: asText(stored.version), program } : undefined;
  } catch {
    return undefined;
  }
}

function putBack({ program }: Kept, launcher: string): void {
  const next = `${launcher}.tmp`;
  try {
    rmSync(next, { force: true });
    writeFileSync(next, program, { flag: "wx", mode: 0o755, flush: true });
    renameSync(next, launcher);
  } catch (error) {
    rmSync(next, { force: true });
    throw error;
  }
}
