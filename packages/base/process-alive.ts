// Whether a process still runs, by its id.
import { readFileSync } from "node:fs";
import { errorCode } from "./errors.ts";

/** Whether a process with this id runs, ours or somebody else's. */
export function processAlive(pid: number): boolean {
  if (!Number.isInteger(pid) || pid <= 0) return false;
  try {
    process.kill(pid, 0);
    return !hasEnded(pid);
  } catch (error) {
    return errorCode(error) === "EPERM";
  }
}

/** Whether the process that had this id at that time still runs: in a container every run may have the same one. */
export function ranSince(pid: number, time: number): boolean {
  return pid === process.pid ? time >= Date.now() - process.uptime() * 1000 : processAlive(pid);
}

/** A process that has ended keeps its id until its parent takes note, which can last seconds or for good. */
function hasEnded(pid: number): boolean {
  return process.platform === "linux" && processFields(pid)[0] === "Z";
}

/** What Linux tells of a process behind its name: state, parent, group, session and more; nothing if it is gone. */
export function processFields(pid: number): string[] {
  try {
    // The name may hold brackets and spaces itself.
    return readFileSync(`/proc/${pid}/stat`, "latin1").split(") ").at(-1)?.split(" ") ?? [];
  } catch {
    return [];
  }
}
