// Remembers each cookie as it was in its source when it was last copied, by a digest of its value. Only what has
// changed in the source since is copied again. A cookie with another value in the built-in browser is the site's own by
// now.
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

/** The copied cookies, by their identities. */
export class Copies {
  #copies = new Map<string, Copy>();

  /** Tells whether to copy the cookie again. `here` is its value in the built-in browser, or undefined. */
  isDue(identity: string, { value, expiresAt }: LoginCookie, here: string | undefined, now: number): boolean {
    const copy = this.#copies.get(identity);
    if (copy?.digest !== digestOf(value)) return true;
    // The same sign-in was only prolonged. Copy it unless the person has signed out or in again here.
    const hasRunOut = copy.expiresAt !== null && copy.expiresAt * 1000 < now;
    return copy.expiresAt !== expiresAt && (here === undefined ? hasRunOut : here === value);
  }

  /** Tells whether the value here can't come from the import. */
  isReplaced(identity: string, here: string | undefined): boolean {
    const copy = this.#copies.get(identity);
    return copy !== undefined && here !== undefined && copy.digest !== digestOf(here);
  }

  note(identity: string, { value, expiresAt }: LoginCookie): void {
    this.#copies.set(identity, { digest: digestOf(value), expiresAt });
  }

  /** Forgets the cookies that the source no longer has. */
  keepOnly(identities: { has(identity: string): boolean }): void {
    for (const identity of this.#copies.keys()) if (!identities.has(identity)) this.#copies.delete(identity);
  }

  clear(): void {
    this.#copies.clear();
  }

  /** Loads the copies, which lie beside the state of the import. */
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
