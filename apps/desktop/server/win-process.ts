// Ends processes that the app has started, on Windows above all. Windows reuses process ids, so a process must prove at
// the moment of the kill that it is the recorded one. All functions here block the thread: use them only at start and
// end of the app.
import { execFileSync } from "node:child_process";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { isRecord, parseJsonOrNothing, textOrEmpty } from "@tidewell/base/values.ts";
import { windowsSystemBinary } from "@tidewell/server/engine/process/process-description.ts";

/** The process as it was when the app started it. */
export interface OwnedProcessRecord {
  pid: number;
  imageName?: string;
  expectedPath?: string;
  startedAtMs?: number;
}

export interface ProcessDescription {
  pid: number;
  /** Id of the parent, or 0 if the system does not say. */
  parentPid: number;
  name: string;
  commandLine: string;
  executablePath: string;
  createdAtMs: number | null;
}

export type OwnedProcessVerdict = "ours" | "reused" | "gone" | "unknown";

export type Termination =
  | { status: "killed" | "gone" }
  | {
      status: "skipped";
      reason: "no identity recorded" | "self" | "reused" | "unknown" | "kill-request-failed" | "still-alive";
    };

export interface TerminationOptions {
  describe?: (pid: number) => ProcessDescription | null;
  kill?: (pid: number, allowTree: boolean) => boolean;
  /** Whether to end the descendants too. Default: true. */
  allowTree?: boolean;
  verifyTimeoutMs?: number;
}

/** Largest difference between the recorded start and the system's. */
export const IDENTITY_SKEW_MS = 5_000;
const POWER_SHELL_TIMEOUT_MS = 8_000;
const PS_TIMEOUT_MS = 4_000;
const TASKKILL_TIMEOUT_MS = 5_000;
const VERIFY_TIMEOUT_MS = 1_500;
const VERIFY_INTERVAL_MS = 150;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

export function terminateVerified(
  record: OwnedProcessRecord | null | undefined,
  options: TerminationOptions = {},
): Termination {
  const { describe = describeProcess, kill = killTree, allowTree, verifyTimeoutMs } = options;
  if (!record || !isProcessId(record.pid)) return { status: "skipped", reason: "no identity recorded" };
  const { pid } = record;
  if (pid === process.pid || pid === process.ppid) return { status: "skipped", reason: "self" };
  const verdict = classifyOwnedProcess(record, describe(pid));
  if (verdict === "gone") return { status: "gone" };
  if (verdict !== "ours") return { status: "skipped", reason: verdict };
  if (!kill(pid, allowTree !== false)) return { status: "skipped", reason: "kill-request-failed" };
  const end = performance.now() + (verifyTimeoutMs || VERIFY_TIMEOUT_MS);
  while (performance.now() < end) {
    if (!describe(pid)) return { status: "killed" };
    sleepSync(VERIFY_INTERVAL_MS);
  }
  return { status: "skipped", reason: "still-alive" };
}

export function classifyOwnedProcess(
  record: OwnedProcessRecord | null | undefined,
  live: ProcessDescription | null,
): OwnedProcessVerdict {
  if (!live) return "gone";
  if (!record) return "unknown";
  const [recordedName, liveName] = [nameKey(record.imageName), nameKey(live.name)];
  if (recordedName && liveName && recordedName !== liveName) return "reused";
  const expected = pathKey(record.expectedPath);
  const seen = `${pathKey(live.executablePath)}\n${pathKey(live.commandLine)}`;
  if (expected && !seen.includes(expected)) return "reused";
  if (!recordedName && !expected) return "unknown";
  const { startedAtMs = 0 } = record;
  const isTimed = Number.isFinite(startedAtMs) && startedAtMs > 0 && live.createdAtMs !== null;
  const isOtherStart = isTimed && Math.abs(startedAtMs - (live.createdAtMs ?? 0)) > IDENTITY_SKEW_MS;
  return isOtherStart ? "reused" : "ours";
}

/** Describes a process. Returns null if it is gone, or if nothing can be read. */
export function describeProcess(
  pid: number,
  { platform = process.platform }: { platform?: NodeJS.Platform } = {},
): ProcessDescription | null {
  if (!isProcessId(pid)) return null;
  if (platform !== "win32") return describeWithPs(pid);
  const found = runPowerShell(`
$found = Get-CimInstance -ClassName Win32_Process -Filter 'ProcessId = ${pid}' | ForEach-Object { ${RECORD} }
if ($found) { $found | ConvertTo-Json -Compress }`);
  return toRecord(Array.isArray(found) ? found[0] : found);
}

/** Lists processes by name, on Windows alone. None of them is proven to be the app's. */
export function listProcessesByNamePrefix(
  prefix: string,
  { platform = process.platform }: { platform?: NodeJS.Platform } = {},
): ProcessDescription[] {
  const wanted = prefix.trim();
  if (wanted === "" || platform !== "win32") return [];
  const found = runPowerShell(`
$prefix = ${powerShellText(wanted)}
$found = @(Get-CimInstance -ClassName Win32_Process |
  Where-Object { $_.Name -and $_.Name.StartsWith($prefix, [StringComparison]::OrdinalIgnoreCase) } |
  ForEach-Object { ${RECORD} })
ConvertTo-Json -Compress -InputObject $found`);
  return (Array.isArray(found) ? found : [found]).flatMap((item) => toRecord(item) ?? []);
}

export function isProcessAlive(pid: number): boolean {
  return processAlive(pid);
}

export function sleepSync(ms: number): void {
  if (!Number.isFinite(ms) || ms <= 0) return;
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

/** Quotes a text for PowerShell, which takes typographic quotes for plain ones. */
export function powerShellText(text: string): string {
  return `'${text.replace(/['\u2018\u2019\u201a\u201b]/g, "$&$&")}'`;
}

const RECORD = `
  $created = $null
  if ($_.CreationDate) {
    $created = [long]($_.CreationDate.ToUniversalTime() - [DateTime]::new(1970, 1, 1, 0, 0, 0, 'Utc')).TotalMilliseconds
  }
  [pscustomobject]@{
    pid = [int]$_.ProcessId; parentPid = [int]$_.ParentProcessId; name = [string]$_.Name
    commandLine = [string]$_.CommandLine; executablePath = [string]$_.ExecutablePath; createdAtMs = $created
  }`;

/** Returns the JSON that the script prints, or undefined if the script fails. */
function runPowerShell(script: string): unknown {
  const settings = `
$ErrorActionPreference = 'SilentlyContinue'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = [Text.Encoding]::UTF8`;
  const encoded = Buffer.from(settings + script, "utf16le").toString("base64");
  const args = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-EncodedCommand", encoded];
  const output = run(windowsSystemBinary("powershell"), args, POWER_SHELL_TIMEOUT_MS);
  return parseJsonOrNothing(output.trim());
}

function describeWithPs(pid: number): ProcessDescription | null {
  // "-ww" keeps a COLUMNS variable from cutting command lines short.
  const line = run("ps", ["-ww", "-p", String(pid), "-o", "pid=,comm=,args="], PS_TIMEOUT_MS);
  const [, command, commandLine] = /^\d+\s+(\S+)\s+(.+)$/s.exec(line.trim()) ?? [];
  if (!command || !commandLine) return null;
  const name = command.slice(command.lastIndexOf("/") + 1);
  return { pid, parentPid: 0, name, commandLine, executablePath: "", createdAtMs: null };
}

/** Returns what the program prints, or an empty text if it fails. */
function run(program: string, args: string[], timeout: number): string {
  try {
    return execFileSync(program, args, {
      encoding: "utf8",
      timeout,
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
      stdio: ["ignore", "pipe", "ignore"],
    });
  } catch {
    return "";
  }
}

function toRecord(value: unknown): ProcessDescription | null {
  if (!isRecord(value) || typeof value.pid !== "number" || !isProcessId(value.pid)) return null;
  const { pid, parentPid, createdAtMs } = value;
  return {
    pid,
    parentPid: typeof parentPid === "number" ? parentPid : 0,
    name: textOrEmpty(value.name),
    commandLine: textOrEmpty(value.commandLine),
    executablePath: textOrEmpty(value.executablePath),
    createdAtMs: typeof createdAtMs === "number" && createdAtMs > 0 ? createdAtMs : null,
  };
}

/**
 * Asks for the kill, and returns whether that was possible. Whether the process has really ended shows only when it is
 * looked for.
 */
function killTree(pid: number, allowTree: boolean): boolean {
  try {
    if (process.platform !== "win32") return process.kill(pid, "SIGKILL");
    const args = ["/PID", String(pid), ...(allowTree ? ["/T"] : []), "/F"];
    execFileSync(windowsSystemBinary("taskkill"), args, {
      timeout: TASKKILL_TIMEOUT_MS,
      windowsHide: true,
      stdio: "ignore",
    });
    return true;
  } catch (error) {
    return isRecord(error) && typeof error.status === "number";
  }
}

function isProcessId(pid: number): boolean {
  return Number.isInteger(pid) && pid > 0;
}

function nameKey(name: string | undefined): string {
  const key = pathKey(name);
  return key.slice(key.lastIndexOf("/") + 1);
}

function pathKey(path: string | undefined): string {
  return path?.trim().replaceAll("\\", "/").toLowerCase() ?? "";
}
