// What the workspace's engine tells about itself. Read at most once in each run.

import { withDeadline } from "@tidewell/base/deadline.ts";
import { engineTarget } from "../../engine/proxy/connection.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import {
  type EffectiveEngineSnapshot,
  validateEffectiveEngineSnapshot,
} from "./agent-context-engine-inspection.ts";
import { elapsed, type RunClock } from "./clock.ts";
import type { EffectiveEngineReader } from "./effective-engine-reader.ts";

/** "invalid" means that the engine has answered, but not in the expected form. */
export type UnobservedEngineStatus = "not-configured" | "not-supplied" | "invalid" | "unavailable";

type EngineAnswer =
  | { status: "observed"; snapshot: EffectiveEngineSnapshot }
  | { status: UnobservedEngineStatus; snapshot: null };

export type EngineEvidence = EngineAnswer & {
  isConfigured: boolean;
  /** True if a read was tried, even if it failed. */
  wasRead: boolean;
  isReachable: boolean;
  durationMs: number;
};

const READ_TIMEOUT_MS = 10_000;

export async function inspectEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  read: EffectiveEngineReader | undefined,
  clock: RunClock,
): Promise<EngineEvidence> {
  const startedMs = clock.now();
  const isConfigured = engineTarget(config, workspace) !== null;
  const reader = isConfigured && workspace.workspaceType === "local" ? read : undefined;
  const answer = reader
    ? await readSnapshot(reader, clock.signal)
    : unobserved(isConfigured ? "not-supplied" : "not-configured");
  return {
    isConfigured,
    ...answer,
    wasRead: reader !== undefined,
    isReachable: answer.status === "observed" || answer.status === "invalid",
    durationMs: elapsed(clock, startedMs),
  };
}

async function readSnapshot(
  read: EffectiveEngineReader,
  signal: AbortSignal | undefined,
): Promise<EngineAnswer> {
  try {
    const snapshot = validateEffectiveEngineSnapshot(await withDeadline(READ_TIMEOUT_MS, read, { signal }));
    return snapshot ? { status: "observed", snapshot } : unobserved("invalid");
  } catch {
    signal?.throwIfAborted();
    return unobserved("unavailable");
  }
}

function unobserved(status: UnobservedEngineStatus): EngineAnswer {
  return { status, snapshot: null };
}
