// Clients list, add and remove the engine plugins that workspaces run with.

import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { asText, ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { tidewellConfigPath } from "../workspace/records/files.ts";
import { addPlugin, listPlugins, normalizePluginSpec, removePlugin } from "../workspace/resources/plugins.ts";
import { resolveWorkspace } from "./resolve.ts";
import { shownTo } from "./viewer-redaction.ts";
import { beginWrite, recordWrite, requireApproval } from "./write-pattern.ts";

const CHANGES = {
  add: { apply: addPlugin, action: "plugins.add", present: "Add plugin", past: "Added", result: "added" },
  remove: {
    apply: removePlugin,
    action: "plugins.remove",
    present: "Remove plugin",
    past: "Removed",
    result: "removed",
  },
} as const;

export function registerPluginRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/workspace/:id/plugins", "client", async (context) => {
    const { config, params, url } = context;
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const includeGlobal = url.searchParams.get("includeGlobal") === "true";
    return jsonResponse(shownTo(context, await listPlugins(config, workspace.path, includeGlobal)));
  });

  addRoute(routes, "POST", "/workspace/:id/plugins", "client", (context) =>
    changePlugins(context, "add", async () => {
      const { spec } = ensurePlainObject(await readJsonBody(context.request));
      return asText(spec);
    }),
  );

  addRoute(routes, "DELETE", "/workspace/:id/plugins/:name", "client", (context) =>
    changePlugins(context, "remove", async () => context.params.name ?? ""),
  );
}

async function changePlugins(
  context: RouteContext,
  kind: keyof typeof CHANGES,
  readSpec: () => Promise<string>,
): Promise<Response> {
  const { apply, action, present, past, result } = CHANGES[kind];
  const workspace = await beginWrite(context);
  const spec = await readSpec();
  const name = normalizePluginSpec(spec);
  const target = tidewellConfigPath(workspace.path);
  const summary = `${present} ${spec}`;
  await requireApproval(context, { workspaceId: workspace.id, action, summary, paths: [target] });

  const changed = await apply(context.config, spec);
  await recordWrite(context, workspace, {
    action,
    target,
    summary: `${past} ${spec}`,
    ...(changed && { reload: { reason: "plugins", trigger: { type: "plugin", name, action: result } } }),
  });
  return jsonResponse(await listPlugins(context.config, workspace.path, false));
}
