// Small secrets on disk, encrypted with a key that only the system's password store has.
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { runTool, type Tool } from "../tools.ts";
import type { MessageBox } from "./dialogs.ts";

export interface SecureStorage {
  available(): Promise<boolean>;
  encrypt(text: string): Promise<Buffer>;
  decrypt(data: Uint8Array): Promise<string>;
}

export interface SecureStorageOptions {
  application: string;
  hasDisplay: boolean;
  /**
   * Files that are sealed with the key. As long as one exists, no new key replaces the old one unless the person
   * agrees.
   */
  sealedFiles: string[];
  messageBox(box: MessageBox): Promise<number>;
}

const CIPHER = "aes-256-gcm";
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const KEY_BYTES = 32;
/** Long, as the store may ask the person for its password. */
const ANSWER_MS = 120_000;
/** Limit for a search, which never asks for the password. */
const LOOK_MS = 10_000;

/** The states of the store in which there is no key, each with what a person can do about it. */
const PROBLEMS = {
  closed: "It has the key to your sign-ins. Open it, and try again.",
  silent:
    "It has the key to your sign-ins, and didn't answer. If it asks for its password, type that, and try again.",
  lost: "It has no key to your stored sign-ins. If it was emptied or replaced, they can't be read any more: sign in anew.",
};

export function createSecureStorage(options: SecureStorageOptions): SecureStorage {
  const { application, hasDisplay, sealedFiles, messageBox } = options;
  const attributes = ["application", application, "purpose", "storage-key"];
  let key: Promise<Buffer> | undefined;
  /** False once the person has said "Not now". From then on, the key is only searched for, which asks nothing. */
  let mayAsk = true;

  const readKey = async (): Promise<Buffer> => {
    for (;;) {
      const found = mayAsk ? await askStore(attributes) : await searchStore(attributes);
      if (Buffer.isBuffer(found)) return found;
      const hasSealed = sealedFiles.some((path) => existsSync(path));
      if (found === "absent" && !hasSealed) return storeNewKey(application, attributes);
      const problem = found === "absent" ? "lost" : found;
      const answer = mayAsk ? await ask(messageBox, problem) : "Not now";
      if (answer === "Sign in anew") return storeNewKey(application, attributes);
      if (answer === "Try again") continue;
      mayAsk = false;
      throw new Error(PROBLEMS[problem]);
    }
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

type Found = Buffer | "absent" | "closed" | "silent";

/** Reads the key. The store may ask for its password. */
async function askStore(attributes: string[]): Promise<Found> {
  const answer = await secretTool(["lookup", ...attributes], ANSWER_MS);
  if (answer === "silent") return answer;
  if (answer.stdout) return keyOf(answer.stdout);
  // No answer: either the person hasn't opened the store, or it has no such key. A search tells these apart.
  return searchStore(attributes);
}

async function searchStore(attributes: string[]): Promise<Found> {
  const answer = await secretTool(["search", "--all", ...attributes], LOOK_MS);
  if (answer === "silent") return answer;
  const [, secret] = /^secret = (.+)$/m.exec(answer.stdout) ?? [];
  if (secret) return keyOf(secret);
  if (answer.stdout.trim()) return "closed";
  // If there is no store at all, the tool writes the reason.
  if (answer.stderr.trim()) throw new Error(answer.stderr.trim());
  return "absent";
}

async function secretTool(args: string[], timeout: number, input?: string): Promise<Tool | "silent"> {
  const answer = await runTool("secret-tool", args, { timeout, input });
  return answer.status < 0 ? "silent" : answer;
}

function keyOf(text: string): Buffer {
  const key = Buffer.from(text.trim(), "base64");
  if (key.length !== KEY_BYTES) throw new Error("What the password store has is no key");
  return key;
}

async function storeNewKey(application: string, attributes: string[]): Promise<Buffer> {
  const key = randomBytes(KEY_BYTES);
  const label = `--label=${application} storage key`;
  const stored = await secretTool(["store", label, ...attributes], ANSWER_MS, key.toString("base64"));
  if (stored === "silent") throw new Error(PROBLEMS.silent);
  if (stored.status !== 0) throw new Error(stored.stderr.trim() || "The password store refused the key");
  return key;
}

async function ask(messageBox: SecureStorageOptions["messageBox"], problem: keyof typeof PROBLEMS) {
  const buttons = [...(problem === "lost" ? ["Sign in anew"] : []), "Try again", "Not now"];
  const answer = await messageBox({
    type: "warning",
    message: "The password store can't be read",
    detail: PROBLEMS[problem],
    buttons,
    // The default button must not be the one that gives up the sign-ins.
    defaultId: buttons.indexOf("Try again"),
  });
  return buttons[answer];
}
