// What an engine has started and doesn't end with itself: the agent's commands, each in a session of its own, and MCP
// servers that were still starting. What a command has left in the background belongs to nobody any more.
import { readdirSync, readFileSync } from "node:fs";
import { processFields } from "@tidewell/base/process-alive.ts";

export interface StartedProgram {
  pid: number;
  /** Tells it from a later process with the same id. */
  startedAt: string;
}

/** Only the agent's commands have the engine's login blanked: the person's web browser can be a child of it as well. */
const MARK = "\0OPENCODE_SERVER_PASSWORD=\0";

/** With all that they have started. Only Linux tells it at once; elsewhere the list is empty. */
export function agentCommandsOf(engine: number): StartedProgram[] {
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
  return below(engine).filter(({ pid }) => `\0${environmentOf(pid)}`.includes(MARK));
}

export function endPrograms(programs: readonly StartedProgram[]): void {
  for (const { pid, startedAt } of programs) if (readStat(pid)?.startedAt === startedAt) end(pid);
}

/** The engine's own group: its MCP servers are there, also those that outlive its crash. */
export function endGroup(leader: number): void {
  end(-leader);
}

function end(pid: number): void {
  try {
    process.kill(pid, "SIGTERM");
  } catch {
    // It has ended by itself.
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
