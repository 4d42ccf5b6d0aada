// Starts an engine even if the user's own settings have a mistake, which the engine would refuse. If another engine
// runs, it goes on with the older settings. If none does, the settings are changed: refused values are left out, or the
// last settings come back with which an engine has started.
import { basename, join } from "node:path";
import { hashToken } from "@tidewell/base/digests.ts";
import { changedMeanwhile, editTextFile, freeBackupPath, writeFileAtomic } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { migratedWorkspaceConfigsDir } from "@tidewell/paths";
import type { RefusedSettings } from "@tidewell/types/refused-settings.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";
import { acceptedText } from "../configuration/accepted-settings.ts";
import { noteLeftOutForAll } from "../configuration/left-out-settings.ts";
import { RefusedStartError } from "./startup.ts";

interface WorkingSettingsOptions {
  /** The files of the user's own settings for all folders. */
  files: readonly string[] | undefined;
  /** True if no other engine serves. */
  isNeeded: boolean;
}

/** Starts an engine. After each refusal the settings are changed, and the start is repeated. */
export async function startOnWorkingSettings<T>(
  config: ServerConfig,
  { files = [], isNeeded }: WorkingSettingsOptions,
  start: () => Promise<T>,
): Promise<T> {
  const texts = await Promise.all(files.map(async (file) => ({ file, text: await textOf(file) })));
  try {
    const engine = await start();
    await remember(config, texts).catch(() => {});
    return engine;
  } catch (error) {
    const hasChanged =
      isNeeded &&
      !config.readOnly &&
      error instanceof RefusedStartError &&
      files.includes(error.refused.file) &&
      (await giveWay(config, error.refused).catch(() => false));
    if (!hasChanged) throw error;
    return startOnWorkingSettings(config, { files, isNeeded }, start);
  }
}

async function textOf(path: string): Promise<string | undefined> {
  return readBoundedRegularTextFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(() => undefined);
}

/** Changes the refused file. Returns false when nothing is left to be tried. */
async function giveWay(config: ServerConfig, { file, place }: RefusedSettings): Promise<boolean> {
  const text = await textOf(file);
  if (text === undefined) return false;
  const { text: accepted, refused } = acceptedText(text, join(file, ".."));
  const next = [accepted, await textOf(copyOf(config, file))].find(
    (one) => one !== undefined && one !== text,
  );
  if (next === undefined) return false;
  const copy = await freeBackupPath(join(migratedWorkspaceConfigsDir(), `all-workspaces-${basename(file)}`));
  await writeFileAtomic(copy, text, { mode: 0o600, dirMode: 0o700 });
  const edit = (now: string | undefined) => {
    if (now !== text) throw changedMeanwhile(file);
    return next;
  };
  await editTextFile(file, edit, { maxBytes: MAX_CONFIG_BYTES });
  const older = { key: "what has changed since an engine last started", reason: place && `(${place})` };
  const values = next === accepted ? refused : [older];
  await noteLeftOutForAll(config, { file, copy, values });
  console.warn(
    `[tidewell] the engine doesn't start on ${file}; what it refuses was left out, the whole lies at ${copy}`,
  );
  return true;
}

async function remember(
  config: ServerConfig,
  texts: readonly { file: string; text: string | undefined }[],
): Promise<void> {
  // Store an empty text for a missing file. Otherwise settings that the person has deleted could come back one day.
  for (const { file, text = "{}\n" } of texts) {
    const copy = copyOf(config, file);
    if (text === (await textOf(copy))) continue;
    // Protect the copies, as the settings may hold keys.
    await writeFileAtomic(copy, text, { mode: 0o600, dirMode: 0o700 });
  }
}

function copyOf(config: ServerConfig, file: string): string {
  return join(runtimeStorageDir(config), "working-settings", `${hashToken(file).slice(0, 16)}.jsonc`);
}
