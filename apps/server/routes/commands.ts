// Lets clients list, write and delete a workspace's slash commands.
import { dirname } from "node:path";
import { asText } from "@tidewell/base/values.ts";
import * as z from "zod";
import { requireHost } from "../core/auth.ts";
import type { RouteContext } from "../core/route-table.ts";
import { jsonResponse } from "../platform/http/http.ts";
import type { ReloadTrigger, ServerConfig } from "../platform/model/types.ts";
import { beginningOf } from "../workspace/changes/approval-details.ts";
import { entryPlaces } from "../workspace/files/real-place.ts";
import {
  type CommandScope,
  commandFilePath,
  commandText,
  deleteCommand,
  listCommands,
  upsertCommand,
} from "../workspace/resources/commands.ts";
import { sanitizeCommandName } from "../workspace/resources/validators.ts";
import { clientWrite, type ReloadNotice } from "./client-write.ts";
import { resolveWorkspace, settleNewFiles } from "./resolve.ts";
import { type AddRoute, looseText } from "./route.ts";

/**
 * Registers the routes that list, write and delete slash commands, with the schema for a posted
 * one. Listing covers the workspace's commands or, for the host, the global ones. Writing and
 * deleting work out the file's path and the details of the question first, then leave the change
 * to the act of clientWrite. That act returns a reload notice with the sanitized name, and a push
 * that calls settleNewFiles.
 */
const optional = z
  .unknown()
  .optional()
  .transform((value) => asText(value || undefined) || undefined);
/**
 * The optional texts turn null, false, 0 and empty text into undefined. A subtask that isn't a
 * boolean is dropped as well, instead of failing the whole body.
 */
const command = z.object({
  name: looseText,
  template: looseText,
  description: optional,
  agent: optional,
  model: optional,
  subtask: z.boolean().optional().catch(undefined),
});

export function registerCommandRoutes(route: AddRoute): void {
  route("GET /workspace/:id/commands", { workspace: listedWorkspace }, async ({ config, workspace, url }) => {
    // Repairing may write, so it's turned off on a read-only server.
    const items = await listCommands(workspace.path, listedScope(url), { repair: !config.readOnly });
    return jsonResponse({ items });
  });

  route("POST /workspace/:id/commands", { body: command }, async (context) => {
    const { config, workspace, body } = context;
    const { name } = body;
    const target = await commandFilePath(workspace.path, name);
    return clientWrite(context, {
      action: "commands.upsert",
      target,
      ask: { summary: `Upsert command ${name}`, details: await commandText(target, body) },
      async act() {
        // The notice uses the path that the write returns, not the target worked out for the
        // question.
        const path = await upsertCommand(workspace.path, body);
        return {
          summary: `Upserted command ${name}`,
          reload: reload(name, "updated", path),
          push: () => settleNewFiles(config, workspace.id),
          // Lists again after the write, so the answer holds the new command beside the others.
          answer: async () => ({ items: await listCommands(workspace.path, "workspace") }),
        };
      },
    });
  });

  route("DELETE /workspace/:id/commands/:name", async (context) => {
    const { config, workspace, params } = context;
    const { name } = params;
    const path = await commandFilePath(workspace.path, name);
    const commands = await listCommands(workspace.path, "workspace");
    // The names are compared in sanitized form. If none matches, the question is still asked, with
    // empty details.
    const known = commands.find((one) => one.name === sanitizeCommandName(name));
    return clientWrite(context, {
      action: "commands.delete",
      target: dirname(path),
      ask: {
        summary: `Delete command ${name}`,
        details: beginningOf(known?.template ?? ""),
        // The target above is the folder, while this names the file itself.
        paths: () => entryPlaces(workspace.path, [path]),
      },
      async act() {
        await deleteCommand(workspace.path, name);
        return {
          summary: `Deleted command ${name}`,
          files: [],
          reload: reload(name, "removed", path),
          push: () => settleNewFiles(config, workspace.id),
        };
      },
    });
  });
}

/**
 * A missing or unknown scope means the workspace, so only the exact word "global" leads to the
 * host check.
 */
function listedScope({ searchParams }: URL): CommandScope {
  return searchParams.get("scope") === "global" ? "global" : "workspace";
}

/** Finds the workspace. Only the host may list the user's own commands. */
async function listedWorkspace(config: ServerConfig, id: string, { request, tokens, url }: RouteContext) {
  // This runs while the route's workspace is resolved, before the handler. Both use listedScope,
  // so the scope that is checked is the scope that is listed.
  if (listedScope(url) === "global") await requireHost(request, config, tokens);
  return resolveWorkspace(config, id);
}

function reload(name: string, action: ReloadTrigger["action"], path: string): ReloadNotice {
  return { reason: "commands", trigger: { type: "command", name: sanitizeCommandName(name), action, path } };
}
