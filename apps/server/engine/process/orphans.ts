// Ends recorded engines whose server is gone. A process is left alone unless it is provably such an engine.

import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { sleep } from "@tidewell/base/deadline.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { processAlive } from "@tidewell/base/process-alive.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { callEngine, type EngineAddress } from "../calls/call.ts";
import {
  describeProcess,
  type EngineProcessDescription,
  findProcess,
  windowsSystemBinary,
} from "./process-description.ts";
import {
  type EngineRegistryRecord,
  hasLivingServer,
  readEngineRegistry,
  removeEngineInstances,
} from "./registry.ts";
import { removeUnpackedLibraries } from "./unpacked-libraries.ts";
import { windDown } from "./wind-down.ts";

export interface EngineReapOptions {
  engine?: EngineKind;
  probeTimeoutMs?: number;
  killWaitMs?: number;
  logger?: ServerLogger;
}

/** Process ids of the judged engines, in the order of the records. */
export interface EngineReapResult {
  killed: number[];
  /** Engines whose server is alive. */
  spared: number[];
  /** Engines that have ended already, or are not provably ours. Their records are removed. */
  dropped: number[];
}

type Verdict = keyof EngineReapResult;

/** Paths that an engine answers only with its own credentials. */
const HEALTH_PATHS = { v1: "/global/health", v2: "/api/info" };

const IDENTITY_TIME_SKEW_MS = 30_000;

export async function reapOrphanEngineInstances(
  config: ServerConfig,
  options: EngineReapOptions = {},
): Promise<EngineReapResult> {
  const { engine = "v1", probeTimeoutMs = 1000, killWaitMs = 1000, logger } = options;
  const records: Record<Verdict, EngineRegistryRecord[]> = { killed: [], spared: [], dropped: [] };
  for (const written of await readEngineRegistry(config, engine)) {
    const record = await withProcess(written);
    records[await judgeEngine(record, HEALTH_PATHS[engine], probeTimeoutMs)].push(record);
  }
  if (engine === "v1") await Promise.all(records.killed.map((record) => windDown(addressOf(record))));
  await killEngines(
    records.killed.map(({ pid }) => pid),
    killWaitMs,
  );
  for (const record of records.killed) {
    logger?.log("info", `Reaped orphaned managed OpenCode engine (pid ${record.pid}).`, {
      "engine.pid": record.pid,
      "engine.port": record.port,
      "engine.owner_pid": record.ownerPid,
      "engine.role": record.role,
    });
  }
  const outdated = [...records.killed, ...records.dropped].map(({ id }) => id);
  // Remove only these records, as other servers may have changed the file meanwhile.
  if (outdated.length > 0) await removeEngineInstances(config, outdated, engine).catch(() => {});
  const pids = (verdict: Verdict) => records[verdict].map(({ pid }) => pid);
  return { killed: pids("killed"), spared: pids("spared"), dropped: pids("dropped") };
}

/**
 * Finds the engine's process by its port. A server that was killed while it started an engine has recorded its own
 * process id.
 */
async function withProcess(record: EngineRegistryRecord): Promise<EngineRegistryRecord> {
  if (record.pid !== record.ownerPid || record.role !== "starting" || hasLivingServer(record)) return record;
  const pid = await findProcess(`serve --hostname ${parseUrl(record.url)?.hostname} --port ${record.port}`);
  return pid === undefined ? record : { ...record, pid };
}

async function judgeEngine(
  record: EngineRegistryRecord,
  healthPath: string,
  probeTimeoutMs: number,
): Promise<Verdict> {
  if (hasLivingServer(record)) return "spared";
  if (!processAlive(record.pid)) return "dropped";
  const description = await describeProcess(record.pid);
  if (description && !matchesEngineRecord(description, record)) return "dropped";
  const identity = await probeEngineIdentity(record, healthPath, probeTimeoutMs);
  if (identity === "stranger") return "dropped";
  // Use the command line if the engine hangs and answers nothing.
  return description || identity === "ours" ? "killed" : "dropped";
}

/** Matches a word or a last path component that begins with the engine's name. */
const ENGINE_WORD = /(?:^|[/\\ ])opencode[^/\\ ]*(?: |$)/;

export function matchesEngineRecord(
  description: EngineProcessDescription,
  record: Pick<EngineRegistryRecord, "bin" | "startedAt">,
): boolean {
  const commandLine = description.commandLine.toLowerCase();
  const executable = record.bin.trim().toLowerCase().split(/[/\\]/).at(-1) ?? "";
  const looksLikeEngine =
    (ENGINE_WORD.test(commandLine) && commandLine.includes("serve")) ||
    (executable !== "" &&
      (commandLine.includes(executable) || description.name.toLowerCase() === executable));
  if (!looksLikeEngine) return false;
  if (record.startedAt <= 0 || description.createdAtMs === null) return true;
  return Math.abs(record.startedAt - description.createdAtMs) <= IDENTITY_TIME_SKEW_MS;
}

async function probeEngineIdentity(
  record: EngineRegistryRecord,
  healthPath: string,
  timeoutMs: number,
): Promise<"ours" | "stranger" | "unreachable"> {
  try {
    const { ok, status } = await callEngine(addressOf(record), healthPath, { timeoutMs });
    if (ok) return "ours";
    return status === 401 || status === 403 ? "stranger" : "unreachable";
  } catch {
    return "unreachable";
  }
}

function addressOf({ url, authProbe }: EngineRegistryRecord): EngineAddress {
  return { baseUrl: url, authHeader: authProbe || undefined };
}

export async function killEngines(pids: number[], waitMs: number): Promise<void> {
  if (pids.length === 0) return;
  if (process.platform === "win32") {
    for (const pid of pids) await killWindowsTree(pid);
    return;
  }
  for (const pid of pids) {
    removeUnpackedLibraries(pid);
    signalProcess(pid, "SIGTERM");
  }
  const giveUpAt = performance.now() + waitMs;
  while (pids.some(processAlive) && performance.now() < giveUpAt) await sleep(Math.min(20, waitMs));
  for (const pid of pids.filter(processAlive)) signalProcess(pid, "SIGKILL");
}

/** Ends a process with its children, which Windows would leave running. */
async function killWindowsTree(pid: number): Promise<void> {
  const args = ["/PID", String(pid), "/T", "/F"];
  await promisify(execFile)(windowsSystemBinary("taskkill"), args, { windowsHide: true }).catch(() => {});
}

function signalProcess(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // Ignore a process that has ended by itself.
  }
}
