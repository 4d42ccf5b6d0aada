// Listing, reading, writing and deleting the skills of a workspace.
import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import {
  deleteSkill,
  listSkills,
  readSkillText,
  renderSkillContentForResponse,
  type SkillPayload,
  skillFilePath,
  skillNotFound,
  upsertSkill,
} from "../workspace/resources/skills.ts";
import { resolveWorkspace } from "./resolve.ts";
import { beginWrite, recordWrite, requireApproval, requireFileApproval } from "./write-pattern.ts";

export function registerSkillRoutes(routes: Route[]): void {
  addRoute(routes, "GET", "/workspace/:id/skills", "client", async (context) => {
    return jsonResponse({ items: (await skillsOf(context)).items });
  });

  addRoute(routes, "GET", "/workspace/:id/skills/:name", "client", async (context) => {
    const { items, workspace } = await skillsOf(context);
    const name = skillName(context);
    const item = items.find((candidate) => candidate.name === name);
    if (!item) throw skillNotFound(name);
    const content = await readSkillText(workspace.path, item);
    return jsonResponse({ item, content: renderSkillContentForResponse(item, content) });
  });

  addRoute(routes, "POST", "/workspace/:id/skills", "client", async (context) => {
    const workspace = await beginWrite(context);
    const payload = readPayload(await readJsonBody(context.request));
    const { name, description = "" } = payload;
    await requireFileApproval(context, workspace, {
      action: "skills.upsert",
      summary: `Upsert skill ${name}`,
      path: skillFilePath(workspace.path, name),
    });
    const { path, action } = await upsertSkill(workspace.path, payload);
    await recordWrite(context, workspace, {
      action: "skills.upsert",
      target: path,
      summary: `Upserted skill ${name}`,
      reload: { reason: "skills", trigger: { type: "skill", name, action, path } },
    });
    return jsonResponse({ name, path, description, scope: "project" });
  });

  addRoute(routes, "DELETE", "/workspace/:id/skills/:name", "client", async (context) => {
    const workspace = await beginWrite(context);
    const name = skillName(context);
    const { path } = await deleteSkill(workspace.path, name, {
      authorizedRoots: context.config.authorizedRoots,
      confirm: (target) =>
        requireApproval(context, {
          workspaceId: workspace.id,
          action: "skills.delete",
          summary: `Delete skill ${name}`,
          paths: [target],
        }),
    });
    await recordWrite(context, workspace, {
      action: "skills.delete",
      target: path,
      summary: `Deleted skill ${name}`,
      reload: { reason: "skills", trigger: { type: "skill", name, action: "removed", path } },
    });
    return jsonResponse({ ok: true, name, path });
  });
}

async function skillsOf({ config, params, url }: RouteContext) {
  const workspace = await resolveWorkspace(config, params.id ?? "");
  const items = await listSkills(workspace.path, url.searchParams.get("includeGlobal") === "true");
  return { workspace, items };
}

function skillName({ params }: RouteContext): string {
  const name = params.name?.trim();
  if (!name) throw new ApiError(400, "invalid_skill_name", "Skill name is required");
  return name;
}

function readPayload(body: unknown): SkillPayload {
  const { name, content, description } = ensurePlainObject(body);
  return {
    name: typeof name === "string" ? name : "",
    content: typeof content === "string" ? content : "",
    ...(typeof description === "string" && description && { description }),
  };
}
