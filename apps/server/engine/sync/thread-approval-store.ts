// Stores what a user has allowed "always", separately for each thread. These approvals outlive engines and servers.

import { isRecord, parseJsonOrNothing, textsIn } from "@tidewell/base/values.ts";
import { matchesPermissionPattern } from "@tidewell/base/wildcard.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";

/**
 * One "always" answer. A request is covered when each of its texts matches a pattern or equals one
 * of `texts`.
 */
export interface ThreadApprovalGrant {
  permission: string;
  /** In the engine's wildcard form. */
  patterns: string[];
  /** Texts that no pattern covers. A star in them stands only for itself. */
  texts?: string[];
}

const store = createWorkspaceKvStore<ThreadApprovalGrant[]>({
  tableName: "thread_approvals",
  valueColumn: "grants_json",
  parse: parseGrants,
  serialize: (grants) => JSON.stringify(grants),
});

/**
 * Different texts may be covered by different entries. With patterns ["rm *"] and texts ["CI=1 rm
 * x"], a request for both "rm y" and "CI=1 rm x" passes, while adding "ls" makes it fail.
 */
export function grantCovers(
  grant: ThreadApprovalGrant,
  permission: string,
  patterns: readonly string[],
): boolean {
  // `every` is true for an empty list, so without this check a request that names no pattern would
  // be covered by any grant of the same permission.
  if (grant.permission !== permission || patterns.length === 0) return false;
  return patterns.every(
    (text) =>
      grant.texts?.includes(text) ||
      grant.patterns.some((pattern) => matchesPermissionPattern(text, pattern)),
  );
}

export async function rememberThreadApproval(
  config: ServerConfig,
  workspaceId: string,
  sessionId: string,
  grant: ThreadApprovalGrant,
): Promise<void> {
  const id = rowId(workspaceId, sessionId);
  // The list is read and extended within one transaction, so the new grant is added to the row as
  // it stands there. A known grant causes no write.
  await store.transact(config, (table) => {
    const grants = table.getRow(id)?.value ?? [];
    if (!grants.some((known) => isSameGrant(known, grant))) table.set(id, [...grants, grant]);
  });
}

export async function forgetThreadApprovals(
  config: ServerConfig,
  workspaceId: string,
  sessionId: string,
): Promise<void> {
  const id = rowId(workspaceId, sessionId);
  // The row stays, with an empty list. A thread that has no row gets none.
  if (await store.has(config, id)) await store.set(config, id, []);
}

/** Forgets what was always allowed in all conversations of a workspace, or of all workspaces. */
export async function forgetAllApprovals(config: ServerConfig, workspaceId?: string): Promise<void> {
  // For "ws", the id `["ws",""]` loses its last two characters and becomes `["ws","`. The closing
  // quote and comma keep "ws" from also matching "ws2". Without a workspace the start is empty,
  // which every id has.
  const start = workspaceId === undefined ? "" : rowId(workspaceId, "").slice(0, -2);
  await store.transact(config, (table) => {
    for (const id of table.workspaceIds()) if (id.startsWith(start)) table.set(id, []);
  });
}

export async function listThreadApprovals(
  config: ServerConfig,
  workspaceId: string,
  sessionId: string,
): Promise<ThreadApprovalGrant[]> {
  return (await store.get(config, rowId(workspaceId, sessionId))) ?? [];
}

function rowId(workspaceId: string, sessionId: string): string {
  // JSON quoting keeps the two ids apart whatever characters they hold. `forgetAllApprovals`
  // relies on this exact form for its prefix.
  return JSON.stringify([workspaceId, sessionId]);
}

function isSameGrant(a: ThreadApprovalGrant, b: ThreadApprovalGrant): boolean {
  // Picking the fields in a fixed order makes the key order of the objects irrelevant. The order
  // of the patterns still counts, and missing `texts` become null, which differs from an empty
  // list.
  const [one, other] = [a, b].map(({ permission, patterns, texts }) => [permission, patterns, texts]);
  return JSON.stringify(one) === JSON.stringify(other);
}

function parseGrants(text: string): ThreadApprovalGrant[] {
  const stored = parseJsonOrNothing(text);
  if (!Array.isArray(stored)) return [];
  // An entry of the wrong shape is dropped alone, and the other grants of the row survive.
  return stored.flatMap((grant: unknown) => {
    if (!isRecord(grant) || typeof grant.permission !== "string" || !Array.isArray(grant.patterns)) return [];
    const { permission, patterns, texts } = grant;
    return [
      { permission, patterns: textsIn(patterns), ...(texts !== undefined && { texts: textsIn(texts) }) },
    ];
  });
}
