// What the operating system tells about a process that is not ours to hold.
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { isRecord } from "@tidewell/base/values.ts";

export interface EngineProcessDescription {
  name: string;
  commandLine: string;
  /** Milliseconds since the epoch; null where the system does not say. */
  createdAtMs: number | null;
}

const PS_TIMEOUT_MS = 4000;
const POWERSHELL_TIMEOUT_MS = 8000;
/** Command lines can be long, and there may be thousands. */
const MAX_LIST_BYTES = 64 * 1024 * 1024;

const run = promisify(execFile);

/** Null means that nothing could be read, never that the process is another one. */
export async function describeProcess(pid: number): Promise<EngineProcessDescription | null> {
  try {
    return process.platform === "win32" ? await describeWindowsProcess(pid) : await describePosixProcess(pid);
  } catch {
    return null;
  }
}

/** The process that was started with these arguments, one after the other; undefined also when nothing can be read. */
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

/** Without "-ww" a COLUMNS variable in the environment cuts command lines short. */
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

/** The system's own copy of a tool, so that nothing on the search path can take its place. */
export function windowsSystemBinary(name: string, env: NodeJS.ProcessEnv = process.env): string {
  const root = env.SystemRoot || env.windir || "C:\\Windows";
  const file = `${name}.exe`;
  const places =
    name === "powershell"
      ? ["System32", "sysnative"].map((system) => join(root, system, "WindowsPowerShell", "v1.0", file))
      : [join(root, "System32", file)];
  return places.find((place) => existsSync(place)) ?? file;
}
