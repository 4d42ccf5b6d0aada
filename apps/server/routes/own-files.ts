// Hears from the engine's plugin which files for the engine the agent has made, and tells it whether the person has
// agreed to the instructions that lie in a folder.
import { liesWithin } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import * as z from "zod";
import { folderLook } from "../engine/calls/folder-gate.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { resolveOpencodeDirectory } from "../platform/model/engine-directory.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import { workspaceHolding } from "../platform/model/workspace-lookup.ts";
import type { AddRoute } from "./route.ts";

const change = z.object({ path: z.string(), before: z.string().optional(), after: z.string() });
const body = z.object({ directory: z.string(), changes: z.array(change) });

/** Examines the folder again, so that the person is asked about instructions to which they haven't agreed yet. */
async function askAbout(config: ServerConfig, directory: string): Promise<void> {
  const workspace = await workspaceHolding(config, directory);
  if (workspace) await folderLook.get(config)?.(resolveOpencodeDirectory(workspace) ?? workspace.path, true);
}

export function registerOwnFileRoutes(route: AddRoute): void {
  route("POST /experimental/own-files", { writes: false, body }, async ({ actor, config, body }) => {
    // A client's writes are decided on by the host, and noted where they are made.
    if (!actor?.isAgent) throw new ApiError(403, "forbidden", "Only the agent's own files are noted here");
    const workspace = await workspaceHolding(config, body.directory);
    const changes = body.changes.filter(({ path }) => workspace && liesWithin(workspace.path, path));
    if (workspace) await config.folderGuard?.noteOwn(workspace.path, changes);
    return jsonResponse({ ok: true });
  });

  route("GET /experimental/instructions", async ({ config, url }) => {
    const texts = url.searchParams.getAll("path");
    const answers = await Promise.all(texts.map((text) => config.folderGuard?.isAgreed(text) ?? true));
    const agreed = texts.filter((_, index) => answers[index]);
    const directory = url.searchParams.get("directory");
    if (directory && agreed.length < texts.length) askAbout(config, directory).catch(() => {});
    return jsonResponse({ agreed });
  });
}
