// The user's own environment variables in one file: credentials and settings that the desktop app gives to its child
// processes.
import { resolve } from "node:path";
import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { tidewellEnvStorePath } from "@tidewell/paths";
import { perConfig } from "../model/per-config.ts";
import type { ServerConfig } from "../model/types.ts";
import {
  type EnvEntry,
  type EnvRecord,
  type EnvStore,
  EnvStoreReadError,
  type LentRecord,
  parseStore,
  readError,
  renderStore,
  sorted,
  withEntries,
} from "./env-file.ts";
import { isInternalEnvKey } from "./env-keys.ts";
import { type ChangeListener, SharedFile } from "./shared-file.ts";

export function resolveDefaultEnvStorePath(): string {
  return tidewellEnvStorePath();
}

const services = perConfig<EnvService>();

/** Returns the env store of the server that runs, or ran, with this configuration. */
export function envServiceForConfig(config: ServerConfig): EnvService | undefined {
  return services.get(config);
}

export function setEnvServiceForConfig(config: ServerConfig, service: EnvService): void {
  services.set(config, service);
}

interface EnvServiceOptions {
  path?: string;
  /** Called once when the file can't be used. */
  warn?: (message: string) => void;
}

/** The store. Several servers and the desktop app share the file. An unusable file is never replaced. */
export class EnvService {
  readonly path: string;
  readonly #changes = new KeyedChain<"changes">();
  readonly #file: SharedFile<EnvStore>;

  constructor({ path, warn }: EnvServiceOptions = {}) {
    this.path = resolve(path || resolveDefaultEnvStorePath());
    this.#file = new SharedFile({
      path: this.path,
      parse: parseStore,
      render: renderStore,
      mode: 0o600,
      unusable: readError,
      onDamage: ({ message }) => {
        const advice = "correct the file or move it away. Until then stored credentials may be missing";
        warn?.(`${this.path} can't be used (${message}); ${advice}.`);
      },
    });
  }

  /** Calls the listener after every change, also by other programs. Returns the function that ends this. */
  onChange(listener: ChangeListener): () => void {
    return this.#file.onChange((isOwn) => void notify(() => listener(isOwn)));
  }

  async ensureLoaded(): Promise<void> {
    this.#file.read();
  }

  /** Runs the operation after all changes that were requested before it. */
  enqueueMutation<T>(operation: () => Promise<T>): Promise<T> {
    return this.#changes.run("changes", operation);
  }

  /** Lists the variables. Shows completed changes only. */
  async list(): Promise<EnvRecord[]> {
    return this.#file.read().variables.map((record) => ({ ...record }));
  }

  /** The values by their names. */
  async values(): Promise<Map<string, string>> {
    return new Map((await this.list()).map(({ key, value }) => [key, value]));
  }

  /**
   * Returns the values for an engine, or none if the file is unusable: an engine without stored credentials is better
   * than no engine.
   */
  async usableValues(): Promise<Map<string, string>> {
    return this.values().catch((error) => {
      if (error instanceof EnvStoreReadError) return new Map();
      throw error;
    });
  }

  /** Stores all entries, or none if one key is refused. */
  async upsertMany(entries: readonly EnvEntry[]): Promise<void> {
    await this.#change(({ variables, covered, lent }) => {
      const keys = new Set(entries.map(({ key }) => key));
      const isOther = ({ key }: EnvRecord) => !keys.has(key);
      const stored = withEntries(variables, entries);
      return { variables: stored, covered: covered.filter(isOther), lent: lent.filter(isOther) };
    });
  }

  /**
   * Works like `upsertMany` for an owner other than the user. The user's own values come back with `takeBack`.
   * `isKnown` recognises the owner's values from older files, which name no owners. Returns the number of changed
   * variables.
   */
  async lendMany(
    owner: string,
    entries: readonly EnvEntry[],
    isKnown: (key: string, value: string) => boolean,
  ): Promise<number> {
    let changes = 0;
    await this.#change(({ variables, covered, lent }) => {
      const stored = new Map(variables.map((record) => [record.key, record]));
      const lenderOf = (entry: EnvEntry) => lent.find((one) => isSame(one, entry))?.owner;
      const hasLent = (entry: EnvEntry) => lent.some((one) => one.owner === owner && isSame(one, entry));
      const changed = entries.filter((entry) => {
        const current = stored.get(entry.key);
        if (current?.value === entry.value) return false;
        // If two owners want a name, the later one keeps it. Otherwise the two would replace each other's value at
        // every look.
        return !current || !hasLent(entry) || lenderOf(current) === undefined;
      });
      const claimed = entries.filter((entry) => changed.includes(entry) || !hasLent(entry));
      changes = changed.length;
      if (claimed.length === 0) return undefined;

      const users = changed.flatMap(({ key }) => {
        const current = stored.get(key);
        return current && !lenderOf(current) && !isKnown(key, current.value) ? [current] : [];
      });
      const updatedAt = Date.now();
      return {
        variables: withEntries(variables, changed),
        covered: [...covered.filter(({ key }) => users.every((one) => one.key !== key)), ...users],
        lent: [
          ...lent.filter((one) => one.owner !== owner || claimed.every(({ key }) => one.key !== key)),
          ...claimed.map(({ key, value }) => ({ key, value, updatedAt, owner })),
        ],
      };
    });
    return changes;
  }

  /**
   * Withdraws the owner's value for a name. If `isKnown` recognises the present value as the owner's, another owner's
   * value replaces it, or else the user's own. Returns whether the variable has changed.
   */
  async takeBack(owner: string, key: string, isKnown: (value: string) => boolean): Promise<boolean> {
    let hasChanged = false;
    await this.#change(({ variables, covered, lent }) => {
      const isOther = (record: EnvRecord) => record.key !== key;
      const others = lent.filter((one) => isOther(one) || one.owner !== owner);
      const current = variables.findLast((record) => record.key === key);
      if (!current || !isKnown(current.value)) {
        return others.length < lent.length ? { variables, covered, lent: others } : undefined;
      }
      const next = others.findLast((one) => one.key === key);
      hasChanged = next?.value !== current.value;
      const follower = next ? [withoutOwner(next)] : covered.filter((record) => record.key === key);
      return {
        variables: sorted([...variables.filter(isOther), ...follower]),
        covered: next ? covered : covered.filter(isOther),
        lent: others,
      };
    });
    return hasChanged;
  }

  /** Returns true when there was something to remove. */
  delete(key: string): Promise<boolean> {
    return this.#change(({ variables, covered, lent }) => {
      const isOther = (record: EnvRecord) => record.key !== key;
      if (variables.every(isOther)) return undefined;
      return {
        variables: variables.filter(isOther),
        covered: covered.filter(isOther),
        lent: lent.filter(isOther),
      };
    });
  }

  /** Rewrites the file, so that other servers check again whether their engines have the stored values. */
  async remindOthers(): Promise<void> {
    await this.#change((store) => (store.variables.length > 0 ? store : undefined));
  }

  #change(edit: (store: EnvStore) => EnvStore | undefined): Promise<boolean> {
    return this.enqueueMutation(() => this.#file.change(edit));
  }

  /**
   * Reads the variables for a child process from the disk, each time anew. Internal keys are left out, even if written
   * into the file by hand. An unusable file gives none.
   */
  static async readForInjection(path?: string): Promise<Record<string, string>> {
    const values = await new EnvService({ path: path?.trim() }).usableValues();
    return Object.fromEntries(
      [...values].filter(([key, value]) => !isInternalEnvKey(key) && canBeHandedOver(key, value)),
    );
  }
}

/** Linux' limit for one variable: name, "=", value and a closing null character. */
const MAX_VARIABLE_BYTES = 128 * 1024;

/** Whether the system accepts the variable. A single refused one would keep the child process from starting at all. */
function canBeHandedOver(key: string, value: string): boolean {
  if (!value.includes("\0") && Buffer.byteLength(`${key}=${value}`) < MAX_VARIABLE_BYTES) return true;
  console.warn(`[tidewell:env] No program gets ${key}: its value is too long or holds a null character.`);
  return false;
}

/** Calls a listener and ignores its failure: the change is on disk already, and must not look failed. */
async function notify(listener: () => unknown): Promise<void> {
  try {
    await listener();
  } catch (error) {
    console.warn("[tidewell:env] A listener for changed variables failed:", errorMessage(error));
  }
}

function withoutOwner({ key, value, updatedAt }: LentRecord): EnvRecord {
  return { key, value, updatedAt };
}

function isSame(one: EnvEntry, other: EnvEntry): boolean {
  return one.key === other.key && one.value === other.value;
}
