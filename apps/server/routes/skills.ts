// Lets clients list, read, write and delete the skills of a workspace.
import { readdir } from "node:fs/promises";
import { ApiError } from "@tidewell/base/errors.ts";
import * as z from "zod";
import { jsonResponse } from "../platform/http/http.ts";
import { beginningOf } from "../workspace/changes/approval-details.ts";
import {
  buildSkillContent,
  deleteSkill,
  listSkills,
  readSkillText,
  renderSkillContentForResponse,
  skillFilePath,
  skillNotFound,
  upsertSkill,
} from "../workspace/resources/skills.ts";
import { clientWrite, requireApproval } from "./client-write.ts";
import { settleNewFiles } from "./resolve.ts";
import type { AddRoute } from "./route.ts";

const text = z.string().catch("");
const payload = z.object({ name: text, content: text, description: text });

export function registerSkillRoutes(route: AddRoute): void {
  route("GET /workspace/:id/skills", async ({ workspace, url }) =>
    jsonResponse({ items: await listSkills(workspace.path, includesGlobal(url)) }),
  );

  route("GET /workspace/:id/skills/:name", async ({ workspace, params, url }) => {
    const items = await listSkills(workspace.path, includesGlobal(url));
    const name = skillName(params.name);
    const item = items.find((candidate) => candidate.name === name);
    if (!item) throw skillNotFound(name);
    const content = await readSkillText(workspace.path, item);
    return jsonResponse({ item, content: renderSkillContentForResponse(item, content) });
  });

  route("POST /workspace/:id/skills", { body: payload }, async (context) => {
    const { config, workspace, body } = context;
    const { name, description } = body;
    const target = await skillFilePath(workspace.path, name);
    return clientWrite(context, {
      action: "skills.upsert",
      target,
      ask: { summary: `Upsert skill ${name}`, details: buildSkillContent(body).content },
      async act() {
        const { path, action } = await upsertSkill(workspace.path, body, target);
        return {
          summary: `Upserted skill ${name}`,
          reload: { reason: "skills", trigger: { type: "skill", name, action, path } },
          push: () => settleNewFiles(config, workspace.id),
          answer: () => ({ name, path, description, scope: "project" }),
        };
      },
    });
  });

  route("DELETE /workspace/:id/skills/:name", async (context) => {
    const { workspace, config, params } = context;
    const name = skillName(params.name);
    const action = "skills.delete";
    // Ask the host during the deletion, as the skill's folder is found only then.
    const confirm = async (folder: string) => {
      const details = beginningOf((await readdir(folder).catch(() => [])).join("\n"));
      const paths = async () => [folder];
      await requireApproval(context, action, { summary: `Delete skill ${name}`, details, paths });
    };
    return clientWrite(context, {
      action,
      target: await skillFilePath(workspace.path, name),
      async act() {
        const { authorizedRoots } = config;
        const { path } = await deleteSkill(workspace.path, name, { authorizedRoots, confirm });
        return {
          target: path,
          summary: `Deleted skill ${name}`,
          reload: { reason: "skills", trigger: { type: "skill", name, action: "removed", path } },
          push: () => settleNewFiles(config, workspace.id),
          answer: () => ({ ok: true, name, path }),
        };
      },
    });
  });
}

function includesGlobal({ searchParams }: URL): boolean {
  return searchParams.get("includeGlobal") === "true";
}

function skillName(given: string): string {
  const name = given.trim();
  if (!name) throw new ApiError(400, "invalid_skill_name", "Skill name is required");
  return name;
}
