// The user's own environment variables in one file: credentials and settings that the desktop app gives to its child
// processes.
import { resolve } from "node:path";
import { errorMessage } from "@tidewell/base/errors.ts";
import { jsonFileText } from "@tidewell/base/files.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { tidewellEnvStorePath } from "@tidewell/paths";
import { perConfig } from "../model/per-config.ts";
import type { ServerConfig } from "../model/types.ts";
import { type ChangeListener, SharedFile } from "./shared-file.ts";

export interface EnvRecord {
  key: string;
  /** The value exactly as given, possibly empty. */
  value: string;
  updatedAt: number;
}

export type EnvEntry = Pick<EnvRecord, "key" | "value">;

export const ENV_KEY_PATTERN = /^[A-Za-z_][A-Za-z0-9_]*$/;

/** Prefixes of internal keys, which a child process never gets. */
const RESERVED_PREFIXES = ["TIDEWELL_", "OPENCODE_"];

/** Internal keys that the product's own services store here. */
const PERSISTABLE_INTERNAL_KEYS = new Set([
  "TIDEWELL_API_KEY",
  "TIDEWELL_MODELS_API_KEY",
  "TIDEWELL_INFERENCE_BASE_URL",
  "TIDEWELL_MODELS_BASE_URL",
]);

export function isValidEnvKey(key: string): boolean {
  return ENV_KEY_PATTERN.test(key);
}

export function isReservedEnvKey(key: string): boolean {
  return isInternalEnvKey(key) && !PERSISTABLE_INTERNAL_KEYS.has(key);
}

function isInternalEnvKey(key: string): boolean {
  return RESERVED_PREFIXES.some((prefix) => key.startsWith(prefix));
}

export function resolveDefaultEnvStorePath(): string {
  return tidewellEnvStorePath();
}

export class EnvStoreReadError extends Error {
  readonly code = "invalid_env_store";
  override readonly name = "EnvStoreReadError";
}

const KEY_REFUSALS = {
  invalid_env_key: "Invalid environment variable name: ",
  reserved_env_key: "Environment variable name is reserved for TideWell internals: ",
} as const;

export class InvalidEnvKeyError extends Error {
  readonly code: keyof typeof KEY_REFUSALS;
  override readonly name = "InvalidEnvKeyError";

  constructor(key: string, code: keyof typeof KEY_REFUSALS) {
    super(KEY_REFUSALS[code] + key);
    this.code = code;
  }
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

/** A value from an owner other than the user: an organisation that a server is signed in to. */
interface LentRecord extends EnvRecord {
  owner: string;
}

interface EnvStore {
  variables: EnvRecord[];
  /** The user's own records that are replaced by others for now. */
  covered: EnvRecord[];
  /** The values of all owners. The newest value for a name is the one in `variables`. */
  lent: LentRecord[];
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

function withEntries(variables: readonly EnvRecord[], entries: readonly EnvEntry[]): EnvRecord[] {
  const updatedAt = Date.now();
  const records = new Map(variables.map((record) => [record.key, record]));
  for (const { key, value } of entries) {
    if (!isValidEnvKey(key)) throw new InvalidEnvKeyError(key, "invalid_env_key");
    if (isReservedEnvKey(key)) throw new InvalidEnvKeyError(key, "reserved_env_key");
    records.set(key, { key, value, updatedAt });
  }
  return sorted([...records.values()]);
}

function sorted(variables: EnvRecord[]): EnvRecord[] {
  const { compare } = new Intl.Collator();
  return variables.sort((a, b) => compare(a.key, b.key));
}

/** Calls a listener and ignores its failure: the change is on disk already, and must not look failed. */
async function notify(listener: () => unknown): Promise<void> {
  try {
    await listener();
  } catch (error) {
    console.warn("[tidewell:env] A listener for changed variables failed:", errorMessage(error));
  }
}

function parseStore(text: string | undefined): EnvStore {
  if (text === undefined) return { variables: [], covered: [], lent: [] };
  const store = parseJsonOrNothing(text);
  // Without the parser's message, which quotes the text and so the values.
  if (store === undefined) throw new EnvStoreReadError("Environment variable store is invalid JSON");
  if (!isRecord(store) || !Array.isArray(store.variables)) {
    throw new EnvStoreReadError("Environment variable store has an invalid format");
  }
  const covered = Array.isArray(store.covered) ? store.covered : [];
  const lent = Array.isArray(store.lent) ? store.lent : [];
  return {
    variables: store.variables.flatMap(parseRecord),
    covered: covered.flatMap(parseRecord),
    lent: lent.flatMap((item) => {
      const owner = isRecord(item) ? item.owner : undefined;
      return typeof owner === "string" ? parseRecord(item).map((record) => ({ ...record, owner })) : [];
    }),
  };
}

function readError(cause: unknown): Error {
  if (cause instanceof EnvStoreReadError) return cause;
  return new EnvStoreReadError("Environment variable store could not be read", { cause });
}

function parseRecord(item: unknown): EnvRecord[] {
  if (!isRecord(item) || typeof item.key !== "string" || !isValidEnvKey(item.key)) return [];
  return [
    {
      key: item.key,
      value: typeof item.value === "string" ? item.value : "",
      updatedAt: typeof item.updatedAt === "number" ? item.updatedAt : Date.now(),
    },
  ];
}

function withoutOwner({ key, value, updatedAt }: LentRecord): EnvRecord {
  return { key, value, updatedAt };
}

function isSame(one: EnvEntry, other: EnvEntry): boolean {
  return one.key === other.key && one.value === other.value;
}

function renderStore({ variables, covered, lent }: EnvStore): string {
  return jsonFileText({
    schemaVersion: 1,
    updatedAt: Date.now(),
    variables,
    ...(covered.length > 0 && { covered }),
    ...(lent.length > 0 && { lent }),
  });
}
