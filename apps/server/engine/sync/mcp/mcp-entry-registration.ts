// Hands one MCP entry to a running engine. The engine then replaces the entry's client, even by an equal one, which
// cuts off whatever uses the client. So the engine gets only entries that it lacks, and no replacement while a session
// is busy.
import { sleep } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { withoutOrigin } from "../../../platform/model/mcp-entry-origin.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { callEngine, type EngineAnswer, readEngineJson } from "../../calls/call.ts";
import { workingSessions } from "../../calls/session-state.ts";
import { withoutInstallLimits } from "../../process/network-environment.ts";
import { enginePoolForConfig } from "../../process/pool/for-config.ts";
import type { EngineTarget } from "../../proxy/connection.ts";
import {
  normalizeEngineMcpRegistrationStatus,
  parseEngineMcpRegistrationStatus,
} from "./mcp-engine-status.ts";
import { engineHasMcpEntry } from "./mcp-evidence.ts";
import type { EngineMcpEntryRegistration, EngineMcpStatus, EngineMcpSyncFailure } from "./mcp-state.ts";
import { isSignInOfOthers } from "./sign-in-owners.ts";

/**
 * The time limit for a question to the engine. The first question about a folder makes the engine build an instance,
 * which takes many seconds on a busy machine.
 */
const PROBE_TIMEOUT_MS = 15_000;
/** The time that the engine needs for itself, such as for building the folder's instance. */
const ENGINE_OWN_MS = 15_000;
/** The time that the engine gives a server for each step, unless the entry names a `timeout`. */
const ENGINE_STEP_MS = 30_000;
/** The steps of a connection: two transports, and the list of tools. */
const ENGINE_STEPS = 3;
const POST_ATTEMPTS = 2;

export interface McpEntryDelivery {
  config: ServerConfig;
  workspace: WorkspaceInfo;
  target: EngineTarget;
  name: string;
  /** The entry as stored. */
  mcpConfig: unknown;
  signal?: AbortSignal | undefined;
  onGiven?: () => void;
  /** Returns false once the entry has changed. */
  isLatest?: () => boolean;
}

/** Never fails. The result tells what went wrong. */
export async function registerRuntimeMcpEntry(
  delivery: McpEntryDelivery,
): Promise<EngineMcpEntryRegistration> {
  const { config, workspace, name, mcpConfig } = delivery;
  const delivered = engineHasMcpEntry(config, workspace, name, mcpConfig);
  const switchedOff = isRecord(mcpConfig) && mcpConfig.enabled === false;
  // Switch a server off at once, whatever the engine is doing.
  if (switchedOff && !delivered) return postMcpEntryWithRetry(delivery);
  try {
    const live = await readLiveStatus(delivery);
    if (live === (switchedOff ? "disabled" : "connected")) {
      if (delivered) return accepted(delivery, live);
      if (await hasBusySession(delivery)) {
        return failed(delivery, {
          status: 503,
          deferredForActivity: true,
          message: "MCP replacement deferred until active tasks finish",
        });
      }
    }
  } catch (error) {
    if (!switchedOff) {
      const message = "Could not verify MCP connection activity before registration";
      const isEngineWaiting = error instanceof Error && error.name === "TimeoutError";
      return { ...failed(delivery, { status: 503, message }), isEngineWaiting };
    }
  }
  return postMcpEntryWithRetry(delivery);
}

async function readLiveStatus({ target, name, signal }: McpEntryDelivery): Promise<EngineMcpStatus | null> {
  const statuses = await readEngineJson(target, "/mcp", { timeoutMs: PROBE_TIMEOUT_MS, signal });
  if (!isRecord(statuses)) throw new Error("The engine's MCP status cannot be read");
  const entry = Object.hasOwn(statuses, name) ? statuses[name] : undefined;
  return isRecord(entry) ? normalizeEngineMcpRegistrationStatus(entry.status) : null;
}

async function hasBusySession({ target, signal }: McpEntryDelivery): Promise<boolean> {
  return (await workingSessions(target, { timeoutMs: PROBE_TIMEOUT_MS, signal })).length > 0;
}

/**
 * Sends the entry. The engine answers only when the server has connected. It starts the server anew for each request,
 * even if an earlier request was given up. So the request stays open for as long as a start can take, and callers stop
 * waiting when they like.
 */
async function postMcpEntryWithRetry(delivery: McpEntryDelivery): Promise<EngineMcpEntryRegistration> {
  const { config, workspace, target, name, mcpConfig, signal, isLatest } = delivery;
  const pool = enginePoolForConfig(config);
  let failure: Omit<EngineMcpSyncFailure, "name"> | undefined;
  for (let attempt = 1; attempt <= POST_ATTEMPTS && !signal?.aborted; attempt += 1) {
    if (attempt > 1) await sleep(retryDelayMs(), signal);
    if (attempt > 1 && isLatest?.() === false) break;
    let answer: EngineAnswer;
    try {
      answer = await postMcpEntry(delivery);
    } catch (error) {
      if (signal?.aborted) break;
      pool?.reportRequestFailure(target.baseUrl, error, workspace);
      failure = { registrationStatus: "failed", message: "OpenCode MCP registration request failed" };
      continue;
    }
    pool?.reportRequestSuccess(target.baseUrl);
    if (answer.ok) {
      const { status, errorSummary } = parseEngineMcpRegistrationStatus(answer.text, name, mcpConfig);
      return accepted(delivery, status, errorSummary);
    }
    failure = {
      status: answer.status,
      registrationStatus: "failed",
      message: "OpenCode rejected the MCP registration request",
    };
    if (answer.status < 500) break;
  }
  return failed(delivery, failure ?? { message: "The server is stopping" });
}

async function postMcpEntry(delivery: McpEntryDelivery): Promise<EngineAnswer> {
  const { config, workspace, target, name, mcpConfig, signal, onGiven } = delivery;
  const isOfOthers = await isSignInOfOthers(config, workspace, name, mcpConfig);
  const entry = isRecord(mcpConfig) && isOfOthers ? { ...mcpConfig, oauth: false } : mcpConfig;
  onGiven?.();
  const body = { name, config: withoutInstallLimits(withoutOrigin(entry)) };
  return callEngine(target, "/mcp", { method: "POST", body, timeoutMs: longestStartMs(mcpConfig), signal });
}

/** Returns how long the engine may take until it answers for a server. */
export function longestStartMs(mcpConfig: unknown): number {
  const stepMs =
    isRecord(mcpConfig) && typeof mcpConfig.timeout === "number" ? mcpConfig.timeout : ENGINE_STEP_MS;
  return ENGINE_OWN_MS + ENGINE_STEPS * stepMs;
}

function retryDelayMs(): number {
  return envNumber("TIDEWELL_MCP_SYNC_RETRY_DELAY_MS", 750, { allowZero: true });
}

/** Makes the result for an entry that the engine has taken, whether or not it could use the entry. */
export function accepted(
  { name, mcpConfig }: Pick<McpEntryDelivery, "name" | "mcpConfig">,
  status: EngineMcpStatus | null = null,
  errorSummary: string | null = null,
): EngineMcpEntryRegistration {
  return { name, mcpConfig, status, source: "engine_status", errorSummary, failure: null };
}

function failed(
  { name, mcpConfig }: McpEntryDelivery,
  failure: Omit<EngineMcpSyncFailure, "name">,
): EngineMcpEntryRegistration {
  const outcome = { status: "failed", source: "transport_failure", errorSummary: null } as const;
  return { name, mcpConfig, ...outcome, failure: { name, ...failure } };
}
