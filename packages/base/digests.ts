// Digests that replace secrets, and ids that nobody can guess.
import { hash, randomUUID, timingSafeEqual } from "node:crypto";

/** Returns the SHA-256 in lower-case hex. Stored digests replace tokens, so the form must never change. */
export function hashToken(text: string): string {
  return hash("sha256", text);
}

export function shortId(): string {
  return randomUUID();
}

/** Compares secrets in constant time, so that the duration doesn't tell how much of them is equal. */
export function equalSecrets(given: string, expected: string): boolean {
  return timingSafeEqual(Buffer.from(hashToken(given)), Buffer.from(hashToken(expected)));
}
