// Remembers the folders that the person has opened, and the engine's files in them that the person has made or agreed
// to. All paths are real ones, without links.
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { liesWithin } from "@tidewell/base/contain.ts";
import { changeFile, jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import {
  ensurePlainObject,
  isRecord,
  type JsonRecord,
  parseJsonOrNothing,
  textMembers,
} from "@tidewell/base/values.ts";
import type { OwnChange } from "@tidewell/server/platform/model/types.ts";
import type { FolderFind } from "@tidewell/server/workspace/trust/folder-finds.ts";
import { fingerprint } from "@tidewell/server/workspace/trust/own-work.ts";

const MAX_FILE_BYTES = 16 * 1024 * 1024;

interface Opened {
  /** True if the person has said yes to whoever made the folder, also to their later changes. */
  isTrusted: boolean;
  /**
   * Fingerprints of the known files in the folder and above it, by path. Undefined for the app's own folder until its
   * contents are noted: all that lies there counts as known.
   */
  known: Map<string, string> | undefined;
}

/** `ownFolder` was made by the app itself, so nobody else's files come with it. */
export function createAgreedFolders(filePath: string, ownFolder: string) {
  /**
   * Former versions of the person's own files. If two changes have begun with the same version, the second is noted
   * when that version is gone, and is still the person's own.
   */
  const replaced = new Set<string>();
  const versionOf = (path: string, print: string) => `${print} ${path}`;
  const read = async (): Promise<Map<string, Opened>> => {
    const text = await readBoundedRegularTextFile(filePath, { maxBytes: MAX_FILE_BYTES }).catch(() => "");
    const opened = new Map<string, Opened>([
      [await realFolder(ownFolder), { isTrusted: false, known: undefined }],
    ]);
    for (const [path, entry] of Object.entries(ensurePlainObject(parseJsonOrNothing(text))))
      if (isRecord(entry)) opened.set(path, openedFrom(entry));
    return opened;
  };
  const write = (opened: Map<string, Opened>) => {
    const entries = [...opened].map(([path, { isTrusted, known }]) => [
      path,
      { isTrusted, known: known && Object.fromEntries(known) },
    ]);
    return writeFileAtomic(filePath, jsonFileText(Object.fromEntries(entries)), { mode: 0o600 });
  };
  const change = (edit: (opened: Map<string, Opened>) => boolean | Promise<boolean>) =>
    changeFile(filePath, async () => {
      const opened = await read();
      if (await edit(opened)) await write(opened);
    });
  return {
    of: async (path: string): Promise<Opened | undefined> => (await read()).get(path),
    /** Whether a text for the agent is known, or lies in a folder whose makers are trusted. */
    async covers(textPath: string): Promise<boolean> {
      const opened = await read();
      const isCovered = [...opened].some(
        ([path, { isTrusted, known }]) => (isTrusted || !known) && liesWithin(path, textPath),
      );
      return isCovered || isKnown(opened, textPath, await fingerprint("text", textPath));
    },
    /** Returns the folders whose contents still have to be noted. */
    unnoted: async () => [...(await read())].flatMap(([path, { known }]) => (known ? [] : [path])),
    /** Returns the finds about which the person has to be asked. */
    async newIn(path: string, finds: readonly FolderFind[]): Promise<FolderFind[]> {
      const isNews = newsFor(path, finds, await read());
      const areNews = await Promise.all(finds.map(isNews));
      return finds.filter((_, index) => areNews[index]);
    },
    /** Notes that the folder was opened with these finds. With a yes, their makers are trusted from then on. */
    add: (path: string, finds: readonly FolderFind[], isYes: boolean) =>
      change(async (opened) => {
        const entry = opened.get(path);
        if (entry?.known && !isYes) return false;
        const known = new Map(entry?.known);
        for (const { kind, name } of finds) {
          if (kind !== "repository" && kind !== "started") known.set(name, await fingerprint(kind, name));
        }
        opened.set(path, { isTrusted: isYes || (entry?.isTrusted ?? false), known });
        // The question has named what lies above the folder, too.
        for (const { folder } of isYes ? finds : []) {
          if (folder === path || !liesWithin(folder, path)) continue;
          opened.set(folder, { known: new Map(), ...opened.get(folder), isTrusted: true });
        }
        return true;
      }),
    /** Notes the person's own changes. A stranger's file doesn't become theirs by a change. */
    noteOwn: (path: string, changes: readonly OwnChange[]) =>
      change((opened) => {
        const entry = opened.get(path);
        if (!entry?.known) return false;
        const own = changes.filter(
          ({ path: file, before }) =>
            before === undefined || isKnown(opened, file, before) || replaced.has(versionOf(file, before)),
        );
        for (const { path: file, before, after } of own) {
          if (before !== undefined) replaced.add(versionOf(file, before));
          entry.known.set(file, after);
        }
        return own.length > 0;
      }),
    /** What is known of the app's own folder stays, as nobody else has made anything there. */
    forget: (path: string) =>
      change(async (opened) => path !== (await realFolder(ownFolder)) && opened.delete(path)),
  };
}

/** Returns the function that tells whether the person has to be asked about a find. */
function newsFor(path: string, finds: readonly FolderFind[], opened: ReadonlyMap<string, Opened>) {
  const entry = opened.get(path);
  // The innermost repository comes first. One inside another has makers of its own.
  const repository = finds.find(({ kind, folder }) => kind === "repository" && liesWithin(folder, path));
  // Files that an archive is about to bring still lie in a temporary folder, and so count as nobody's.
  const isTrusted = (folder: string) =>
    opened.get(folder)?.isTrusted === true ||
    (repository !== undefined &&
      liesWithin(repository.folder, folder) &&
      opened.get(repository.folder)?.isTrusted === true);
  return async ({ kind, name, folder, isProgram }: FolderFind): Promise<boolean> => {
    if (entry && !entry.known && liesWithin(path, folder)) return false;
    // The person's own settings start a program there, which loads whatever it finds. Ask even in a trusted repository,
    // as something else may have been unpacked into it.
    if (kind === "started") return !entry;
    if (kind === "repository") return !entry && !opened.has(folder) && !isTrusted(folder);
    if (isTrusted(folder)) return isProgram && !isKnown(opened, name);
    return !isKnown(opened, name, await fingerprint(kind, name));
  };
}

/** Whether a file is known in any of the folders, by its name alone or with this fingerprint. */
function isKnown(opened: ReadonlyMap<string, Opened>, path: string, print?: string): boolean {
  return [...opened.values()].some(({ known }) =>
    print === undefined ? known?.has(path) : known?.get(path) === print,
  );
}

function openedFrom({ isTrusted, known }: JsonRecord): Opened {
  return {
    isTrusted: isTrusted === true,
    known: isRecord(known) ? new Map(Object.entries(textMembers(known))) : undefined,
  };
}
