// Handles that clients open on one workspace, for a file browser. A file session belongs to the token that opened it,
// and ends with the server at the latest.
import { shortId } from "@tidewell/base/digests.ts";

const FILE_SESSION_DEFAULT_TTL_MS = 15 * 60_000;
const FILE_SESSION_MIN_TTL_MS = 30_000;
const FILE_SESSION_MAX_TTL_MS = 24 * 60 * 60_000;

export interface FileSessionOptions {
  workspaceId: string;
  actorTokenHash: string;
  canWrite: boolean;
  ttlMs: number;
}

export interface FileSession extends FileSessionOptions {
  id: string;
  createdAt: number;
  expiresAt: number;
}

export class FileSessionStore {
  readonly #sessions = new Map<string, FileSession>();
  readonly #cursors = new Map<string, number>();

  create(options: FileSessionOptions): FileSession {
    this.#forgetExpired();
    const createdAt = Date.now();
    const session = { ...options, id: shortId(), createdAt, expiresAt: createdAt + options.ttlMs };
    this.#sessions.set(session.id, session);
    return session;
  }

  get(id: string): FileSession | undefined {
    const session = this.#sessions.get(id);
    return session && session.expiresAt > Date.now() ? session : undefined;
  }

  close(id: string): void {
    this.#sessions.delete(id);
  }

  /** Counts a change that a client has made to a workspace's files. */
  recordWorkspaceEvent(workspaceId: string): void {
    this.#cursors.set(workspaceId, this.cursor(workspaceId) + 1);
  }

  /** Number of changes so far. A client that sees another number reads its catalog again. */
  cursor(workspaceId: string): number {
    return this.#cursors.get(workspaceId) ?? 0;
  }

  #forgetExpired(): void {
    const now = Date.now();
    for (const { id, expiresAt } of this.#sessions.values()) {
      if (expiresAt <= now) this.#sessions.delete(id);
    }
  }
}

export function parseFileSessionTtlMs(ttlSeconds: unknown): number {
  if (typeof ttlSeconds !== "number" || !Number.isFinite(ttlSeconds)) return FILE_SESSION_DEFAULT_TTL_MS;
  const ttlMs = Math.floor(ttlSeconds * 1000);
  return Math.min(Math.max(ttlMs, FILE_SESSION_MIN_TTL_MS), FILE_SESSION_MAX_TTL_MS);
}

/** Returns the part of a session that clients see. */
export function serializeFileSession({ id, workspaceId, createdAt, expiresAt, canWrite }: FileSession) {
  const ttlMs = Math.max(0, expiresAt - Date.now());
  return { id, workspaceId, createdAt, expiresAt, ttlMs, canWrite };
}
