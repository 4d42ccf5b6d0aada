// Lists what has happened in a workspace: the audit trail of its writes, and the changes that the engine has to read
// again.
import { hasClientScope } from "../core/auth.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import { type AuditEntry, readAuditEntries } from "../workspace/changes/audit.ts";
import type { AddRoute } from "./route.ts";
import { shownTo } from "./viewer-redaction.ts";

const DEFAULT_ENTRIES = 50;
const MOST_ENTRIES = 200;

export function registerWorkspaceHistoryRoutes(route: AddRoute): void {
  route("GET /workspace/:id/audit", async (context) => {
    const { workspace, url } = context;
    const limit = entryLimit(url.searchParams.get("limit"));
    const items = await readAuditEntries(workspace.path, workspace.id, limit);
    return jsonResponse({
      items: hasClientScope(context, "collaborator") ? items : items.map(withoutTokenHash),
    });
  });

  const rule = { workspace: resolveWorkspaceWithoutBootstrap };
  // Remove credentials: a plugin is named by its address, which may contain a login.
  route("GET /workspace/:id/events", rule, (context) =>
    jsonResponse({ items: shownTo(context, context.reloadEvents.list(context.workspace.id)) }),
  );
}

function withoutTokenHash({ actor, ...entry }: AuditEntry) {
  const { tokenHash: _tokenHash, ...shown } = actor;
  return { ...entry, actor: shown };
}

function entryLimit(text: string | null): number {
  const limit = text ? Number(text) : DEFAULT_ENTRIES;
  return Number.isFinite(limit) && limit > 0 ? Math.min(limit, MOST_ENTRIES) : DEFAULT_ENTRIES;
}
