// Small secrets on disk, under a key that only the system's password store has.
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { runTool, type Tool } from "../tools.ts";

/** Small secrets, encrypted with a key that the system's password store keeps. */
export interface SecureStorage {
  available(): Promise<boolean>;
  encrypt(text: string): Promise<Buffer>;
  decrypt(data: Uint8Array): Promise<string>;
}

const CIPHER = "aes-256-gcm";
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** The store may ask the user for its password. */
const ANSWER_MS = 120_000;

export function createSecureStorage(application: string, hasDisplay: boolean): SecureStorage {
  const attributes = ["application", application, "purpose", "storage-key"];
  const secretTool = (args: string[], input?: string): Promise<Tool> =>
    runTool("secret-tool", args, { timeout: ANSWER_MS, input });
  let key: Promise<Buffer> | undefined;

  const readKey = async (): Promise<Buffer> => {
    const found = await secretTool(["lookup", ...attributes]);
    if (found.stdout) return Buffer.from(found.stdout.trim(), "base64");
    // Without a store, the tool says why; without the key it says nothing.
    if (found.stderr.trim()) throw new Error(found.stderr.trim());
    const made = randomBytes(32);
    const label = `--label=${application} storage key`;
    const stored = await secretTool(["store", label, ...attributes], made.toString("base64"));
    if (stored.status !== 0) throw new Error(stored.stderr.trim() || "The password store refused the key");
    return made;
  };
  const getKey = () => {
    key ??= readKey().catch((error) => {
      key = undefined;
      throw error;
    });
    return key;
  };

  return {
    available: async () => {
      if (!hasDisplay) return false;
      return getKey().then(
        () => true,
        () => false,
      );
    },
    encrypt: async (text) => {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, await getKey(), nonce);
      const data = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), data]);
    },
    decrypt: async (data) => {
      const bytes = Buffer.from(data);
      const head = NONCE_BYTES + TAG_BYTES;
      const decipher = createDecipheriv(CIPHER, await getKey(), bytes.subarray(0, NONCE_BYTES));
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, head));
      return Buffer.concat([decipher.update(bytes.subarray(head)), decipher.final()]).toString("utf8");
    },
  };
}
