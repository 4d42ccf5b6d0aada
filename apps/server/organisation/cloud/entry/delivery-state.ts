// Notes for each workspace and folder whether the engine has the cloud's entry. Only this process knows these notes.
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import type {
  CloudMcpDeliverySnapshot,
  CloudMcpDeliveryState,
  CloudMcpDesiredMetadata,
  CloudMcpFailure,
} from "../contracts.ts";

export interface CloudMcpDeliveryEntry {
  workspaceId: string;
  directory: string | null;
  /** The revision of the desired configuration that this record describes. */
  desiredRevision: string;
  /**
   * Belongs to `desiredRevision`. `metadata` checks that the revisions match before it returns
   * this, `latestMetadata` does not.
   */
  metadata: CloudMcpDesiredMetadata;
  state: CloudMcpDeliveryState;
  updatedAt: number;
  /** Equal to the desired revision once exactly that one was delivered; undefined before. */
  appliedRevision?: string;
  /**
   * When the applied revision was delivered. It is kept if the same revision is desired again, and
   * erased together with `appliedRevision`.
   */
  appliedAt?: number;
  lastAttemptAt?: number;
  trigger?: string;
  /**
   * Set by a failed delivery, and gone once a new attempt starts, succeeds, or the configuration
   * is marked as desired again.
   */
  failure?: CloudMcpFailure;
}

type Workspace = Pick<WorkspaceInfo, "id">;

/**
 * Stores the records. Marks for another revision than the recorded one are ignored, as they come from an outdated
 * delivery.
 */
export class CloudMcpDeliveryStateStore {
  /**
   * Records are replaced and not changed in place, so a record that was read earlier keeps its
   * values.
   */
  readonly #entries = new Map<string, CloudMcpDeliveryEntry>();

  /**
   * Answers for the revision the caller wants now, which may differ from the recorded one. If "A"
   * is recorded as ready and the caller asks for "B", the answer is "pending" with no applied
   * revision, but with the times and trigger of the record for "A".
   */
  snapshot(
    workspace: Workspace,
    directory: string | null,
    desiredRevision: string | null,
  ): CloudMcpDeliverySnapshot {
    // The copy keeps callers from changing the shared constant.
    if (!desiredRevision) return { ...NOTHING_DESIRED };
    const entry = this.#entries.get(this.key(workspace.id, directory));
    if (entry?.desiredRevision === desiredRevision) return this.entrySnapshot(entry);
    return {
      ...NOTHING_DESIRED,
      state: "pending",
      desiredRevision,
      updatedAt: entry?.updatedAt ?? null,
      lastAttemptAt: entry?.lastAttemptAt ?? null,
      trigger: entry?.trigger,
    };
  }

  metadata(
    workspace: Workspace,
    directory: string | null,
    desiredRevision: string | null,
  ): CloudMcpDesiredMetadata | null {
    const entry = this.#entries.get(this.key(workspace.id, directory));
    return entry && entry.desiredRevision === desiredRevision ? entry.metadata : null;
  }

  /**
   * Ignores the revision, so it also returns details that were recorded for an earlier
   * configuration.
   */
  latestMetadata(workspace: Workspace, directory: string | null): CloudMcpDesiredMetadata | null {
    return this.#entries.get(this.key(workspace.id, directory))?.metadata ?? null;
  }

  /**
   * Starts a new record in place of the old one. The marks for a delivery need this first, as they
   * change nothing unless a record with their revision exists.
   */
  markDesired(
    workspace: Workspace,
    directory: string | null,
    desiredRevision: string,
    metadata: CloudMcpDesiredMetadata,
  ): CloudMcpDeliverySnapshot {
    const key = this.key(workspace.id, directory);
    const previous = this.#entries.get(key);
    // If "A" was applied and is desired again, the record stays "ready" with its old `appliedAt`.
    // If "B" is desired instead, it becomes "pending" and forgets that "A" was applied. A previous
    // failure is left out in both cases.
    const isApplied = previous?.appliedRevision === desiredRevision;
    const entry: CloudMcpDeliveryEntry = {
      workspaceId: workspace.id,
      directory,
      desiredRevision,
      metadata,
      state: isApplied ? "ready" : "pending",
      updatedAt: Date.now(),
      ...(isApplied && { appliedRevision: desiredRevision, appliedAt: previous?.appliedAt }),
      lastAttemptAt: previous?.lastAttemptAt,
      trigger: metadata.trigger,
    };
    this.#entries.set(key, entry);
    return this.entrySnapshot(entry);
  }

  /**
   * Notes the attempt without touching `appliedRevision` or `updatedAt`, so a repeated delivery
   * still shows what was applied before.
   */
  markRegistering(workspace: Workspace, directory: string | null, desiredRevision: string | null): void {
    this.update(workspace.id, directory, desiredRevision, () => ({
      state: "registering",
      lastAttemptAt: Date.now(),
      failure: undefined,
    }));
  }

  markReady(workspace: Workspace, directory: string | null, desiredRevision: string | null): void {
    this.update(workspace.id, directory, desiredRevision, (entry) => {
      const now = Date.now();
      return {
        state: "ready",
        appliedRevision: entry.desiredRevision,
        appliedAt: now,
        updatedAt: now,
        failure: undefined,
      };
    });
  }

  /**
   * Leaves `appliedRevision` as it was: a failed repeat does not erase an earlier success of the
   * same revision.
   */
  markFailed(
    workspace: Workspace,
    directory: string | null,
    desiredRevision: string | null,
    failure: CloudMcpFailure,
  ): void {
    this.update(workspace.id, directory, desiredRevision, () => {
      const now = Date.now();
      return { state: "failed", failure, updatedAt: now, lastAttemptAt: now };
    });
  }

  /** Marks a record as outdated after an engine was replaced, as the new one may lack the entry. */
  markWorkspaceStale(workspace: Workspace, directory: string | null): void {
    // Takes the revision from the record itself, so the comparison in `update` succeeds whatever
    // is recorded. Without a record nothing happens.
    const revision = this.#entries.get(this.key(workspace.id, directory))?.desiredRevision ?? null;
    this.update(workspace.id, directory, revision, () => ({
      state: "stale",
      updatedAt: Date.now(),
      appliedRevision: undefined,
      appliedAt: undefined,
    }));
  }

  clear(): void {
    this.#entries.clear();
  }

  key(workspaceId: string, directory: string | null): string {
    // The NUL character keeps the two parts apart. Simply joined, "a" with "b/c" and "ab" with
    // "/c" would share a record.
    return `${workspaceId}\0${directory ?? ""}`;
  }

  /**
   * The one place where marks are checked against the recorded revision. It never creates a
   * record. A member that `change` returns as undefined overwrites the old value, which is how
   * failures and applied revisions are erased.
   */
  update(
    workspaceId: string,
    directory: string | null,
    desiredRevision: string | null,
    change: (entry: CloudMcpDeliveryEntry) => Partial<CloudMcpDeliveryEntry>,
  ): void {
    const key = this.key(workspaceId, directory);
    const entry = this.#entries.get(key);
    if (entry && entry.desiredRevision === desiredRevision)
      this.#entries.set(key, { ...entry, ...change(entry) });
  }

  /**
   * Turns absent values into null, but leaves `failure` out altogether if there is none.
   */
  entrySnapshot(entry: CloudMcpDeliveryEntry): CloudMcpDeliverySnapshot {
    return {
      state: entry.state,
      desiredRevision: entry.desiredRevision,
      appliedRevision: entry.appliedRevision ?? null,
      updatedAt: entry.updatedAt,
      appliedAt: entry.appliedAt ?? null,
      lastAttemptAt: entry.lastAttemptAt ?? null,
      trigger: entry.trigger,
      ...(entry.failure && { failure: entry.failure }),
    };
  }
}

/**
 * Shared by the whole process, so a mark set through one importer is seen by the others.
 */
export const cloudMcpDeliveryState = new CloudMcpDeliveryStateStore();

export function markTidewellCloudMcpStale(workspace: Workspace, directory: string | null): void {
  cloudMcpDeliveryState.markWorkspaceStale(workspace, directory);
}

/**
 * Stands below the class that uses it. This works because `snapshot` reads it only when called,
 * and creating the store above does not.
 */
const NOTHING_DESIRED: CloudMcpDeliverySnapshot = {
  state: "not_desired",
  desiredRevision: null,
  appliedRevision: null,
  updatedAt: null,
  appliedAt: null,
  lastAttemptAt: null,
};
