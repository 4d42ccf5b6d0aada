// Clients sort a workspace's conversations into groups and follow each other's changes.

import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject, nonBlank } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import { resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import {
  addGroup,
  assignSession,
  parseSessionGroup,
  parseSessionGroupState,
  readSessionGroupState,
  removeGroup,
  SessionGroupEventStore,
  type SessionGroupState,
  updateSessionGroupState,
} from "../workspace/records/session-groups.ts";
import { beginWrite } from "./write-pattern.ts";

const EVENT_CAPACITY = 500;

interface Change {
  action: string;
  fields: Record<string, unknown>;
  apply: (state: SessionGroupState) => SessionGroupState;
}

export function registerSessionGroupRoutes(routes: Route[]): void {
  const events = new SessionGroupEventStore(EVENT_CAPACITY);

  const change = async (
    context: RouteContext,
    workspace: WorkspaceInfo,
    { action, fields, apply }: Change,
  ) => {
    const record = await updateSessionGroupState(context.config, workspace.id, apply);
    events.record(workspace.id, action, fields);
    return jsonResponse(record);
  };

  addRoute(routes, "GET", "/workspace/:id/session-groups", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspaceWithoutBootstrap(config, params.id ?? "");
    return jsonResponse(await readSessionGroupState(config, workspace.id));
  });

  addRoute(routes, "PUT", "/workspace/:id/session-groups", "client", async (context) => {
    const workspace = await beginWrite(context);
    const state = parseSessionGroupState(ensurePlainObject(await readJsonBody(context.request)).state);
    return change(context, workspace, { action: "imported", fields: {}, apply: () => state });
  });

  addRoute(routes, "POST", "/workspace/:id/session-groups", "client", async (context) => {
    const workspace = await beginWrite(context);
    const group = parseSessionGroup(await readJsonBody(context.request));
    const apply = (state: SessionGroupState) => addGroup(state, group);
    return change(context, workspace, { action: "created", fields: { groupId: group.id }, apply });
  });

  addRoute(
    routes,
    "PATCH",
    "/workspace/:id/session-groups/assignments/:sessionId",
    "client",
    async (context) => {
      const workspace = await beginWrite(context);
      const sessionId = context.params.sessionId ?? "";
      const groupId = nonBlank(ensurePlainObject(await readJsonBody(context.request)).groupId);
      if (!groupId) throw new ApiError(400, "invalid_payload", "groupId is required");
      const apply = (state: SessionGroupState) => assignSession(state, sessionId, groupId);
      return change(context, workspace, { action: "assigned", fields: { groupId, sessionId }, apply });
    },
  );

  addRoute(routes, "DELETE", "/workspace/:id/session-groups/:groupId", "client", async (context) => {
    const workspace = await beginWrite(context);
    const groupId = context.params.groupId ?? "";
    const destinationGroupId = nonBlank(context.url.searchParams.get("destinationGroupId"));
    const apply = (state: SessionGroupState) => removeGroup(state, groupId, destinationGroupId);
    return change(context, workspace, { action: "deleted", fields: { groupId, destinationGroupId }, apply });
  });

  addRoute(
    routes,
    "GET",
    "/workspace/:id/session-groups/events",
    "client",
    async ({ config, params, url }) => {
      const workspace = await resolveWorkspaceWithoutBootstrap(config, params.id ?? "");
      return jsonResponse({ items: events.list(workspace.id, Number(url.searchParams.get("after")) || 0) });
    },
  );
}
