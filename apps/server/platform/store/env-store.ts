// The user's own environment variables, kept in one file: credentials and settings that the desktop app
// gives to the processes it starts.
import { readFile } from "node:fs/promises";
import { resolve } from "node:path";
import { tidewellEnvStorePath } from "@tidewell/paths";
import { errorCode, errorMessage } from "../base/errors.ts";
import { jsonFileText, writeFileAtomic } from "../base/files.ts";
import { KeyedChain } from "../base/keyed-chain.ts";
import { isRecord } from "../base/util.ts";
import { perConfig } from "../model/per-config.ts";
import type { ServerConfig } from "../model/types.ts";

export interface EnvRecord {
  key: string;
  /** Exactly as given, possibly empty. */
  value: string;
  updatedAt: number;
}

export const ENV_KEY_PATTERN = /^[A-Za-z_][A-Za-z0-9_]*$/;

/** Keys of the product and the engine; none of them is ever given to a child process. */
const RESERVED_PREFIXES = ["TIDEWELL_", "OPENCODE_"];

/** The internal keys that the product's own services store here. */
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

/** The env store of the server that runs, or ran, with this configuration. */
export function envServiceForConfig(config: ServerConfig): EnvService | undefined {
  return services.get(config);
}

export function setEnvServiceForConfig(config: ServerConfig, service: EnvService): void {
  services.set(config, service);
}

/**
 * Reads the file once and serves from memory; every change rewrites the whole file. An unusable file fails
 * every operation and is never replaced, so that what a person wrote by hand is not lost.
 */
export class EnvService {
  readonly path: string;
  readonly #changes = new KeyedChain<"changes">();
  readonly #listeners = new Set<() => unknown>();
  #loaded = false;
  #loading: Promise<void> | undefined;
  #variables: EnvRecord[] = [];

  constructor(options: { path?: string } = {}) {
    this.path = resolve(options.path || resolveDefaultEnvStorePath());
  }

  /** Calls the listener after every change; the returned function ends that. */
  onChange(listener: () => unknown): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async ensureLoaded(): Promise<void> {
    if (this.#loaded) return;
    this.#loading ??= this.#load().finally(() => {
      this.#loading = undefined;
    });
    await this.#loading;
  }

  async #load(): Promise<void> {
    this.#variables = await readStore(this.path);
    this.#loaded = true;
  }

  /** Runs the operation after every change asked for before it. */
  enqueueMutation<T>(operation: () => Promise<T>): Promise<T> {
    return this.#changes.run("changes", operation);
  }

  /** Only completed changes are seen. */
  async list(): Promise<EnvRecord[]> {
    await this.ensureLoaded();
    return this.#variables.map((record) => ({ ...record }));
  }

  /** The values by their names. */
  async values(): Promise<Map<string, string>> {
    return new Map((await this.list()).map(({ key, value }) => [key, value]));
  }

  /** Stores all entries or, when one key is refused, none. */
  upsertMany(entries: readonly { key: string; value: string }[]): Promise<void> {
    return this.enqueueMutation(async () => {
      await this.ensureLoaded();
      const updatedAt = Date.now();
      const records = new Map(this.#variables.map((record) => [record.key, record]));
      for (const { key, value } of entries) {
        if (!isValidEnvKey(key)) throw new InvalidEnvKeyError(key, "invalid_env_key");
        if (isReservedEnvKey(key)) throw new InvalidEnvKeyError(key, "reserved_env_key");
        records.set(key, { key, value, updatedAt });
      }
      const { compare } = new Intl.Collator();
      await this.#replace([...records.values()].sort((a, b) => compare(a.key, b.key)));
    });
  }

  /** True when there was something to remove. */
  delete(key: string): Promise<boolean> {
    return this.#deleteWhen(key, () => true);
  }

  /** As `delete`, but only while the variable holds the expected value. */
  deleteIf(key: string, expectedValue: string): Promise<boolean> {
    return this.#deleteWhen(key, (value) => value === expectedValue);
  }

  #deleteWhen(key: string, condition: (value: string) => boolean): Promise<boolean> {
    return this.enqueueMutation(async () => {
      await this.ensureLoaded();
      const current = this.#variables.findLast((record) => record.key === key);
      if (!current || !condition(current.value)) return false;
      await this.#replace(this.#variables.filter((record) => record.key !== key));
      return true;
    });
  }

  async #replace(variables: EnvRecord[]): Promise<void> {
    await writeStore(this.path, variables);
    this.#variables = variables;
    for (const listener of [...this.#listeners]) void notify(listener);
  }

  /**
   * The variables for a child process, read from disk each time: no internal key is among them, even when one was written
   * into the file by hand. An unusable file gives none.
   */
  static async readForInjection(path?: string): Promise<Record<string, string>> {
    const given = path?.trim();
    const variables = await readStore(resolve(given || resolveDefaultEnvStorePath())).catch((error) => {
      if (error instanceof EnvStoreReadError) return [];
      throw error;
    });
    return Object.fromEntries(
      variables.filter(({ key }) => !isInternalEnvKey(key)).map(({ key, value }) => [key, value]),
    );
  }
}

/** The change is on disk already: a listener's failure, at once or later, must not make it look failed. */
async function notify(listener: () => unknown): Promise<void> {
  try {
    await listener();
  } catch (error) {
    console.warn("[tidewell:env] A listener for changed variables failed:", errorMessage(error));
  }
}

async function readStore(path: string): Promise<EnvRecord[]> {
  let text: string;
  try {
    text = await readFile(path, "utf8");
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    throw new EnvStoreReadError("Environment variable store could not be read", { cause: error });
  }
  const store = parseStore(text);
  if (!isRecord(store) || !Array.isArray(store.variables)) {
    throw new EnvStoreReadError("Environment variable store has an invalid format");
  }
  return store.variables.flatMap(parseRecord);
}

function parseStore(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    // Without the parser's message: it quotes the text, and with it values.
    throw new EnvStoreReadError("Environment variable store is invalid JSON");
  }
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

async function writeStore(path: string, variables: readonly EnvRecord[]): Promise<void> {
  const content = jsonFileText({
    schemaVersion: 1,
    updatedAt: Date.now(),
    variables: variables.map(({ key, value, updatedAt }) => ({ key, value, updatedAt })),
  });
  await writeFileAtomic(path, content, { mode: 0o600, dirMode: 0o700 });
}
