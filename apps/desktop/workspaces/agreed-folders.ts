// What the person has agreed to, by folder. A yes is for what was there at that time.
import { changeFile, jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { isRecord, parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import type { FolderFind } from "@tidewell/server/platform/model/types.ts";

const MAX_FILE_BYTES = 16 * 1024 * 1024;
/** Of one folder. Older ones stay: whoever goes back to an earlier state of a project has agreed to that, too. */
const MAX_PRINTS = 5000;

/** Older versions kept the folders alone: what lies in one of them at the first look counts as agreed to. */
const WHOLE = true;
type Agreed = Map<string, Set<string> | typeof WHOLE>;

export function createAgreedFolders(filePath: string) {
  const read = async (): Promise<Agreed> => {
    const text = await readBoundedRegularTextFile(filePath, { maxBytes: MAX_FILE_BYTES }).catch(() => "");
    const stored = parseJsonOrNothing(text);
    if (!isRecord(stored)) return new Map(textsIn(stored).map((path) => [path, WHOLE]));
    const entries = Object.entries(stored);
    return new Map(entries.map(([path, value]) => [path, value === WHOLE ? WHOLE : new Set(textsIn(value))]));
  };
  const write = (agreed: Agreed) => {
    const entries = [...agreed].map(([path, prints]) => [path, prints === WHOLE ? WHOLE : [...prints]]);
    return writeFileAtomic(filePath, jsonFileText(Object.fromEntries(entries)), { mode: 0o600 });
  };
  const keep = (path: string, finds: readonly FolderFind[], agreed: Agreed) => {
    const own = agreed.get(path);
    const changed = new Map(agreed).set(path, own === undefined || own === WHOLE ? new Set() : own);
    for (const { print, folder = path } of finds) {
      const known = changed.get(folder);
      if (known && known !== WHOLE) changed.set(folder, new Set([...known, print].slice(-MAX_PRINTS)));
    }
    return write(changed);
  };
  return {
    add: (path: string, finds: readonly FolderFind[]) =>
      changeFile(filePath, async () => {
        const agreed = await read();
        if (agreed.get(path) !== WHOLE) await keep(path, finds, agreed);
      }),
    /** Those of which the person hasn't heard yet. */
    async newIn(path: string, finds: readonly FolderFind[]): Promise<FolderFind[]> {
      const agreed = await read();
      if (agreed.get(path) === WHOLE) {
        await changeFile(filePath, async () => keep(path, finds, await read()));
        return [];
      }
      return finds.filter(({ print, folder = path }) => {
        const known = agreed.get(folder);
        return known === undefined ? folder === path : known !== WHOLE && !known.has(print);
      });
    },
    forget: (path: string) =>
      changeFile(filePath, async () => {
        const agreed = await read();
        if (agreed.delete(path)) await write(agreed);
      }),
  };
}
