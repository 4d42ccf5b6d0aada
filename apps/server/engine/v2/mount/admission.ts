// Prepares the engine for a turn: it must know the current skills, and the session must have the current operating
// instructions.
import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../../../platform/model/cloud-names.ts";
import type { EngineV2Connection } from "../address.ts";
import { CloudNativeSkillSyncError, type CloudSkillSyncResult } from "../cloud-skills.ts";
import { buildTideWellV2Instructions, TIDEWELL_V2_INSTRUCTION_KEY } from "../instructions.ts";
import { waitForTideWellV2Skills } from "../skills-ready.ts";
import { callEngineV2 } from "./engine.ts";

const MCP_TIMEOUT_MS = 10_000;
const SKILLS_TIMEOUT_MS = 5000;
const INSTRUCTIONS_TIMEOUT_MS = 15_000;

/**
 * The steps run one after another, and the first that throws rejects the whole preparation. The
 * connection state is read first because the instructions written last depend on it.
 */
export async function prepareTurn(
  connection: EngineV2Connection,
  directory: string,
  sessionId: string,
  syncCloudSkills: () => Promise<CloudSkillSyncResult>,
): Promise<void> {
  const connectReady = await isConnectReady(connection, directory);
  const cloudSkills = await currentCloudSkills(syncCloudSkills);
  await waitForTideWellV2Skills(directory, () => readSkills(connection, directory), cloudSkills);
  await writeInstructions(connection, directory, sessionId, connectReady);
}

/**
 * An error status or an answer of another shape counts as not connected, so the turn goes on with
 * instructions for that case. A call that throws still rejects.
 */
async function isConnectReady(connection: EngineV2Connection, directory: string): Promise<boolean> {
  const response = await callEngineV2(connection, "/api/mcp", { directory, timeoutMs: MCP_TIMEOUT_MS });
  if (!response.ok) return false;
  const answer: unknown = await response.json();
  if (!isRecord(answer) || !Array.isArray(answer.data)) return false;
  return answer.data.some(
    (entry) =>
      isRecord(entry) &&
      entry.name === TIDEWELL_CLOUD_MCP_NAME &&
      isRecord(entry.status) &&
      entry.status.status === "connected",
  );
}

/**
 * A rejected sync ends the preparation with a 502. A result that carries a `failure` is only
 * logged and returned, so the turn can go on.
 */
async function currentCloudSkills(
  syncCloudSkills: () => Promise<CloudSkillSyncResult>,
): Promise<CloudSkillSyncResult> {
  const result = await syncCloudSkills().catch((error: unknown) => {
    // A known sync error keeps its code and message; any other is replaced by a general one, so
    // its text doesn't reach the caller.
    if (error instanceof CloudNativeSkillSyncError) throw new ApiError(502, error.code, error.message);
    const message = "TideWell Cloud skills could not be synchronized";
    throw new ApiError(502, "cloud_skill_sync_failed", message);
  });
  if (result.failure) {
    console.warn(
      `[tidewell-server] Cloud skills unavailable for this turn (${result.failure}); admitting without Cloud skills`,
    );
  }
  return result;
}

/**
 * Unlike the connection check, an error status rejects here.
 */
async function readSkills(connection: EngineV2Connection, directory: string): Promise<unknown> {
  const response = await callEngineV2(connection, "/api/skill", { directory, timeoutMs: SKILLS_TIMEOUT_MS });
  if (response.ok) return response.json();
  throw new ApiError(502, "engine_skill_sync_failed", "Native skills are unavailable");
}

/**
 * The key is a constant, so every turn of a session writes to the same entry, and its text follows
 * `connectReady`.
 */
async function writeInstructions(
  connection: EngineV2Connection,
  directory: string,
  sessionId: string,
  connectReady: boolean,
): Promise<void> {
  // Encoding keeps the id within one path segment: `a/b` becomes `a%2Fb` and can't lead to another
  // route.
  const entries = `/api/experimental/session/${encodeURIComponent(sessionId)}/instructions/entries`;
  const response = await callEngineV2(connection, `${entries}/${TIDEWELL_V2_INSTRUCTION_KEY}`, {
    method: "PUT",
    body: { value: buildTideWellV2Instructions(connectReady) },
    directory,
    timeoutMs: INSTRUCTIONS_TIMEOUT_MS,
  });
  if (response.ok) return;
  throw new ApiError(502, "engine_instruction_sync_failed", "TideWell instructions could not be updated");
}
