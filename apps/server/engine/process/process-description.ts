// Reads what the operating system knows about processes that this server hasn't started.
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { isRecord } from "@tidewell/base/values.ts";

export interface EngineProcessDescription {
  name: string;
  commandLine: string;
  /** The start time in milliseconds since the epoch; null where the system doesn't tell. */
  createdAtMs: number | null;
}

const PS_TIMEOUT_MS = 4000;
const POWERSHELL_TIMEOUT_MS = 8000;
/** A high limit, as there may be thousands of long command lines. */
const MAX_LIST_BYTES = 64 * 1024 * 1024;

const run = promisify(execFile);

/** Describes a process. Null means that nothing could be read, never that the process is a different one. */
export async function describeProcess(pid: number): Promise<EngineProcessDescription | null> {
  try {
    return process.platform === "win32" ? await describeWindowsProcess(pid) : await describePosixProcess(pid);
  } catch {
    return null;
  }
}

/**
 * Finds the process that was started with these consecutive arguments. Returns undefined if there is none, or nothing
 * can be read.
 */
export async function findProcess(commandArguments: string): Promise<number | undefined> {
  try {
    const list =
      process.platform === "win32" ? await listWindowsProcesses() : await runPs(["-A", "-o", "pid=,args="]);
    const line = list.split(/\r?\n/).find((text) => `${text.trim()} `.includes(` ${commandArguments} `));
    return line === undefined ? undefined : Number.parseInt(line, 10);
  } catch {
    return undefined;
  }
}

async function describePosixProcess(pid: number): Promise<EngineProcessDescription | null> {
  const output = await runPs(["-p", String(pid), "-o", "pid=,comm=,args="]);
  const [, command, commandLine] = /^\d+\s+(\S+)\s+(.+)$/s.exec(output.trim()) ?? [];
  if (!command || !commandLine) return null;
  return { name: basename(command), commandLine, createdAtMs: null };
}

/** Lists processes. Without "-ww", a COLUMNS variable in the environment would cut the command lines. */
async function runPs(args: string[]): Promise<string> {
  return (await run("ps", ["-ww", ...args], { timeout: PS_TIMEOUT_MS, maxBuffer: MAX_LIST_BYTES })).stdout;
}

function listWindowsProcesses(): Promise<string> {
  return runPowerShell(`
$ErrorActionPreference = 'SilentlyContinue'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Get-CimInstance -ClassName Win32_Process -Filter "CommandLine LIKE '% serve %'" |
  ForEach-Object { "$($_.ProcessId) $($_.CommandLine)" }`);
}

async function describeWindowsProcess(pid: number): Promise<EngineProcessDescription | null> {
  const output = await runPowerShell(`
$ErrorActionPreference = 'SilentlyContinue'
$ProgressPreference = 'SilentlyContinue'
$process = Get-CimInstance -ClassName Win32_Process -Filter 'ProcessId = ${pid}'
if ($process) {
  $created = $null
  if ($process.CreationDate) {
    $created = ([DateTimeOffset]$process.CreationDate.ToUniversalTime()).ToUnixTimeMilliseconds()
  }
  [Console]::OutputEncoding = [Text.Encoding]::UTF8
  @{ name = $process.Name; commandLine = $process.CommandLine; createdAtMs = $created } | ConvertTo-Json -Compress
}`);
  const found: unknown = JSON.parse(output.replace(/^\uFEFF/, ""));
  if (!isRecord(found)) return null;
  const { name, commandLine, createdAtMs } = found;
  return {
    name: typeof name === "string" ? name : "",
    commandLine: typeof commandLine === "string" ? commandLine : "",
    createdAtMs: typeof createdAtMs === "number" && createdAtMs > 0 ? createdAtMs : null,
  };
}

async function runPowerShell(script: string): Promise<string> {
  const encoded = Buffer.from(script, "utf16le").toString("base64");
  const args = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-EncodedCommand", encoded];
  const running = run(windowsSystemBinary("powershell"), args, {
    timeout: POWERSHELL_TIMEOUT_MS,
    windowsHide: true,
  });
  running.child.stdin?.end();
  return (await running).stdout;
}

/** Returns the path of the system's own copy of a tool, so that no program on the search path can replace it. */
export function windowsSystemBinary(name: string, env: NodeJS.ProcessEnv = process.env): string {
  const root = env.SystemRoot || env.windir || "C:\\Windows";
  const file = `${name}.exe`;
  const places =
    name === "powershell"
      ? ["System32", "sysnative"].map((system) => join(root, system, "WindowsPowerShell", "v1.0", file))
      : [join(root, "System32", file)];
  return places.find((place) => existsSync(place)) ?? file;
}
