// Keeps the person's sign-in to their organisation from one start to the next, but only encrypted.
import { rm } from "node:fs/promises";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import type { SecureStorage } from "../shell/index.ts";

const MAX_FILE_BYTES = 256 * 1024;

export interface OrganisationSession {
  /** Returns null if there is none, and an empty text while the password store can't be read. */
  read(): Promise<string | null>;
  /** Stores the sign-in. Returns false if nothing can be encrypted here; the sign-in then lasts until the app ends. */
  keep(session: string | null): Promise<boolean>;
}

export function createOrganisationSession(
  filePath: string,
  storage: () => Pick<SecureStorage, "available" | "encrypt" | "decrypt">,
): OrganisationSession {
  /** The sign-in of this run, or undefined until it is known. */
  let kept: string | null | undefined;
  return {
    async read() {
      if (kept !== undefined) return kept;
      const sealed = await readBoundedRegularFile(filePath, { maxBytes: MAX_FILE_BYTES }).catch(ifMissing);
      // Reach for the password store only if there is something to decrypt: the store may ask for its password.
      if (!sealed) return null;
      if (!(await storage().available())) return "";
      return storage()
        .decrypt(sealed)
        .catch(() => null);
    },
    async keep(session) {
      kept = session;
      if (session === null || !(await storage().available())) {
        // Delete the old sign-in even if the new one can't be encrypted: the next start must not go back to it.
        await rm(filePath, { force: true });
        return session === null;
      }
      await writeFileAtomic(filePath, await storage().encrypt(session), { mode: 0o600 });
      return true;
    },
  };
}
