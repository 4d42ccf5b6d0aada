// Stores named groups into which clients sort a workspace's conversations.
import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord, nonBlank } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";

export interface SessionGroup {
  id: string;
  label: string;
}

export interface SessionGroupState {
  /** The groups in the order in which they are shown. */
  groups: SessionGroup[];
  /** The group's id for each session's id. */
  assignments: Record<string, string>;
}

/**
 * `state` is filled in even when nothing is stored, so callers need no case for a new workspace.
 */
export interface SessionGroupRecord {
  state: SessionGroupState;
  /**
   * Epoch milliseconds of the last write, or null while the workspace has no row.
   */
  updatedAt: number | null;
}

const store = createWorkspaceKvStore<SessionGroupState>({
  tableName: "session_group_states",
  valueColumn: "state_json",
  extraColumns: {
    schemaVersion: { name: "schema_version", definition: "INTEGER NOT NULL DEFAULT 1", value: 1 },
  },
  parse: (text) => {
    try {
      return parseSessionGroupState(JSON.parse(text));
    } catch {
      // A stored text that isn't JSON or fails the shape check reads as no groups at all, so the
      // parser's 400 error doesn't leave this callback.
      return emptyState();
    }
  },
  serialize: (state) => JSON.stringify(state),
});

export async function readSessionGroupState(
  config: ServerConfig,
  workspaceId: string,
): Promise<SessionGroupRecord> {
  const row = await store.getRow(config, workspaceId);
  return row ? { state: row.value, updatedAt: row.updatedAt } : { state: emptyState(), updatedAt: null };
}

/** Reads, changes and writes in one step, so that no client's change is lost. */
export async function updateSessionGroupState(
  config: ServerConfig,
  workspaceId: string,
  change: (state: SessionGroupState) => SessionGroupState,
): Promise<SessionGroupRecord> {
  return store.transact(config, (table) => {
    // `change` runs inside the transaction, on the state just read there. If it throws, as
    // `assignSession` does for an unknown group, `set` isn't reached.
    const state = change(table.getRow(workspaceId)?.value ?? emptyState());
    const updatedAt = Date.now();
    table.set(workspaceId, state, updatedAt);
    return { state, updatedAt };
  });
}

/** Removes a deleted conversation from its group. */
export async function unassignSession(
  config: ServerConfig,
  workspaceId: string,
  sessionId: string,
): Promise<void> {
  const { state } = await readSessionGroupState(config, workspaceId);
  // Leaves early so that a conversation without a group causes no write and no new `updatedAt`.
  // `Object.hasOwn` ignores inherited names such as "constructor".
  if (!Object.hasOwn(state.assignments, sessionId)) return;
  // Filters the state that the transaction reads, not the one read above, which may be out of date
  // by now.
  await updateSessionGroupState(config, workspaceId, ({ groups, assignments }) => ({
    groups,
    assignments: Object.fromEntries(Object.entries(assignments).filter(([id]) => id !== sessionId)),
  }));
}

/**
 * Builds the state anew from checked values, so fields other than these are dropped. One bad group
 * or assignment fails the whole call.
 */
export function parseSessionGroupState(value: unknown): SessionGroupState {
  if (!isRecord(value) || !Array.isArray(value.groups) || !isRecord(value.assignments)) {
    throw new ApiError(400, "invalid_payload", "state must hold groups and assignments");
  }
  const groups = value.groups.map(parseSessionGroup);
  const assignments = Object.entries(value.assignments).map(([sessionId, groupId]) => {
    if (typeof groupId !== "string")
      throw new ApiError(400, "invalid_payload", "assignments must name groups");
    return [sessionId, groupId] as const;
  });
  return { groups, assignments: Object.fromEntries(assignments) };
}

export function parseSessionGroup(value: unknown): SessionGroup {
  const id = isRecord(value) ? nonBlank(value.id) : undefined;
  const label = isRecord(value) ? nonBlank(value.label) : undefined;
  if (!id || !label) throw new ApiError(400, "invalid_payload", "A group needs an id and a label");
  return { id, label };
}

export function addGroup(state: SessionGroupState, group: SessionGroup): SessionGroupState {
  if (state.groups.some(({ id }) => id === group.id)) {
    throw new ApiError(409, "session_group_exists", "A group with this id exists");
  }
  return { ...state, groups: [...state.groups, group] };
}

export function assignSession(
  state: SessionGroupState,
  sessionId: string,
  groupId: string,
): SessionGroupState {
  requireGroup(state, groupId);
  // A session has one group at most: with { s1: "a" }, assigning s1 to "b" gives { s1: "b" }.
  const assignments = new Map(Object.entries(state.assignments)).set(sessionId, groupId);
  return { ...state, assignments: Object.fromEntries(assignments) };
}

/** Removes a group. Its sessions move to the destination; without one, they belong to no group. */
export function removeGroup(
  state: SessionGroupState,
  groupId: string,
  destinationGroupId?: string,
): SessionGroupState {
  requireGroup(state, groupId);
  const groups = state.groups.filter(({ id }) => id !== groupId);
  // Checks the groups that remain, so a destination equal to the removed group fails with 404
  // before anything moves.
  if (destinationGroupId) requireGroup({ ...state, groups }, destinationGroupId);
  // Take { s1: "a", s2: "b" } and remove "a". With the destination "b", both sessions end in "b";
  // without one, the empty list drops s1 and { s2: "b" } is left.
  const assignments = Object.entries(state.assignments).flatMap(([sessionId, assigned]) => {
    if (assigned !== groupId) return [[sessionId, assigned]];
    return destinationGroupId ? [[sessionId, destinationGroupId]] : [];
  });
  return { groups, assignments: Object.fromEntries(assignments) };
}

function requireGroup(state: SessionGroupState, groupId: string): void {
  if (state.groups.some(({ id }) => id === groupId)) return;
  throw new ApiError(404, "session_group_not_found", "Session group not found");
}

/**
 * Makes new objects for each call, so that no two workspaces share one.
 */
function emptyState(): SessionGroupState {
  return { groups: [], assignments: {} };
}

export interface SessionGroupEvent {
  seq: number;
  action: string;
  [field: string]: unknown;
}

/** Keeps the newest changes of each workspace. A busy workspace never pushes out those of a quiet one. */
export class SessionGroupEventStore {
  readonly #capacity: number;
  /**
   * `cursor` is the number of the last event, kept apart from the list. With a capacity of 2, the
   * third event leaves 2 and 3 in the list and the cursor at 3. All this is in memory, so a new
   * store counts from 1 again.
   */
  readonly #workspaces = new Map<string, { cursor: number; events: SessionGroupEvent[] }>();

  constructor(capacity: number) {
    this.#capacity = capacity;
  }

  record(workspaceId: string, action: string, fields: Record<string, unknown> = {}): SessionGroupEvent {
    const { cursor, events } = this.#workspaces.get(workspaceId) ?? { cursor: 0, events: [] };
    // `fields` must bring no `seq` or `action`: what is spread last wins, and the cursor is taken
    // from the event.
    const event = { seq: cursor + 1, action, ...fields };
    this.#workspaces.set(workspaceId, {
      cursor: event.seq,
      events: [...events, event].slice(-this.#capacity),
    });
    return event;
  }

  /**
   * Numbers start at 1, so the default of 0 returns everything still held. If the first `seq`
   * returned is greater than `after` + 1, events in between have been dropped.
   */
  list(workspaceId: string, after = 0): SessionGroupEvent[] {
    return (this.#workspaces.get(workspaceId)?.events ?? []).filter(({ seq }) => seq > after);
  }

  cursor(workspaceId: string): number {
    return this.#workspaces.get(workspaceId)?.cursor ?? 0;
  }
}
