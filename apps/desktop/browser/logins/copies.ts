// What each cookie was in its source when it was last copied. Only what has changed there since is copied again, and a
// cookie that has another value here by now is the site's own. No value is kept, only its digest.
import { hash } from "node:crypto";
import { dirname, join } from "node:path";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, isText, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { LoginCookie } from "@tidewell/browser-logins";

interface Copy {
  digest: string;
  expiresAt: number | null;
}

const FILE = "browser-login-copies.json";
const MAX_BYTES = 32 * 1024 * 1024;

/** By the identities of the cookies. */
export class Copies {
  #copies = new Map<string, Copy>();

  /** `here` is the value that the cookie has in the built-in browser; undefined where it has none. */
  isDue(identity: string, { value, expiresAt }: LoginCookie, here: string | undefined, now: number): boolean {
    const copy = this.#copies.get(identity);
    if (copy?.digest !== digestOf(value)) return true;
    // The same sign-in, for longer; nobody who has signed out or in here since gets it again.
    const hasRunOut = copy.expiresAt !== null && copy.expiresAt * 1000 < now;
    return copy.expiresAt !== expiresAt && (here === undefined ? hasRunOut : here === value);
  }

  /** Whether the value here can't come from the import. */
  isReplaced(identity: string, here: string | undefined): boolean {
    const copy = this.#copies.get(identity);
    return copy !== undefined && here !== undefined && copy.digest !== digestOf(here);
  }

  note(identity: string, { value, expiresAt }: LoginCookie): void {
    this.#copies.set(identity, { digest: digestOf(value), expiresAt });
  }

  /** Forgets what the source no longer has. */
  keepOnly(identities: { has(identity: string): boolean }): void {
    for (const identity of this.#copies.keys()) if (!identities.has(identity)) this.#copies.delete(identity);
  }

  clear(): void {
    this.#copies.clear();
  }

  /** They lie beside the state of the import. */
  async load(statePath: string): Promise<void> {
    const path = join(dirname(statePath), FILE);
    const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_BYTES }).catch(() => "");
    for (const [identity, copy] of Object.entries(ensurePlainObject(parseJsonOrNothing(text)))) {
      if (!isRecord(copy) || !isText(copy.digest)) continue;
      const expiresAt = typeof copy.expiresAt === "number" ? copy.expiresAt : null;
      this.#copies.set(identity, { digest: copy.digest, expiresAt });
    }
  }

  async save(statePath: string): Promise<void> {
    const text = jsonFileText(Object.fromEntries(this.#copies));
    await writeFileAtomic(join(dirname(statePath), FILE), text, { mode: 0o600 });
  }
}

function digestOf(value = ""): string {
  return hash("sha256", value);
}
