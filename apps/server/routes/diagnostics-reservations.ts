// Limits how often diagnostics run. A run sends requests to the engine and the cloud, and any client may start one.

import { hashToken } from "@tidewell/base/digests.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { perConfigState } from "../platform/model/per-config.ts";
import type { Actor, ServerConfig } from "../platform/model/types.ts";

interface Runs {
  /** The time of each caller's last attempt, by actor and workspace, oldest first. */
  lastRun: Map<string, number>;
  inFlight: Set<string>;
}

const COOLDOWN_MS = 3000;
const MIN_MEMORY_MS = 60_000;
const MAX_REMEMBERED = 1000;
const MAX_IN_FLIGHT = 16;

const runsOf = perConfigState<Runs>(() => ({ lastRun: new Map(), inFlight: new Set() }));

/** Counts an attempt, whether it succeeds or not. Returns a function that releases the place. */
export function reserveAgentDiagnosticsRun(
  config: ServerConfig,
  actor: Actor | undefined,
  workspaceId: string,
): () => void {
  const { lastRun, inFlight } = runsOf(config);
  const key = hashToken(`${actor?.tokenHash ?? actor?.clientId ?? actor?.type ?? "unknown"}\0${workspaceId}`);
  chargeCooldown(lastRun, key);
  if (inFlight.has(key)) {
    throw tooManyRuns("agent_diagnostics_in_progress", "Agent diagnostics are already in progress");
  }
  if (inFlight.size >= MAX_IN_FLIGHT) {
    throw tooManyRuns("agent_diagnostics_busy", "Agent diagnostics are temporarily busy");
  }
  inFlight.add(key);
  return () => void inFlight.delete(key);
}

function chargeCooldown(lastRun: Map<string, number>, key: string): void {
  const now = performance.now();
  const cooldown = cooldownMs();
  const last = lastRun.get(key);
  if (last !== undefined && now - last < cooldown) {
    throw tooManyRuns("agent_diagnostics_rate_limited", "Agent diagnostics were run too recently");
  }
  for (const [known, at] of lastRun) {
    if (now - at > Math.max(cooldown, MIN_MEMORY_MS)) lastRun.delete(known);
  }
  const [first] = lastRun.keys();
  if (first !== undefined && lastRun.size >= MAX_REMEMBERED) lastRun.delete(first);
  lastRun.set(key, now);
}

/** Returns the least time between two attempts. Zero switches it off; a blank value also counts as zero. */
function cooldownMs(): number {
  const value = Number(process.env.TIDEWELL_AGENT_DIAGNOSTICS_COOLDOWN_MS ?? COOLDOWN_MS);
  return Number.isFinite(value) && value >= 0 ? value : COOLDOWN_MS;
}

function tooManyRuns(code: string, message: string): ApiError {
  return new ApiError(429, code, message);
}
