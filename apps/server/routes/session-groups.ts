// Lets clients sort a workspace's conversations into groups, and follow each other's changes.

import { nonBlank } from "@tidewell/base/values.ts";
import * as z from "zod";
import { jsonResponse } from "../platform/http/http.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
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
import { type AddRoute, anyValue, requiredText } from "./route.ts";

const EVENT_CAPACITY = 500;

const READ = { workspace: resolveWorkspaceWithoutBootstrap };

export function registerSessionGroupRoutes(route: AddRoute): void {
  const events = new SessionGroupEventStore(EVENT_CAPACITY);

  const change = async (
    { config, workspace }: { config: ServerConfig; workspace: WorkspaceInfo },
    action: string,
    fields: Record<string, unknown>,
    apply: (state: SessionGroupState) => SessionGroupState,
  ) => {
    const record = await updateSessionGroupState(config, workspace.id, apply);
    events.record(workspace.id, action, fields);
    return jsonResponse(record);
  };

  route("GET /workspace/:id/session-groups", READ, async ({ config, workspace }) =>
    jsonResponse(await readSessionGroupState(config, workspace.id)),
  );

  const whole = z.object({ state: anyValue });
  route("PUT /workspace/:id/session-groups", { body: whole }, (context) => {
    const state = parseSessionGroupState(context.body.state);
    return change(context, "imported", {}, () => state);
  });

  const group = z.object({ id: anyValue, label: anyValue });
  route("POST /workspace/:id/session-groups", { body: group }, (context) => {
    const added = parseSessionGroup(context.body);
    return change(context, "created", { groupId: added.id }, (state) => addGroup(state, added));
  });

  const assignment = z.object({ groupId: requiredText("groupId is required") });
  route(
    "PATCH /workspace/:id/session-groups/assignments/:sessionId",
    { body: assignment },
    ({ params: { sessionId }, body: { groupId }, ...context }) =>
      change(context, "assigned", { groupId, sessionId }, (state) =>
        assignSession(state, sessionId, groupId),
      ),
  );

  route("DELETE /workspace/:id/session-groups/:groupId", (context) => {
    const { groupId } = context.params;
    const destinationGroupId = nonBlank(context.url.searchParams.get("destinationGroupId"));
    return change(context, "deleted", { groupId, destinationGroupId }, (state) =>
      removeGroup(state, groupId, destinationGroupId),
    );
  });

  route("GET /workspace/:id/session-groups/events", READ, ({ workspace, url }) =>
    jsonResponse({ items: events.list(workspace.id, Number(url.searchParams.get("after")) || 0) }),
  );
}
