// Digests that stand in place of secrets, and ids that nobody can guess.
import { hash, randomUUID, timingSafeEqual } from "node:crypto";

/** SHA-256 in lower-case hex: stored in place of tokens, so it must never change. */
export function hashToken(text: string): string {
  return hash("sha256", text);
}

export function shortId(): string {
  return randomUUID();
}

/** Compares secrets without telling by its duration how much of them agreed. */
export function equalSecrets(given: string, expected: string): boolean {
  return timingSafeEqual(Buffer.from(hashToken(given)), Buffer.from(hashToken(expected)));
}
