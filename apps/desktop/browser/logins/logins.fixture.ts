// Makes a home with a browser profile in it, and the import as the app makes it, with every question answered.
import { mkdirSync, mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type FirefoxStoreCookie, writeFirefoxStore } from "@tidewell/browser-logins/files";
import { onTestFinished } from "vitest";
import type { Cookie, CookieStore } from "../../shell/index.ts";
import { type BrowserLoginSyncOptions, type Confirmation, createBrowserLoginSync } from "./login-sync.ts";
import type { CookieSession } from "./managed-cookies.ts";

export const IN_A_DAY = Math.floor(Date.now() / 1000) + 86_400;

export function temporaryHome(): string {
  const home = mkdtempSync(join(tmpdir(), "tidewell-logins-"));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 20 }));
  return home;
}

/** Makes the cookie of a sign-in, with usual values for all that a test doesn't name. */
export function login(
  host: string,
  value: string,
  more: Partial<FirefoxStoreCookie> = {},
): FirefoxStoreCookie {
  return { name: "sid", value, host, httpOnly: true, expiresAt: IN_A_DAY, ...more };
}

export function firefoxProfile(home: string, folder = "ab12.person") {
  const path = join(home, ".mozilla/firefox", folder, "cookies.sqlite");
  mkdirSync(dirname(path), { recursive: true });
  return { path, write: (...cookies: FirefoxStoreCookie[]) => writeFirefoxStore(path, cookies) };
}

type Options = Partial<BrowserLoginSyncOptions> & Pick<BrowserLoginSyncOptions, "getSession">;

export function createLogins(options: Options) {
  const asked: Confirmation[] = [];
  const sync = createBrowserLoginSync({
    platform: "linux",
    initialPolicyAllowed: true,
    pollIntervalMs: 0,
    watchSource: () => {},
    ...options,
    async confirmUserAction(confirmation) {
      asked.push(confirmation);
      return (await options.confirmUserAction?.(confirmation)) ?? true;
    },
  });
  onTestFinished(() => sync.shutdown());
  /** Sets the import up as a person does: takes the first profile, and these of its sites. */
  const setUp = async (...sites: string[]) => {
    const { profiles } = await sync.listSources();
    const { previewId } = await sync.preview({ sourceId: profiles[0]?.id });
    return sync.configure({ previewId, sites });
  };
  return { sync, asked, setUp };
}

/** Makes a promise that the test settles when it wants to. */
export function later<T>() {
  let resolve = (_value: T) => {};
  const promise = new Promise<T>((settle) => {
    resolve = settle;
  });
  return { promise, resolve };
}

/** A built-in browser that keeps its cookies in a list, and can be made to take its time or to fail. */
export class TestSession implements CookieSession {
  stored: Cookie[] = [];
  /** The next change waits for this, and only that one. */
  gate: Promise<unknown> | undefined;
  /** Called at each change, before the gate. */
  onChange = (_name: string) => {};

  get values(): Record<string, string> {
    return Object.fromEntries(this.stored.map(({ domain, name, value }) => [`${domain} ${name}`, value]));
  }

  readonly cookies: CookieStore = {
    all: async () => this.stored,
    set: async (cookies) => {
      for (const { name, value, domain, url = "", path = "/" } of cookies) {
        await this.#change(name);
        const host = domain ?? new URL(url).hostname;
        this.#drop(name, host);
        this.stored.push({ name, value, domain: host, path, expires: -1, httpOnly: true, secure: false });
      }
    },
    remove: async ({ name, domain, url = "" }) => {
      await this.#change(name);
      this.#drop(name, domain ?? new URL(url).hostname);
    },
  };

  async clear(): Promise<void> {
    this.stored = [];
  }

  async #change(name: string): Promise<void> {
    const { gate } = this;
    this.gate = undefined;
    this.onChange(name);
    await gate;
  }

  #drop(name: string, host: string): void {
    this.stored = this.stored.filter((cookie) => cookie.name !== name || cookie.domain !== host);
  }
}
