// Reads the password of a browser's cookies from the macOS keychain. The system may ask the person first.
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { errorMessage } from "@tidewell/base/errors.ts";

/** Leaves a person time to look up their own password. */
const LIMIT_MS = 120_000;

const FAILURES: [RegExp, string][] = [
  [/could not be found/i, "key-not-found"],
  [/user interaction is not allowed|canceled|denied/i, "key-denied"],
];

export async function defaultReadKeychainPassword(service: string): Promise<string> {
  try {
    const { stdout } = await promisify(execFile)(
      "/usr/bin/security",
      ["find-generic-password", "-w", "-s", service],
      { timeout: LIMIT_MS },
    );
    return stdout.replace(/\r?\n$/, "");
  } catch (error) {
    const reason = String(Object(error).stderr || errorMessage(error));
    throw new Error(FAILURES.find(([words]) => words.test(reason))?.[1] ?? "key-unavailable");
  }
}
