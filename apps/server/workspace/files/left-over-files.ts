// Removes the temporary files of writes in workspaces that a crash has cut short. Workspaces can hold any number of
// files. So the server notes the folders in which it writes, and later searches only these.
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { removeLeftOverFiles } from "@tidewell/base/left-over-files.ts";
import { parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";
import { undoInterruptedChanges } from "./change-in-place.ts";

/** Nobody writes into these folders through the server, and they may hold more files than all others. */
const SKIPPED = new Set([".git", "node_modules"]);

const store = createWorkspaceKvStore<string[]>({
  tableName: "written_folders",
  valueColumn: "folders_json",
  parse: (text) => textsIn(parseJsonOrNothing(text)),
  serialize: (folders) => JSON.stringify(folders),
});
/** Folders noted since this start, by workspace. */
const noted = perConfigState(() => new Map<string, Set<string>>());

/**
 * Notes the folder. Must be called before a file is written anywhere but in ".opencode". A failure here doesn't stop
 * the write.
 */
export async function noteWriting(
  config: ServerConfig,
  { id }: Pick<WorkspaceInfo, "id">,
  path: string,
): Promise<void> {
  const known = noted(config).get(id) ?? new Set();
  noted(config).set(id, known);
  const folder = dirname(path);
  if (known.has(folder)) return;
  known.add(folder);
  await store
    .transact(config, (table) => {
      table.set(id, [...new Set([...(table.getRow(id)?.value ?? []), folder])]);
    })
    .catch(() => known.delete(folder));
}

/** Cleans one workspace after another, as nobody waits for this. */
export async function removeLeftOversInWorkspaces(config: ServerConfig, signal: AbortSignal): Promise<void> {
  await undoInterruptedChanges();
  for (const { id, path, workspaceType } of [...config.workspaces]) {
    if (workspaceType === "remote" || signal.aborted || !(await askFolder(path)).realPath) continue;
    const folders = await store.get(config, id);
    if (folders) {
      await removeLeftOverFiles([path, ...folders]);
      await removeLeftOversBelow(join(path, ".opencode"), signal);
    } else await removeLeftOversBelow(path, signal);
    if (signal.aborted || folders?.length === 0) continue;
    const isNew = (folder: string) => noted(config).get(id)?.has(folder);
    await store.transact(config, (table) => table.set(id, (table.getRow(id)?.value ?? []).filter(isNew)));
  }
}

/** Cleans everything below the folder, without following links. */
export async function removeLeftOversBelow(root: string, signal?: AbortSignal): Promise<void> {
  const waiting = [root];
  for (let folder = waiting.pop(); folder !== undefined && !signal?.aborted; folder = waiting.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
    if (entries.some(({ name }) => name.startsWith(".") && name.endsWith(".tmp"))) {
      await removeLeftOverFiles([folder]);
    }
    for (const entry of entries) {
      if (entry.isDirectory() && !SKIPPED.has(entry.name)) waiting.push(join(folder, entry.name));
    }
  }
}
