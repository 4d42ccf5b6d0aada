// Remembers settings that were left out because the engine would have refused them. The person is told until they have
// read the message, or until the same file comes with other settings.
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { RefusedFile, RefusedValue } from "@tidewell/types/refused-settings.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";

/** The row for files that hold for all workspaces. Every other row belongs to one workspace. */
const FOR_ALL = "__all_workspaces__";
/** How many values to keep for each file. There may be thousands, but these show what kind of mistake it is. */
const MAX_TOLD = 20;

const store = createWorkspaceKvStore<RefusedFile[]>({
  tableName: "left_out_settings",
  valueColumn: "files_json",
  parse: (text) => [parseJsonOrNothing(text)].flat().filter(isRefusedFile),
  serialize: (files) => JSON.stringify(files),
});

/** Returns what was left out for this workspace, and for all workspaces. */
export async function readLeftOutSettings(config: ServerConfig, workspaceId: string): Promise<RefusedFile[]> {
  const rows = await Promise.all([workspaceId, FOR_ALL].map((id) => store.getExisting(config, id)));
  return rows.flatMap((files) => files ?? []);
}

export async function forgetLeftOutSettings(config: ServerConfig, workspaceId: string): Promise<void> {
  for (const id of [workspaceId, FOR_ALL]) {
    if ((await store.getExisting(config, id))?.length) await store.set(config, id, []);
  }
}

/** Notes what was left out of the latest settings of a workspace's folder. */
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
