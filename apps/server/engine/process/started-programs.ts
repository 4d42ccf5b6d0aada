// Finds and ends programs that an engine has started and doesn't end with itself: the agent's commands, each in a
// session of its own, and MCP servers that were still starting. Programs that a command has left in the background have
// no parent any more, and are not found.
import { readdirSync, readFileSync } from "node:fs";
import { processFields } from "@tidewell/base/process-alive.ts";

export interface StartedProgram {
  pid: number;
  /** The start time, which tells the process from a later one with the same id. */
  startedAt: string;
}

/**
 * Only the agent's commands have an empty password of the engine in their environment. Other children, such as the
 * person's web browser, must not be ended.
 */
const MARK = "\0OPENCODE_SERVER_PASSWORD=\0";

/** Lists the agent's commands with all programs that they have started. */
export function agentCommandsOf(engine: number): StartedProgram[] {
  return programsBelow(engine).filter(({ pid }) => `\0${environmentOf(pid)}`.includes(MARK));
}

/**
 * Lists all programs that a process has started, directly or not. Only Linux lists these without a delay; elsewhere the
 * result is empty.
 */
export function programsBelow(first: number): StartedProgram[] {
  if (process.platform !== "linux") return [];
  const byParent = new Map<number, StartedProgram[]>();
  for (const pid of readdirSync("/proc").map(Number)) {
    const stat = pid > 0 ? readStat(pid) : undefined;
    if (!stat) continue;
    const siblings = byParent.get(stat.parent) ?? [];
    byParent.set(stat.parent, [...siblings, { pid, startedAt: stat.startedAt }]);
  }
  const below = (parent: number): StartedProgram[] =>
    (byParent.get(parent) ?? []).flatMap((program) => [program, ...below(program.pid)]);
  return below(first);
}

export function endPrograms(programs: readonly StartedProgram[]): void {
  for (const { pid, startedAt } of programs) if (readStat(pid)?.startedAt === startedAt) end(pid);
}

/** Ends the engine's process group. It also holds MCP servers, which may outlive a crash of the engine. */
export function endGroup(leader: number): void {
  end(-leader);
}

function end(pid: number): void {
  try {
    process.kill(pid, "SIGTERM");
  } catch {
    // Ignore a process that has ended by itself.
  }
}

function readStat(pid: number): { parent: number; startedAt: string } | undefined {
  const fields = processFields(pid);
  const [, parent] = fields;
  return parent === undefined ? undefined : { parent: Number(parent), startedAt: fields[19] ?? "" };
}

function environmentOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/environ`, "latin1");
  } catch {
    return "";
  }
}
