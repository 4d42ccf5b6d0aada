// A workspace's own engine files come after the server's, so that what they allow would win over what the organisation
// forbids.
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { parseFrontmatter } from "@tidewell/base/front-matter.ts";
import { MAX_CONFIG_BYTES, readJsoncFile } from "@tidewell/base/jsonc.ts";
import { readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { matchesWildcard } from "@tidewell/base/wildcard.ts";
import { workspaceOpencodeConfigCandidates } from "@tidewell/paths";
import type { DesktopExecutionPolicy } from "@tidewell/types";
import { executionRules } from "../../engine/configuration/execution-rules.ts";

export interface EngineGrant {
  /** The file that gives it. */
  path: string;
  /** The engine's name of the tool. */
  tool: string;
}

const TOOLS = { shell: "bash", webfetch: "webfetch", websearch: "websearch" } as const;

/** The first permission that the workspace gives for a tool which the organisation limits. */
export async function findForbiddenGrant(
  folder: string,
  execution: DesktopExecutionPolicy | undefined,
): Promise<EngineGrant | undefined> {
  const tools = new Set(executionRules(execution).map(({ action }) => TOOLS[action]));
  if (tools.size === 0) return undefined;
  for (const { path, permissions } of await readPermissions(folder)) {
    const tool = [...tools].find((name) => permissions.some((permission) => mayRun(permission, name)));
    if (tool) return { path, tool };
  }
  return undefined;
}

/** "ask" counts as well, since the person could then allow what the organisation forbids. */
function mayRun(permission: unknown, tool: string): boolean {
  if (!isRecord(permission)) return permission !== undefined && permission !== "deny";
  return Object.entries(permission).some(([name, rule]) => {
    const effects = isRecord(rule) ? Object.values(rule) : [rule];
    return matchesWildcard(tool, name) && effects.some((effect) => effect !== "deny");
  });
}

async function readPermissions(folder: string): Promise<{ path: string; permissions: unknown[] }[]> {
  const own = join(folder, ".opencode");
  const files = [folder, own].flatMap((place) => workspaceOpencodeConfigCandidates(place));
  const configurations = files.map(async (path) => {
    const config = ensurePlainObject((await readJsoncFile(path, {}, { allowInvalid: true })).data);
    const agents = [config.agent, config.mode].flatMap((map) => Object.values(ensurePlainObject(map)));
    return { path, permissions: [config, ...agents].map((holder) => ensurePlainObject(holder).permission) };
  });
  const agentFiles = ["agent", "agents"].map(async (name) => {
    const names = await readdir(join(own, name), { recursive: true }).catch(() => []);
    const paths = names.filter((file) => file.endsWith(".md")).map((file) => join(own, name, file));
    return Promise.all(
      paths.map(async (path) => ({ path, permissions: [(await readAgentFile(path)).permission] })),
    );
  });
  return [...(await Promise.all(configurations)), ...(await Promise.all(agentFiles)).flat()];
}

/** What the engine can't read either gives nothing. */
async function readAgentFile(path: string): Promise<JsonRecord> {
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_CONFIG_BYTES });
  try {
    return parseFrontmatter(text).data;
  } catch {
    return {};
  }
}
