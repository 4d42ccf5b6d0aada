// The workspace's default agent: as the engine has resolved it, else as this server has configured it.
import { join } from "node:path";
import { hashToken } from "@tidewell/base/digests.ts";
import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { ensurePlainObject, isRecord, type JsonRecord, mergeConfigObjects } from "@tidewell/base/values.ts";
import type { PromptEvidence } from "@tidewell/types";
import type { EngineAgent } from "../../platform/model/permissions.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { readFolderSettings } from "../../workspace/records/engine-config-view.ts";
import { opencodeConfigPath } from "../../workspace/records/files.ts";
import type { EffectiveEngineSnapshot } from "./agent-context-engine-inspection.ts";

/**
 * One name serves as the key in the configuration, the agent's name in the snapshot and the file
 * name in the workspace's folder, so the three lookups stay in step.
 */
export const TIDEWELL_AGENT_NAME = "tidewell";

/** Files in the workspace's folder that may change the configured agent. */
export interface ProjectAgentEvidence {
  /** False if the folder could not be read. */
  available: boolean;
  /**
   * True for any string, even one that names the same agent.
   */
  defaultAgentOverride: boolean;
  agentConfigOverride: boolean;
  agentFileOverride: boolean;
}

export interface AgentEvidence {
  /** The agent in the configuration that this server gives the engine. */
  configured: JsonRecord | null;
  /**
   * Null without a snapshot, and also if the snapshot lists no agent of this name.
   */
  effective: EngineAgent | null;
  defaultAgent: string | null;
  prompt: PromptEvidence;
  /**
   * True if the prompt in use has the same hash as the configured one. Without a snapshot the
   * configured prompt is compared with itself, so this then says only that the prompt is not
   * empty.
   */
  isPromptCanonical: boolean;
  project: ProjectAgentEvidence;
}

/** Texts that every version of the prompt contains. */
const PROMPT_MARKERS = {
  searchCapabilities: "velmora-legal",
  executeCapability: "## Legal source of truth",
  artifacts: "## Artifacts",
};

/**
 * Also used when a snapshot exists, the workspace is not local, or its path is blank. While
 * `available` is false, the other three values mean "not known" and not "no override".
 */
const NO_PROJECT_EVIDENCE: ProjectAgentEvidence = {
  available: false,
  defaultAgentOverride: false,
  agentConfigOverride: false,
  agentFileOverride: false,
};

/**
 * The snapshot, if there is one, is the sole source for the prompt and the default agent, and the
 * project's files are not read at all. Only without it do `expected` and those files count.
 */
export async function inspectAgent(
  workspace: WorkspaceInfo,
  snapshot: EffectiveEngineSnapshot | null,
  expected: JsonRecord,
  signal: AbortSignal | undefined,
): Promise<AgentEvidence> {
  const agents = isRecord(expected.agent) ? expected.agent : {};
  const configured = isRecord(agents[TIDEWELL_AGENT_NAME]) ? agents[TIDEWELL_AGENT_NAME] : null;
  const effective = snapshot?.agents.find(({ name }) => name === TIDEWELL_AGENT_NAME) ?? null;
  // Tests the snapshot and not `effective`: if the engine lacks the agent, the evidence must be
  // empty. Falling back to `configured` would report a prompt that the engine does not have.
  const prompt = promptEvidence(snapshot ? effective : configured);
  const defaultAgent = snapshot ? snapshot.defaultAgent : expected.default_agent;
  return {
    configured,
    effective,
    defaultAgent: typeof defaultAgent === "string" ? defaultAgent : null,
    prompt,
    isPromptCanonical: prompt.sha256 !== null && prompt.sha256 === promptEvidence(configured).sha256,
    project: snapshot ? NO_PROJECT_EVIDENCE : await inspectProjectAgent(workspace, signal),
  };
}

/** Whether the engine accepts the agent as the default. The engine itself has this rule. */
export function isPrimaryAgent({ mode }: EngineAgent): boolean {
  // A mode that `readAgent` did not recognise is null and so does not count as primary.
  return mode === "primary" || mode === "all";
}

/**
 * A missing or non-string prompt is treated like an empty one: length 0, no hash and no markers.
 * The null hash keeps two absent prompts from passing as canonical in `inspectAgent`.
 */
export function promptEvidence(agent: { prompt?: unknown } | null): PromptEvidence {
  const prompt = typeof agent?.prompt === "string" ? agent.prompt : "";
  const { searchCapabilities, executeCapability, artifacts } = PROMPT_MARKERS;
  return {
    length: prompt.length,
    sha256: prompt === "" ? null : hashToken(prompt),
    markers: {
      searchCapabilities: prompt.includes(searchCapabilities),
      executeCapability: prompt.includes(executeCapability),
      artifacts: prompt.includes(artifacts),
    },
  };
}

/** Looks for files that change the agent. Throws only if the signal fires. */
async function inspectProjectAgent(
  { path, workspaceType }: WorkspaceInfo,
  signal: AbortSignal | undefined,
): Promise<ProjectAgentEvidence> {
  if (workspaceType !== "local" || path.trim() === "") return NO_PROJECT_EVIDENCE;
  try {
    const options = { allowInvalid: true, signal };
    const { data, invalid } = await readJsoncFile(await opencodeConfigPath(path), {}, options);
    // A file that cannot be parsed might hide an override, so the evidence counts as unavailable
    // rather than as "none found".
    if (invalid) return NO_PROJECT_EVIDENCE;
    // The file and the folder's settings are merged before the tests below, so either can supply
    // an override.
    const config = mergeConfigObjects(ensurePlainObject(data), await readFolderSettings(path));
    // Both folder spellings are checked at once, and a file in one of them is enough.
    const files = ["agent", "agents"].map((folder) =>
      exists(join(path, ".opencode", folder, `${TIDEWELL_AGENT_NAME}.md`)),
    );
    return {
      available: true,
      defaultAgentOverride: typeof config.default_agent === "string",
      agentConfigOverride: isRecord(config.agent) && Object.hasOwn(config.agent, TIDEWELL_AGENT_NAME),
      agentFileOverride: (await Promise.all(files)).includes(true),
    };
  } catch {
    // A cancelled run must end here and not look like an unreadable folder; other errors only make
    // the evidence unavailable.
    signal?.throwIfAborted();
    return NO_PROJECT_EVIDENCE;
  }
}
