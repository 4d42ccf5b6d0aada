// Finds the browser profiles of this computer, and keeps the keys to their cookies.
import { homedir } from "node:os";
import { importSourceAvailability, type LoginSource } from "@tidewell/browser-logins";
import {
  type ChromiumKey,
  chromiumProfileCandidates,
  deriveChromiumKey,
  firefoxProfileCandidates,
} from "@tidewell/browser-logins/files";
import { defaultReadKeychainPassword } from "./keychain.ts";

export interface SourceOptions {
  platform?: string;
  home?: string;
  env?: NodeJS.ProcessEnv;
  readKeychainPassword?: (service: string) => Promise<string>;
}

/** The facts of a profile that may leave this process. */
export type PublicSource = Pick<LoginSource, "id" | "browser" | "label" | "profile">;

export function publicSource({ id, browser, label, profile }: PublicSource): PublicSource {
  return { id, browser, label, profile };
}

export class LoginSources {
  readonly platform: string;
  readonly #options: SourceOptions;
  readonly #added = new Map<string, LoginSource>();
  #keys = new Map<string, ChromiumKey>();

  constructor(options: SourceOptions) {
    this.#options = options;
    this.platform = options.platform ?? process.platform;
  }

  /** Looks for profiles anew each time, as browsers come and go. */
  async discoverProfiles(): Promise<LoginSource[]> {
    const { platform } = this;
    const { home = homedir(), env = process.env } = this.#options;
    const isChromiumOffered = importSourceAvailability(platform).some(
      ({ browser, importable }) => browser === "chrome" && importable,
    );
    const found = await Promise.all([
      isChromiumOffered ? chromiumProfileCandidates({ platform, home, localAppData: env.LOCALAPPDATA }) : [],
      firefoxProfileCandidates({ platform, home, appData: env.APPDATA }),
    ]);
    return [...found.flat(), ...this.#added.values()];
  }

  async resolveSource(id: string): Promise<LoginSource> {
    const source = (await this.discoverProfiles()).find((candidate) => candidate.id === id);
    if (!source) throw new Error("That browser profile is no longer available.");
    return source;
  }

  /** Adds a profile that no search would find. */
  add(source: LoginSource): void {
    this.#added.set(source.id, source);
  }

  async chromiumKey({ id, keychainService }: LoginSource): Promise<ChromiumKey> {
    const { platform } = this;
    if (platform === "win32") throw new Error("app-bound-encryption");
    if (platform !== "darwin" || !keychainService) throw new Error("key-unavailable");
    const keys = this.#keys;
    const known = keys.get(id);
    if (known) return known;
    const { readKeychainPassword = defaultReadKeychainPassword } = this.#options;
    const key = deriveChromiumKey(await readKeychainPassword(keychainService), { platform });
    keys.set(id, key);
    return key;
  }

  /** Forgets all keys, also one that the system is still being asked for. */
  forgetKeys(): void {
    this.#keys = new Map();
  }
}
