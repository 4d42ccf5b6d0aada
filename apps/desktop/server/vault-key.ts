// The key that encrypts stored MCP sign-ins. On disk, the operating system's secure storage keeps it encrypted.
import { randomBytes } from "node:crypto";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { ifMissing, readBoundedRegularFile } from "@tidewell/base/read-file.ts";
import type { VaultKeyProvider } from "../app/components.ts";
import { putAside } from "../app/put-aside.ts";
import type { SecureStorage } from "../shell/index.ts";

export interface VaultKeyOptions {
  filePath: string;
  /** Loads the storage at the first need, as the system may ask for a password then. */
  loadSafeStorage(): SecureStorage | Promise<SecureStorage>;
  platform?: NodeJS.Platform;
}

const KEY_BYTES = 32;
const MAX_FILE_BYTES = 64 * 1024;

export function createDesktopVaultKeyProvider(options: VaultKeyOptions): VaultKeyProvider {
  let key: Promise<Uint8Array> | undefined;
  return () => {
    key ??= readOrCreateKey(options).catch((error) => {
      key = undefined;
      throw error;
    });
    return key;
  };
}

async function readOrCreateKey({
  filePath,
  loadSafeStorage,
  platform = process.platform,
}: VaultKeyOptions): Promise<Uint8Array> {
  const storage = await loadSafeStorage();
  if (!(await storage.available())) {
    // Without a password store, Linux could keep the key only as plain text.
    throw new Error(
      platform === "linux"
        ? "A secure Linux password store is required for Velmora-managed OAuth."
        : "Operating-system secure storage is unavailable for Velmora-managed OAuth.",
    );
  }
  const sealed = await readBoundedRegularFile(filePath, { maxBytes: MAX_FILE_BYTES }).catch(ifMissing);
  if (sealed) {
    const key = await storage.decrypt(sealed).then(decodeKey, () => undefined);
    if (key) return key;
    await putAside(filePath);
  }
  const key = randomBytes(KEY_BYTES);
  await writeFileAtomic(filePath, await storage.encrypt(key.toString("base64")), { mode: 0o600 });
  return key;
}

function decodeKey(text: string): Uint8Array | undefined {
  const key = Buffer.from(text, "base64");
  return key.length === KEY_BYTES ? key : undefined;
}
