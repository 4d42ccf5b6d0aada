// Makes the mark that stands for a token in the audit log. The mark only tells tokens apart. From a plain digest, a
// reader of the log could find out a token that a person has chosen.
import { createHmac, randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { changeFile, writeFileAtomic } from "@tidewell/base/files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { tidewellServerDataDir } from "@tidewell/paths";

export async function tokenMark(tokenHash: string): Promise<string> {
  const hmac = createHmac("sha256", await markKey());
  return hmac.update(tokenHash).digest("hex");
}

/** Returns the key for marks. It is made with the first entry and kept, so that old entries stay comparable. */
function markKey(): Promise<string> {
  const path = join(tidewellServerDataDir(), "audit", "key");
  return changeFile(path, async () => {
    const known = await readFile(path, "utf8").catch(ifMissing);
    if (known) return known;
    await writeFileAtomic(path, randomBytes(32).toString("hex"), { mode: 0o600 });
    return readFile(path, "utf8");
  });
}
