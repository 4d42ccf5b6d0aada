// What writes that a crash cut short have left in workspaces. They hold any number of files, so the server notes in
// which folders it writes and looks only there.
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";
import { removeLeftOverFiles } from "../../platform/store/left-over-files.ts";

/** Nobody writes there through the server, and they may hold more than all the rest. */
const SKIPPED = new Set([".git", "node_modules"]);

const store = createWorkspaceKvStore<string[]>({
  tableName: "written_folders",
  valueColumn: "folders_json",
  parse: (text) => textsIn(parseJsonOrNothing(text)),
  serialize: (folders) => JSON.stringify(folders),
});
/** Those noted since this start, by workspace. */
const noted = perConfigState(() => new Map<string, Set<string>>());

/** To be called before a file is written anywhere but in ".opencode". The write doesn't depend on it. */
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

/** One workspace after another, since nobody waits for it. */
export async function removeLeftOversInWorkspaces(config: ServerConfig, signal: AbortSignal): Promise<void> {
  for (const { id, path, workspaceType } of [...config.workspaces]) {
    if (workspaceType === "remote" || signal.aborted || (await askFolder(path)).isSilent) continue;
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

/** Links are not followed. */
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
