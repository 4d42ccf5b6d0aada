// The server's link to the organisation's cloud: its switch, and what the cloud offers the agent.
import { addRoute, type Route } from "../core/route-table.ts";
import {
  readTideWellAutomationCatalog,
  renderTideWellAutomationInstruction,
} from "../organisation/cloud/catalogs/automation-catalog.ts";
import {
  readTideWellConnectSkillCatalog,
  renderTideWellConnectSkillInstruction,
} from "../organisation/cloud/catalogs/skill-catalog.ts";
import { type ConnectSnapshotOptions, getConnectSnapshot } from "../organisation/cloud/connect-snapshot.ts";
import { writeConnectState } from "../organisation/cloud/entry/connect-state.ts";
import { ApiError } from "../platform/base/errors.ts";
import { isRecord, type JsonRecord, nonBlank } from "../platform/base/util.ts";
import { ensureWritable, jsonResponse, readJsonBody } from "../platform/http/http.ts";
import type { ServerServices } from "./services.ts";

export function registerConnectRoutes(routes: Route[], { config }: ServerServices): void {
  const snapshot = async (options: ConnectSnapshotOptions = {}) =>
    connectAnswer({ ...(await getConnectSnapshot(config, options)) });

  addRoute(routes, "GET", "/experimental/connect/state", "client", ({ url }) =>
    snapshot(snapshotOptions(url.searchParams)),
  );

  addRoute(routes, "GET", "/experimental/connect/skills", "client", async () => {
    const skills = await readTideWellConnectSkillCatalog(config);
    return connectAnswer({ skills, instruction: renderTideWellConnectSkillInstruction(skills) });
  });

  addRoute(routes, "GET", "/experimental/connect/automations", "client", async () => {
    const index = await readTideWellAutomationCatalog(config);
    return connectAnswer({ index, instruction: renderTideWellAutomationInstruction(index) });
  });

  addRoute(routes, "PUT", "/experimental/connect/state", "host", async ({ request }) => {
    ensureWritable(config);
    const body = await readJsonBody(request);
    if (!isRecord(body) || typeof body.connectEnabled !== "boolean" || Object.keys(body).length !== 1) {
      throw new ApiError(400, "invalid_payload", "connectEnabled must be a boolean");
    }
    await writeConnectState(config, { connectEnabled: body.connectEnabled });
    return snapshot();
  });
}

function connectAnswer(body: JsonRecord): Response {
  return jsonResponse({ ok: true, schemaVersion: 1, ...body });
}

function snapshotOptions(query: URLSearchParams): ConnectSnapshotOptions {
  const text = (...names: string[]) => names.map((name) => nonBlank(query.get(name))).find(Boolean);
  const provider = text("provider");
  const model = text("model");
  return {
    workspaceId: text("workspaceId", "workspace"),
    directory: text("directory", "worktree"),
    ...(provider && model && { providerModel: { provider, model } }),
  };
}
