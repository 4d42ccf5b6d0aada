// A store for tests that keeps the contract's rules in memory.
import { randomUUID } from "node:crypto";
import type {
  AuthorizationBegin,
  EnterpriseMcpClientRegistration,
  EnterpriseMcpCredential,
  EnterpriseMcpPersistence,
} from "./types.ts";

/**
 * Tests can seed or inspect these fields directly, because the persistence methods read and change
 * this same object.
 */
export interface Memory {
  registration?: EnterpriseMcpClientRegistration;
  credential?: EnterpriseMcpCredential;
  discovery?: unknown;
  /**
   * Keyed by sign-in id. An entry stays until a credential save consumes it or it is invalidated.
   */
  pending: Map<string, Omit<AuthorizationBegin, "context" | "id"> & { revision: string }>;
}

export function createMemoryStore(): { memory: Memory; persistence: EnterpriseMcpPersistence } {
  const memory: Memory = { pending: new Map() };
  let lastRenewal: Promise<unknown> = Promise.resolve();
  const persistence: EnterpriseMcpPersistence = {
    clientRegistrations: {
      load: async () => memory.registration,
      async save({ context: _context, ...registration }) {
        // A second save returns the first registration with its old revision, so replacing one
        // takes an `invalidate` first, as `registerAnew` does.
        memory.registration ??= { ...registration, revision: randomUUID() };
        return memory.registration;
      },
      invalidate: async () => void delete memory.registration,
    },
    credentials: {
      load: async () => memory.credential,
      async save({ tokens, expiresAt, source, authorization, expectedCredentialRevision }) {
        // If a refresh began from revision A and the store now holds B, or nothing, the save fails
        // and leaves the store as it is.
        if (source === "refresh" && memory.credential?.revision !== expectedCredentialRevision) {
          throw new Error("changed during refresh");
        }
        // `delete` returns true only once per entry, so a repeated save for the same sign-in fails
        // before the credential changes.
        if (source === "authorization-code" && !memory.pending.delete(authorization?.id ?? "")) {
          throw new Error("already consumed");
        }
        memory.credential = { tokens, revision: randomUUID(), expiresAt };
      },
      async invalidate({ expectedCredentialRevision }) {
        if (memory.credential?.revision === expectedCredentialRevision) delete memory.credential;
      },
      inTurn(renewal) {
        // Starts once the previous renewal has settled. A renewal that awaited `inTurn` itself
        // would wait forever.
        const renewed = lastRenewal.then(renewal);
        // The queue swallows the failure, or every later renewal would be skipped. The caller
        // still gets it through `renewed`.
        lastRenewal = renewed.catch(() => {});
        return renewed;
      },
    },
    authorizations: {
      begin: async ({ context: _context, id, ...pending }) =>
        void memory.pending.set(id, { ...pending, revision: randomUUID() }),
      async load({ id }) {
        const pending = memory.pending.get(id);
        if (!pending) return undefined;
        // Keeps the verifier and the client out of the handle.
        const { codeVerifier, clientInformation, ...handle } = pending;
        return { handle: { id, ...handle }, codeVerifier, clientInformation };
      },
      isAwaited: async ({ clientRegistrationRevision: revision }) =>
        [...memory.pending.values()].some((pending) => pending.clientRegistrationRevision === revision),
      invalidate: async ({ id }) => void memory.pending.delete(id),
    },
    discovery: {
      load: async () => memory.discovery,
      async save({ state }) {
        memory.discovery = state;
      },
      invalidate: async () => void delete memory.discovery,
    },
  };
  return { memory, persistence };
}
