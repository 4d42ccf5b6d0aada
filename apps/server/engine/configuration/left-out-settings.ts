// What was left out of the engine's settings because it would have refused them. The person hears of it until they have
// read it, or until the same file comes with other settings.
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { RefusedFile, RefusedValue } from "@tidewell/types/refused-settings.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";

/** The row of the files that hold for all workspaces; every other one is a workspace's. */
const FOR_ALL = "__all_workspaces__";
/** A file may bring thousands; these show what kind of mistake it is. */
const MAX_TOLD = 20;

const store = createWorkspaceKvStore<RefusedFile[]>({
  tableName: "left_out_settings",
  valueColumn: "files_json",
  parse: (text) => [parseJsonOrNothing(text)].flat().filter(isRefusedFile),
  serialize: (files) => JSON.stringify(files),
});

/** Also what was left out for all of them. */
export async function readLeftOutSettings(config: ServerConfig, workspaceId: string): Promise<RefusedFile[]> {
  const rows = await Promise.all([workspaceId, FOR_ALL].map((id) => store.getExisting(config, id)));
  return rows.flatMap((files) => files ?? []);
}

export async function forgetLeftOutSettings(config: ServerConfig, workspaceId: string): Promise<void> {
  for (const id of [workspaceId, FOR_ALL]) {
    if ((await store.getExisting(config, id))?.length) await store.set(config, id, []);
  }
}

/** Of the settings that a folder has brought last. */
export async function noteLeftOutSettings(
  config: ServerConfig,
  workspaceId: string,
  files: readonly RefusedFile[],
): Promise<void> {
  if (files.length === 0 && !(await store.getExisting(config, workspaceId))?.length) return;
  await store.set(config, workspaceId, files.map(shortened));
}

export function noteLeftOutForAll(config: ServerConfig, file: RefusedFile): Promise<void> {
  return store.transact(config, (table) => {
    const others = (table.getRow(FOR_ALL)?.value ?? []).filter((other) => other.file !== file.file);
    table.set(FOR_ALL, [...others, shortened(file)]);
  });
}

function shortened({ values, ...file }: RefusedFile): RefusedFile {
  return { ...file, values: values.slice(0, MAX_TOLD) };
}

function isRefusedFile(value: unknown): value is RefusedFile {
  if (!isRecord(value) || !Array.isArray(value.values)) return false;
  return (
    typeof value.file === "string" && typeof value.copy === "string" && value.values.every(isRefusedValue)
  );
}

function isRefusedValue(value: unknown): value is RefusedValue {
  return isRecord(value) && typeof value.key === "string" && typeof value.reason === "string";
}
