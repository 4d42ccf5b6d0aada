// Finds out by a process's id whether it still runs.
import { readFileSync } from "node:fs";
import { errorCode } from "./errors.ts";

/** Whether a process with this id runs, ours or somebody else's. */
export function processAlive(pid: number): boolean {
  if (!Number.isInteger(pid) || pid <= 0) return false;
  // Look first: if the process goes in between, the signal finds nobody.
  const isOver = hasEnded(pid);
  try {
    process.kill(pid, 0);
    return !isOver;
  } catch (error) {
    return errorCode(error) === "EPERM";
  }
}

/** Whether the process that had this id at that time still runs. In a container, every run may have the same id. */
export function ranSince(pid: number, time: number): boolean {
  return pid === process.pid ? time >= Date.now() - process.uptime() * 1000 : processAlive(pid);
}

/**
 * Whether the process has ended. It keeps its id until its parent takes note, which can take seconds, or never happen.
 */
function hasEnded(pid: number): boolean {
  return process.platform === "linux" && processFields(pid)[0] === "Z";
}

/**
 * Returns Linux' data about a process, from its state on: state, parent, group, session and more. Empty if the process
 * is gone.
 */
export function processFields(pid: number): string[] {
  try {
    // Split at the last bracket, as the process's name may contain brackets and blanks.
    return readFileSync(`/proc/${pid}/stat`, "latin1").split(") ").at(-1)?.split(" ") ?? [];
  } catch {
    return [];
  }
}
