// Clients list, write and delete a workspace's slash commands.
import { dirname } from "node:path";
import { requireHost } from "../core/auth.ts";
import { addRoute, type Route } from "../core/route-table.ts";
import { asText, ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import {
  commandFilePath,
  deleteCommand,
  listCommands,
  upsertCommand,
} from "../workspace/resources/commands.ts";
import { sanitizeCommandName } from "../workspace/resources/validators.ts";
import { resolveWorkspace } from "./resolve.ts";
import { beginWrite, recordWrite, requireFileApproval } from "./write-pattern.ts";

export function registerCommandRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/workspace/:id/commands", "client", async (context) => {
    const { config, params, request, tokens, url } = context;
    const scope = url.searchParams.get("scope") === "global" ? "global" : "workspace";
    // Clients do not see the user's own commands.
    if (scope === "global") await requireHost(request, config, tokens);
    const workspace = await resolveWorkspace(config, params.id ?? "");
    return jsonResponse({ items: await listCommands(workspace.path, scope, { repair: !config.readOnly }) });
  });

  addRoute(routes, "POST", "/workspace/:id/commands", "client", async (context) => {
    const workspace = await beginWrite(context);
    const body = ensurePlainObject(await readJsonBody(context.request));
    const name = asText(body.name);
    const action = "commands.upsert";
    await requireFileApproval(context, workspace, {
      action,
      summary: `Upsert command ${name}`,
      path: await commandFilePath(workspace.path, name),
    });

    const path = await upsertCommand(workspace.path, {
      name,
      template: asText(body.template),
      description: optionalText(body.description),
      agent: optionalText(body.agent),
      model: optionalText(body.model),
      ...(typeof body.subtask === "boolean" && { subtask: body.subtask }),
    });
    await recordWrite(context, workspace, {
      action,
      target: path,
      summary: `Upserted command ${name}`,
      reload: {
        reason: "commands",
        trigger: { type: "command", name: sanitizeCommandName(name), action: "updated", path },
      },
    });
    return jsonResponse({ items: await listCommands(workspace.path, "workspace") });
  });

  addRoute(routes, "DELETE", "/workspace/:id/commands/:name", "client", async (context) => {
    const workspace = await beginWrite(context);
    const name = context.params.name ?? "";
    const path = await commandFilePath(workspace.path, name);
    const action = "commands.delete";
    const summary = `Delete command ${name}`;
    await requireFileApproval(context, workspace, { action, summary, path, removal: true });

    await deleteCommand(workspace.path, name);
    await recordWrite(context, workspace, {
      action,
      target: dirname(path),
      summary: `Deleted command ${name}`,
      reload: {
        reason: "commands",
        trigger: { type: "command", name: sanitizeCommandName(name), action: "removed", path },
      },
    });
    return jsonResponse({ ok: true });
  });
}

function optionalText(value: unknown): string | undefined {
  return asText(value || undefined) || undefined;
}
