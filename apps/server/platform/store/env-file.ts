// The content of the file with the user's environment variables.
import { jsonFileText } from "@tidewell/base/files.ts";
import { isRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import { InvalidEnvKeyError, isReservedEnvKey, isValidEnvKey } from "./env-keys.ts";

export interface EnvRecord {
  key: string;
  /** The value exactly as given, possibly empty. */
  value: string;
  updatedAt: number;
}

export type EnvEntry = Pick<EnvRecord, "key" | "value">;

/** A value from an owner other than the user: an organisation that a server is signed in to. */
export interface LentRecord extends EnvRecord {
  owner: string;
}

export interface EnvStore {
  variables: EnvRecord[];
  /** The user's own records that are replaced by others for now. */
  covered: EnvRecord[];
  /** The values of all owners. The newest value for a name is the one in `variables`. */
  lent: LentRecord[];
}

export class EnvStoreReadError extends Error {
  readonly code = "invalid_env_store";
  override readonly name = "EnvStoreReadError";
}

export function parseStore(text: string | undefined): EnvStore {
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

export function readError(cause: unknown): Error {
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

export function renderStore({ variables, covered, lent }: EnvStore): string {
  return jsonFileText({
    schemaVersion: 1,
    updatedAt: Date.now(),
    variables,
    ...(covered.length > 0 && { covered }),
    ...(lent.length > 0 && { lent }),
  });
}

/** Returns the variables with these entries added or replaced. Throws for a name that is refused. */
export function withEntries(variables: readonly EnvRecord[], entries: readonly EnvEntry[]): EnvRecord[] {
  const updatedAt = Date.now();
  const records = new Map(variables.map((record) => [record.key, record]));
  for (const { key, value } of entries) {
    if (!isValidEnvKey(key)) throw new InvalidEnvKeyError(key, "invalid_env_key");
    if (isReservedEnvKey(key)) throw new InvalidEnvKeyError(key, "reserved_env_key");
    records.set(key, { key, value, updatedAt });
  }
  return sorted([...records.values()]);
}

export function sorted(variables: EnvRecord[]): EnvRecord[] {
  const { compare } = new Intl.Collator();
  return variables.sort((a, b) => compare(a.key, b.key));
}
