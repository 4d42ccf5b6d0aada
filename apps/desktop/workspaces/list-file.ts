// The file with the list of workspaces, which holds access tokens of remote ones. Changes are written one after
// another.
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { changeFile, jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, type JsonRecord, nonBlank, parseJsonOrNothing } from "@tidewell/base/values.ts";
import {
  buildWorkspaceInfos,
  persistedWorkspaceEntry,
  workspaceEntryFromJson,
} from "@tidewell/server/platform/model/workspace-records.ts";
import type { DesktopWorkspaceList } from "@tidewell/types";
import { putAside } from "../app/put-aside.ts";
import { EMPTY_LIST, parseWorkspaceList, storedWorkspaceList } from "./workspace-list.ts";

const MAX_BYTES = 8 * 1024 * 1024;
const PRIVATE = { mode: 0o600 };

export type ListFile = ReturnType<typeof createListFile>;

export function createListFile(places: { userDataDir: string; serverConfigPath: string }) {
  const { userDataDir, serverConfigPath } = places;
  const path = join(userDataDir, "tidewell-workspaces.json");
  const legacyPath = join(userDataDir, "workspace-state.json");

  let damaged: string | undefined;

  const store = async (state: DesktopWorkspaceList) => {
    const stored = storedWorkspaceList(state);
    await writeFileAtomic(path, jsonFileText(stored), PRIVATE);
    return stored;
  };
  /**
   * Loads the list. A missing or damaged one is made anew from what the server keeps, and a damaged file is put aside.
   */
  const load = async (): Promise<DesktopWorkspaceList> => {
    const text = await readText(path);
    const stored = parseList(text);
    if (stored) return parseWorkspaceList(stored);
    if (text !== undefined) {
      damaged = await putAside(path);
      console.warn(`[tidewell] the list of workspaces is damaged and now lies at ${damaged}`);
    }
    const recovered = await recoverFromServer(serverConfigPath);
    return recovered.workspaces.length > 0 ? store(recovered) : recovered;
  };
  const peek = async () => parseWorkspaceList(parseList(await readText(path)) ?? {}).workspaces;

  return {
    read: () => changeFile(path, load),
    write: (state: DesktopWorkspaceList) => changeFile(path, () => store(state)),
    change: (edit: (state: DesktopWorkspaceList) => DesktopWorkspaceList) =>
      changeFile(path, async () => store(edit(await load()))),
    remove: () => changeFile(path, () => rm(path, { force: true })),
    exists: () => exists(path),
    /** Where an unreadable list was put aside. */
    damaged: () => damaged,
    async localPaths(): Promise<string[]> {
      const entries = await peek();
      return entries.filter(({ workspaceType }) => workspaceType !== "remote").map((entry) => entry.path);
    },
    async remoteUrlPrefixes(): Promise<string[]> {
      const entries = await peek();
      const urls = entries.flatMap(({ workspaceType, baseUrl, tidewellHostUrl }) =>
        workspaceType === "remote" ? [nonBlank(baseUrl), nonBlank(tidewellHostUrl)] : [],
      );
      return [...new Set(urls.filter((url) => url !== undefined))];
    },
    /** Takes over the list of an older version. Returns whether there was one. */
    migrateLegacy: (): Promise<boolean> =>
      changeFile(path, async () => {
        if (await exists(path)) return false;
        const text = await readText(legacyPath);
        if (!text) return false;
        await writeFileAtomic(path, text, PRIVATE);
        return true;
      }).catch((error) => {
        console.warn("[tidewell] the older list of workspaces could not be taken over", error);
        return false;
      }),
  };
}

/** Returns the text, undefined if there is no file, or an empty text if the file is no usable one. */
function readText(path: string): Promise<string | undefined> {
  return readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES }).catch((error) =>
    error instanceof ApiError ? "" : ifMissing(error),
  );
}

function parseList(text: string | undefined): JsonRecord | undefined {
  const value = parseJsonOrNothing(text ?? "");
  return isRecord(value) && Array.isArray(value.workspaces) ? value : undefined;
}

/** Makes the list from the server's settings, whose first workspace is the one used last. */
async function recoverFromServer(configPath: string): Promise<DesktopWorkspaceList> {
  const { data } = await readJsoncFile(configPath, {}, { allowInvalid: true });
  const stored = isRecord(data) && Array.isArray(data.workspaces) ? data.workspaces : [];
  const entries = stored.map(workspaceEntryFromJson).filter((entry) => entry !== undefined);
  const infos = buildWorkspaceInfos(entries, dirname(configPath));
  const selectedId = infos[0]?.id ?? EMPTY_LIST.selectedId;
  return parseWorkspaceList({
    selectedId,
    activeId: selectedId,
    workspaces: infos.map(persistedWorkspaceEntry),
  });
}
