// Serves the server's link to the organisation's cloud: its switch, and the cloud's offers to the agent.

import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import * as z from "zod";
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
import { jsonResponse } from "../platform/http/http.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

export function registerConnectRoutes(route: AddRoute, { config }: ServerServices): void {
  // Both state routes answer through this helper, so a client gets the same shape after switching
  // as after reading. The PUT route passes no options, so its answer isn't tied to a workspace,
  // directory or model.
  const snapshot = async (options: ConnectSnapshotOptions = {}) =>
    connectAnswer({ ...(await getConnectSnapshot(config, options)) });

  route("GET /experimental/connect/state", ({ url }) => snapshot(snapshotOptions(url.searchParams)));

  route("GET /experimental/connect/skills", async () => {
    const found = await readTideWellConnectSkillCatalog(config);
    // A catalog that couldn't be read counts as an empty list here, so the instruction can still
    // be rendered.
    const skills = found ?? [];
    const instruction = renderTideWellConnectSkillInstruction(skills);
    // An empty list that was read is truthy and adds no isKnown key. Only a missing catalog adds
    // isKnown: false, which lets the client tell "no skills" from "not known".
    return connectAnswer({ skills, ...(!found && { isKnown: false }), instruction });
  });

  route("GET /experimental/connect/automations", async () => {
    const index = await readTideWellAutomationCatalog(config);
    return connectAnswer({ index, instruction: renderTideWellAutomationInstruction(index) });
  });

  const message = "connectEnabled must be a boolean";
  // The object is strict, so an extra key is refused with the same message as a wrong type.
  const body = z.strictObject({ connectEnabled: z.boolean(message) }, message);
  route("PUT /experimental/connect/state", { access: "host", body }, async ({ body }) => {
    // The state is written before the snapshot is taken, so that the answer can show the new
    // switch.
    await writeConnectState(config, body);
    return snapshot();
  });
}

function connectAnswer(body: JsonRecord): Response {
  return jsonResponse({ ok: true, schemaVersion: 1, ...body });
}

function snapshotOptions(query: URLSearchParams): ConnectSnapshotOptions {
  // Takes the first name that has a value: with "workspace=a" alone the workspaceId is "a", and if
  // both are given, workspaceId wins.
  const text = (...names: string[]) => names.map((name) => nonBlank(query.get(name))).find(Boolean);
  const provider = text("provider");
  const model = text("model");
  // A provider without a model, or a model without a provider, is dropped, since neither names a
  // model alone.
  return {
    workspaceId: text("workspaceId", "workspace"),
    directory: text("directory", "worktree"),
    ...(provider && model && { providerModel: { provider, model } }),
  };
}
