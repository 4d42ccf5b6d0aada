// Remembers which signed connect links were accepted on this machine, so that each works once.
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";

export interface ConnectLinkReplayGuard {
  has(tokenId: string): Promise<boolean>;
  /** Stores the id of a link. Returns false if it was used already, and fails if it cannot be stored. */
  remember(tokenId: string): Promise<boolean>;
}

const MAX_ENTRIES = 512;
const MAX_FILE_BYTES = 1024 * 1024;

export function createConnectLinkReplayGuard({ filePath }: { filePath: string }): ConnectLinkReplayGuard {
  const changes = new KeyedChain();
  const read = async (): Promise<string[]> => {
    const text = await readBoundedRegularTextFile(filePath, { maxBytes: MAX_FILE_BYTES }).catch(ifMissing);
    return textsIn(parseJsonOrNothing(text ?? "[]"));
  };
  return {
    has: (tokenId) => changes.run("", async () => (await read()).includes(tokenId)),
    remember: (tokenId) =>
      changes.run("", async () => {
        const ids = await read();
        if (ids.includes(tokenId)) return false;
        await writeFileAtomic(filePath, jsonFileText([...ids, tokenId].slice(-MAX_ENTRIES)), { mode: 0o600 });
        return true;
      }),
  };
}
