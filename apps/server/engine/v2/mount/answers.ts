// Removes from the engine's answers what a client must not see. Providers and models hold the server's credentials, and
// lists and events cover every workspace.
import { canonicalPath } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { hasClientScope } from "../../../core/auth.ts";
import { DirectResponse } from "../../../platform/http/direct-response.ts";
import { jsonResponse } from "../../../platform/http/http.ts";
import type { Actor } from "../../../platform/model/types.ts";
import { CLOUD_NATIVE_SKILL_ID_PREFIX } from "../cloud-skills.ts";
import { answerData, type EngineV2Viewer, locationDirectory } from "./engine.ts";
import { workspaceEvents } from "./events.ts";

const MODEL_MEMBERS = [
  ...["id", "modelID", "providerID", "canonical", "family", "name", "package"],
  ...["capabilities", "time", "cost", "status", "enabled", "limit"],
];

/** Filters the answer to a successful read. `path` is the path of that read. */
export async function publicAnswer(
  response: Response,
  path: string,
  viewer: EngineV2Viewer,
): Promise<Response> {
  if (path === "/api/event") return workspaceEvents(response, viewer);
  if (path === "/api/session") return workspaceSessions(response, viewer);
  const projection = projectionFor(path, viewer.actor);
  if (!projection) return response;
  const data = answerData(await response.json());
  return jsonResponse({ data: Array.isArray(data) ? data.map(projection) : projection(data) });
}

function projectionFor(path: string, actor: Actor): ((item: unknown) => unknown) | undefined {
  switch (/^\/api\/([^/]+)/.exec(path)?.[1]) {
    case "skill":
      return actor.scope === "owner" ? undefined : publicSkill;
    case "provider":
      return publicProvider;
    case "model":
      return publicModel;
    case "mcp":
      return hasClientScope({ actor }, "collaborator") ? undefined : serverForViewers;
    default:
      return undefined;
  }
}

function publicSkill(skill: unknown): JsonRecord {
  if (!isRecord(skill) || typeof skill.id !== "string") throw invalidAnswer("Invalid skill metadata");
  if (!skill.id.startsWith(CLOUD_NATIVE_SKILL_ID_PREFIX)) return skill;
  return pick(skill, ["id", "name", "description", "slash"]);
}

/** Leaves out the reason why a server has failed, as that can quote its command. */
function serverForViewers(server: unknown): JsonRecord {
  const { name, status } = ensurePlainObject(server);
  return { name, status: pick(ensurePlainObject(status), ["status"]) };
}

function publicProvider(provider: unknown): JsonRecord {
  if (!isRecord(provider) || typeof provider.id !== "string" || typeof provider.name !== "string") {
    throw invalidAnswer("Invalid provider metadata");
  }
  return pick(provider, ["id", "name"]);
}

function publicModel(model: unknown): JsonRecord | null {
  if (model === null) return null;
  if (!isRecord(model) || typeof model.id !== "string" || typeof model.providerID !== "string") {
    throw invalidAnswer("Invalid model metadata");
  }
  const variants = Array.isArray(model.variants) ? model.variants : [];
  const named = variants.filter((variant) => isRecord(variant) && typeof variant.id === "string");
  return { ...pick(model, MODEL_MEMBERS), variants: named.map(({ id }) => ({ id })) };
}

/** Keeps only the workspace's own sessions in a list. The rest of the answer stays unchanged. */
async function workspaceSessions(response: Response, viewer: EngineV2Viewer): Promise<Response> {
  const answer: unknown = await response.json();
  const list = answerData(answer);
  const items = isRecord(list) ? list.items : list;
  if (!Array.isArray(items)) throw invalidAnswer("Invalid session list response");

  const kept = await sessionsIn(viewer.directory, items);
  viewer.signal?.throwIfAborted();
  const own = isRecord(list) ? { ...list, items: kept } : kept;
  const body = isRecord(answer) && list !== answer ? { ...answer, data: own } : own;
  return new DirectResponse(JSON.stringify(body), response);
}

/**
 * Finds the sessions in a folder. Each path is resolved once for a list. Results aren't kept longer, as a link may
 * change.
 */
async function sessionsIn(directory: string, sessions: unknown[]): Promise<unknown[]> {
  const lookups = new Map<string, Promise<string>>();
  const lookUp = (path: string) => {
    const lookup = lookups.get(path) ?? canonicalPath(path);
    lookups.set(path, lookup);
    return lookup;
  };
  const own = await lookUp(directory);
  const found = await Promise.all(
    sessions.map((session) => {
      const path = locationDirectory(session);
      return path === undefined ? undefined : lookUp(path);
    }),
  );
  return sessions.filter((_session, index) => found[index] === own);
}

function pick(record: JsonRecord, names: readonly string[]): JsonRecord {
  return Object.fromEntries(names.filter((name) => name in record).map((name) => [name, record[name]]));
}

function invalidAnswer(message: string): ApiError {
  return new ApiError(502, "invalid_engine_response", message);
}
