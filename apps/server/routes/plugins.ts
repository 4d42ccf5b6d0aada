// Lets clients list, add and remove the engine plugins of a workspace.
import * as z from "zod";
import { jsonResponse } from "../platform/http/http.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { addPlugin, listPlugins, normalizePluginSpec, removePlugin } from "../workspace/resources/plugins.ts";
import { clientWrite, type WriteContext } from "./client-write.ts";
import { type AddRoute, looseText } from "./route.ts";
import { shownTo } from "./viewer-redaction.ts";

/**
 * Holds all that differs between adding and removing, so that changePlugins needs no branches. The
 * result is the action named in the reload trigger.
 */
const CHANGES = {
  add: { apply: addPlugin, present: "Add", past: "Added", result: "added" },
  remove: { apply: removePlugin, present: "Remove", past: "Removed", result: "removed" },
} as const;

export function registerPluginRoutes(route: AddRoute): void {
  route("GET /workspace/:id/plugins", async (context) => {
    const { config, workspace, url } = context;
    // Only the exact text "true" includes the global plugins; "1" or an empty value doesn't.
    const includeGlobal = url.searchParams.get("includeGlobal") === "true";
    return jsonResponse(shownTo(context, await listPlugins(config, workspace.path, includeGlobal)));
  });

  route("POST /workspace/:id/plugins", { body: z.object({ spec: looseText }) }, (context) =>
    changePlugins(context, "add", context.body.spec),
  );

  route("DELETE /workspace/:id/plugins/:name", (context) =>
    changePlugins(context, "remove", context.params.name),
  );
}

/**
 * Serves both routes. With "remove" and the spec "x", the action is "plugins.remove", the question
 * "Remove plugin x" and the later summary "Removed x".
 */
function changePlugins(context: WriteContext, kind: keyof typeof CHANGES, spec: string): Promise<Response> {
  const { config, workspace } = context;
  const { apply, present, past, result } = CHANGES[kind];
  // The normalized name is for the question's details and the trigger, while apply gets the spec
  // as it was sent. It is worked out first, so a spec that makes it throw fails before anyone is
  // asked.
  const name = normalizePluginSpec(spec);
  return clientWrite(context, {
    action: `plugins.${kind}`,
    target: tidewellConfigPath(workspace.path),
    ask: { summary: `${present} plugin ${spec}`, details: name },
    async act() {
      const changed = await apply(config, spec);
      const trigger = { type: "plugin", name, action: result } as const;
      // If nothing changed, reload is false and no trigger is passed on.
      return {
        summary: `${past} ${spec}`,
        reload: changed && { reason: "plugins", trigger },
        answer: () => listPlugins(config, workspace.path, false),
      };
    },
  });
}
