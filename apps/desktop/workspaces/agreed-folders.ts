// Remembers the folders that the person has opened, and the engine's programs in them that the person knows of. All
// paths are real ones, without links.
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { liesWithin } from "@tidewell/base/contain.ts";
import { changeFile, jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, type JsonRecord, parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import type { FolderFind } from "@tidewell/server/workspace/trust/folder-finds.ts";

const MAX_FILE_BYTES = 16 * 1024 * 1024;

interface Opened {
  /** True if the person was asked about all that lies in the folder, and so trusts whoever made it. */
  isTrusted: boolean;
  /**
   * Programs in the folder and above it that the person knows of. Without a list, all that are found at the next look
   * count as known.
   */
  programs?: Set<string> | undefined;
}

/** `ownFolder` was made by the app itself, so nobody else's files come with it. */
export function createAgreedFolders(filePath: string, ownFolder: string) {
  const read = async (): Promise<Map<string, Opened>> => {
    const text = await readBoundedRegularTextFile(filePath, { maxBytes: MAX_FILE_BYTES }).catch(() => "");
    const stored = parseJsonOrNothing(text);
    const opened = new Map<string, Opened>([[await realFolder(ownFolder), { isTrusted: false }]]);
    // Older versions kept a list of folders, or fingerprints of their contents, and used the name under which a folder
    // was opened.
    const entries = isRecord(stored)
      ? Object.entries(stored)
      : textsIn(stored).map((path) => [path, true] as const);
    for (const [path, entry] of entries) {
      if (!isRecord(entry)) opened.set(await realFolder(path), { isTrusted: true });
      else opened.set(path, { isTrusted: entry.isTrusted === true, programs: programsOf(entry) });
    }
    return opened;
  };
  const write = (opened: Map<string, Opened>) => {
    const entries = [...opened].map(([path, { isTrusted, programs }]) => [
      path,
      { isTrusted, programs: programs && [...programs] },
    ]);
    return writeFileAtomic(filePath, jsonFileText(Object.fromEntries(entries)), { mode: 0o600 });
  };
  return {
    of: async (path: string): Promise<Opened | undefined> => (await read()).get(path),
    /**
     * Returns the finds about which the person has to be asked. Only programs count in a folder that they have opened, and
     * in one that belongs to a repository whose makers they trust. The person's own programs count in the latter, too:
     * they load what lies there, which may have been unpacked in the repository.
     */
    async newIn(path: string, finds: readonly FolderFind[]): Promise<FolderFind[]> {
      const opened = await read();
      const entry = opened.get(path);
      if (entry && !entry.programs) return [];
      const programs = new Set([...opened.values()].flatMap((one) => [...(one.programs ?? [])]));
      // The innermost repository comes first. One inside another has makers of its own.
      const repository = finds.find(({ kind }) => kind === "repository")?.folder ?? "";
      const isTrusted = opened.get(repository)?.isTrusted ?? false;
      // What an archive is about to bring lies elsewhere, and is nobody's so far.
      const isKnown = ({ kind, folder }: FolderFind) =>
        opened.has(folder) || (isTrusted && kind !== "started" && liesWithin(folder, path));
      return finds.filter((find) => (find.isProgram ? !programs.has(find.name) : !entry && !isKnown(find)));
    },
    /** Notes that the folder was opened, with all that was found in it. */
    add: (path: string, finds: readonly FolderFind[], isTrusted: boolean) =>
      changeFile(filePath, async () => {
        const opened = await read();
        const known = opened.get(path);
        const programs = new Set(known?.programs);
        for (const { isProgram, name } of finds) if (isProgram) programs.add(name);
        if (known?.programs?.size === programs.size) return;
        await write(opened.set(path, { isTrusted: known?.isTrusted ?? isTrusted, programs }));
      }),
    /** Notes a program that the person has put there themselves. */
    addProgram: (path: string, program: string) =>
      changeFile(filePath, async () => {
        const opened = await read();
        const { programs } = opened.get(path) ?? {};
        if (programs && !programs.has(program)) {
          programs.add(program);
          await write(opened);
        }
      }),
    forget: (path: string) =>
      changeFile(filePath, async () => {
        const opened = await read();
        if (opened.delete(path)) await write(opened);
      }),
  };
}

function programsOf({ programs }: JsonRecord): Set<string> | undefined {
  return Array.isArray(programs) ? new Set(textsIn(programs)) : undefined;
}
