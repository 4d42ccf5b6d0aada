// Finds the engines whose server was killed: they would go on with their tasks, and nobody could stop them. Each
// process has a small file in the engine's state folder for as long as it lives.
import type { ChildProcess } from "node:child_process";
import { rmSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { writeFileAtOnce } from "../../platform/base/files.ts";
import { readBoundedRegularTextFile } from "../../platform/base/read-file.ts";
import { isRecord, parseJsonOrNothing } from "../../platform/base/util.ts";
import { type EngineTrace, judgeEngine, killEngines } from "../process/orphans.ts";

const PROBE_TIMEOUT_MS = 1000;
const KILL_WAIT_MS = 1000;
const MAX_TRACE_BYTES = 64 * 1024;

/** Gives what adds the engine's address once it is known. */
export function traceEngineV2(
  rootDir: string,
  child: ChildProcess,
  engine: Pick<EngineTrace, "bin" | "authProbe">,
): (url: string) => void {
  const { pid } = child;
  if (pid === undefined) return () => {};
  const path = join(traceFolder(rootDir), `${pid}.json`);
  const startedAt = Date.now();
  const write = (url: string) => {
    const trace: EngineTrace = { pid, ownerPid: process.pid, startedAt, url, ...engine };
    // An engine without a file still serves; only a later server could not find it.
    try {
      writeFileAtOnce(path, JSON.stringify(trace));
    } catch {}
  };
  write("");
  child.once("exit", () => rmSync(path, { force: true }));
  return write;
}

/** How many there were. Engines of a server that lives are spared. Never fails. */
export async function endLeftEnginesV2(rootDir: string): Promise<number> {
  const folder = traceFolder(rootDir);
  const names = await readdir(folder).catch(() => []);
  const left: number[] = [];
  const outdated: string[] = [];
  for (const path of names.map((name) => join(folder, name))) {
    const trace = await readTrace(path);
    const verdict = trace ? await judgeEngine(trace, PROBE_TIMEOUT_MS, "/api/info") : "dropped";
    if (verdict !== "spared") outdated.push(path);
    if (trace && verdict === "killed") left.push(trace.pid);
  }
  await killEngines(left, KILL_WAIT_MS);
  for (const path of outdated) await rm(path, { force: true }).catch(() => {});
  return left.length;
}

/** The engines that have a file, living or not. Never fails. */
export async function tracedEnginesV2(rootDir: string): Promise<EngineTrace[]> {
  const folder = traceFolder(rootDir);
  const names = await readdir(folder).catch(() => []);
  const traces = await Promise.all(names.map((name) => readTrace(join(folder, name))));
  return traces.filter((trace) => trace !== undefined);
}

function traceFolder(rootDir: string): string {
  return join(rootDir, "processes");
}

async function readTrace(path: string): Promise<EngineTrace | undefined> {
  const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_TRACE_BYTES }).catch(() => "");
  const value = parseJsonOrNothing(text);
  if (!isRecord(value)) return undefined;
  const { pid, ownerPid, startedAt, url, bin, authProbe } = value;
  if (typeof pid !== "number" || typeof ownerPid !== "number" || typeof startedAt !== "number") {
    return undefined;
  }
  if (typeof url !== "string" || typeof bin !== "string" || typeof authProbe !== "string") return undefined;
  return { pid, ownerPid, startedAt, url, bin, authProbe };
}
