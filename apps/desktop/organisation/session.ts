// The person's sign-in to their organisation, kept from one start to the next: sealed, or not at all.
import { rm } from "node:fs/promises";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import type { SecureStorage } from "../shell/index.ts";

const MAX_FILE_BYTES = 256 * 1024;

export interface OrganisationSession {
  read(): Promise<string | null>;
  /** False where nothing can be sealed: then it lasts until the app ends. */
  keep(session: string | null): Promise<boolean>;
}

export function createOrganisationSession(
  filePath: string,
  storage: () => Pick<SecureStorage, "available" | "encrypt" | "decrypt">,
): OrganisationSession {
  /** Of this run of the app; undefined until it is known. */
  let kept: string | null | undefined;
  return {
    async read() {
      if (kept !== undefined) return kept;
      const sealed = await readBoundedRegularFile(filePath, { maxBytes: MAX_FILE_BYTES }).catch(ifMissing);
      // The password store may ask for its password: only for something that is there.
      if (!sealed || !(await storage().available())) return null;
      return storage()
        .decrypt(sealed)
        .catch(() => null);
    },
    async keep(session) {
      kept = session;
      if (session === null || !(await storage().available())) {
        // Also when a new one can't be sealed: the next start must not go back to the one before.
        await rm(filePath, { force: true });
        return session === null;
      }
      await writeFileAtomic(filePath, await storage().encrypt(session), { mode: 0o600 });
      return true;
    },
  };
}
