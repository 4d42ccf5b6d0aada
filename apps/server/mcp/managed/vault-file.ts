// Reads and writes the vault's file. It holds the records in a sealed envelope, and a plain index without secrets.
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { isRecord, isText, type JsonRecord, parseJsonOrNothing } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { runtimeStorageDir } from "../../platform/store/engine-config.ts";
import type {
  ManagedMcpConnection,
  ManagedMcpStatus,
  ManagedMcpVault,
  ManagedMcpVaultIndexEntry,
  ManagedMcpVaultRecovery,
} from "./vault-records.ts";

/**
 * What the file shows without the key. The raw bytes are kept so that a recovery can set aside
 * exactly what was read. With neither an envelope nor isNewer, the file counts as damaged.
 */
export interface VaultFileState {
  bytes: Buffer;
  /** True if a later version has written the file, which this version can't read. */
  isNewer?: true;
  /** The sealed records; undefined when the file is damaged. */
  envelope?: VaultEnvelope;
  /** The plain index; undefined in files of the first version, which only held the envelope. */
  index?: Record<string, ManagedMcpVaultIndexEntry>;
  /**
   * Each write replaces the whole file, so this note lasts only if the writer hands it to
   * writeVault again.
   */
  lastRecovery?: ManagedMcpVaultRecovery;
}

/**
 * The iv, the tag and the data are base64 texts.
 */
interface VaultEnvelope {
  schemaVersion: 1;
  algorithm: typeof ALGORITHM;
  iv: string;
  tag: string;
  data: string;
}

/**
 * The file and its sealed part have separate versions. The second one covers both the envelope and
 * the records inside it.
 */
const FILE_VERSION = 2;
const SEALED_VERSION = 1;
const ALGORITHM = "aes-256-gcm";
/** Binds an envelope to this format. It must never change, as every existing vault uses it. */
const ASSOCIATED_DATA = Buffer.from("tidewell-managed-mcp-vault-v1");
/**
 * A status that is missing here would not fail to compile, but index entries with it would be
 * dropped as invalid.
 */
const STATUSES: readonly ManagedMcpStatus[] = ["needs_auth", "connecting", "connected", "reconnect_required"];

export function vaultPath(config: ServerConfig): string {
  return join(runtimeStorageDir(config), "local-managed-mcp-vault.json");
}

/** Reads the parts that need no key. Returns undefined if there is no file. */
export async function readVaultFileState(path: string): Promise<VaultFileState | undefined> {
  // Only a missing file counts as no vault. Other errors, such as a denied access, are thrown, so
  // that nobody takes the vault for absent and starts a new one.
  const bytes = await readFile(path).catch((error) => {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  });
  // An empty file still gives a Buffer, which is truthy, so it goes on and counts as damaged, not
  // as absent.
  if (!bytes) return undefined;
  const file = parseJsonOrNothing(bytes.toString("utf8"));
  // A file of the first version is a bare envelope. It has no index, which stays undefined here.
  if (isVaultEnvelope(file)) return { bytes, envelope: file };
  // This must come before the checks for damage, or a newer file would be taken for a broken one
  // and replaced. Either version can give it away: a file of version 2 with an envelope of version
  // 2 is newer too.
  if (isNewer(file, FILE_VERSION) || (isRecord(file) && isNewer(file.vault, SEALED_VERSION)))
    return { bytes, isNewer: true, index: acceptedIndex(file.index) };
  if (!isRecord(file) || file.schemaVersion !== FILE_VERSION) return { bytes };
  // The parts are judged one by one. A broken envelope doesn't cost the index, from which a
  // recovery rebuilds the connections.
  return {
    bytes,
    envelope: isVaultEnvelope(file.vault) ? file.vault : undefined,
    index: acceptedIndex(file.index),
    lastRecovery: isVaultRecovery(file.lastRecovery) ? file.lastRecovery : undefined,
  };
}

/**
 * Throws if the key is wrong, the bytes were changed or the payload has another shape. A newer
 * payload gets an error of its own, which isNewerVault recognizes.
 */
export function decryptVault(envelope: VaultEnvelope, key: Uint8Array): ManagedMcpVault {
  const [iv, tag, data] = [envelope.iv, envelope.tag, envelope.data].map((text) =>
    Buffer.from(text, "base64"),
  );
  if (!iv || !tag || !data) throw new Error("The local managed MCP vault envelope is invalid.");
  const decipher = createDecipheriv(ALGORITHM, key, iv, { authTagLength: 16 });
  decipher.setAAD(ASSOCIATED_DATA);
  decipher.setAuthTag(tag);
  // The tag is checked in final(), which throws on a mismatch. Nothing from update() is used
  // before that.
  const text = Buffer.concat([decipher.update(data), decipher.final()]).toString("utf8");
  const vault: unknown = JSON.parse(text);
  // This goes first, because isVault accepts only version 1 and would call newer records invalid.
  if (isNewer(vault, SEALED_VERSION)) throw newerVault();
  if (!isVault(vault)) throw new Error("The local managed MCP vault payload is invalid.");
  return vault;
}

/**
 * Builds the index from the same records that it seals, so the two agree after each write. Without
 * a lastRecovery, JSON.stringify leaves the member out.
 */
export async function writeVault(
  path: string,
  key: Uint8Array,
  vault: ManagedMcpVault,
  { lastRecovery, room }: { lastRecovery?: ManagedMcpVaultRecovery; room?: string } = {},
): Promise<void> {
  const records = Object.entries(vault.connections);
  const file = {
    schemaVersion: FILE_VERSION,
    index: Object.fromEntries(records.map(([name, record]) => [name, vaultIndexEntry(record)])),
    vault: sealVault(vault, key),
    lastRecovery,
  };
  await writeFileAtomic(path, `${JSON.stringify(file)}\n`, { mode: 0o600, dirMode: 0o700, room });
}

const NEWER = "managed_mcp_vault_newer";

export function newerVault(): ApiError {
  return new ApiError(
    503,
    NEWER,
    "A newer version of TideWell has saved the sign-ins to MCP servers. Update TideWell to use them.",
  );
}

export function isNewerVault(error: unknown): boolean {
  return error instanceof ApiError && error.code === NEWER;
}

/**
 * Only a higher number counts. A missing or odd version is not newer, and so falls to the checks
 * for damage.
 */
function isNewer(value: unknown, known: number): value is JsonRecord {
  return isRecord(value) && typeof value.schemaVersion === "number" && value.schemaVersion > known;
}

function sealVault(vault: ManagedMcpVault, key: Uint8Array): VaultEnvelope {
  // GCM must not use the same iv twice with one key, so each write draws a new one.
  const iv = randomBytes(12);
  const cipher = createCipheriv(ALGORITHM, key, iv, { authTagLength: 16 });
  // The associated data must be set before the first update, and must match that of decryptVault,
  // or the tag won't fit.
  cipher.setAAD(ASSOCIATED_DATA);
  // The tag exists only after final(), so the data is finished before the envelope is put
  // together.
  const data = Buffer.concat([cipher.update(JSON.stringify(vault), "utf8"), cipher.final()]);
  return {
    schemaVersion: 1,
    algorithm: ALGORITHM,
    iv: iv.toString("base64"),
    tag: cipher.getAuthTag().toString("base64"),
    data: data.toString("base64"),
  };
}

/** Copies a record's open members. Each is named here, so that no other leaves the envelope. */
function vaultIndexEntry(record: ManagedMcpConnection): ManagedMcpVaultIndexEntry {
  // The clientSecret is not picked here, and so stays in the envelope only.
  const { applicationType, requestedScopes, authorizationServerIssuer, clientId } = record.oauth;
  return {
    id: record.id,
    workspaceId: record.workspaceId,
    name: record.name,
    serverUrl: record.serverUrl,
    enabled: record.enabled,
    oauth: {
      applicationType,
      requestedScopes,
      authorizationServerIssuer,
      clientId,
    },
    status: record.status,
    lastError: record.lastError,
    createdAt: record.createdAt,
    updatedAt: record.updatedAt,
    hasCredential: record.credential !== undefined,
  };
}

function isVaultEnvelope(value: unknown): value is VaultEnvelope {
  return (
    isRecord(value) &&
    value.schemaVersion === 1 &&
    value.algorithm === ALGORITHM &&
    [value.iv, value.tag, value.data].every(isText)
  );
}

/**
 * Checks only the frame, not the single records. The tag has already shown that the text was
 * sealed with this key.
 */
function isVault(value: unknown): value is ManagedMcpVault {
  return isRecord(value) && value.schemaVersion === 1 && isRecord(value.connections);
}

function isVaultRecovery(value: unknown): value is ManagedMcpVaultRecovery {
  return (
    isRecord(value) && typeof value.at === "number" && isText(value.reason) && isText(value.quarantinedTo)
  );
}

/**
 * Drops bad entries one by one and keeps the rest. An index that is no record becomes an empty
 * one, not undefined, which recoverVaultLocked treats differently: it prunes gateway entries only
 * without an index.
 */
function acceptedIndex(index: unknown): Record<string, ManagedMcpVaultIndexEntry> {
  if (!isRecord(index)) return {};
  return Object.fromEntries(
    Object.entries(index).filter((entry): entry is [string, ManagedMcpVaultIndexEntry] =>
      isVaultIndexEntry(entry[1]),
    ),
  );
}

/**
 * No key protects the index, and a recovery copies its entries into new records, so each known
 * member is checked. Members that JSON leaves out, such as lastError, may be undefined.
 */
function isVaultIndexEntry(value: unknown): value is ManagedMcpVaultIndexEntry {
  if (!isRecord(value) || !isRecord(value.oauth)) return false;
  const { applicationType, requestedScopes, authorizationServerIssuer, clientId } = value.oauth;
  return (
    [value.id, value.workspaceId, value.name, value.serverUrl].every(isText) &&
    [value.enabled, value.hasCredential].every((flag) => typeof flag === "boolean") &&
    [value.createdAt, value.updatedAt].every((time) => typeof time === "number") &&
    (applicationType === "native" || applicationType === "web") &&
    (requestedScopes === undefined || (Array.isArray(requestedScopes) && requestedScopes.every(isText))) &&
    [authorizationServerIssuer, clientId, value.lastError].every(
      (text) => text === undefined || isText(text),
    ) &&
    STATUSES.some((status) => status === value.status)
  );
}
